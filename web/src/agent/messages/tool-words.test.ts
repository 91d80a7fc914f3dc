import { beforeEach, expect, test } from "vitest";
import { APPROVAL_DENIED_REASON } from "../../lib/agent/requests.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import { describeArguments, toolLabel, toolStatus } from "./tool-words.ts";

beforeEach(() => registerBuiltinNodeTypes());

test("a tool is called by what it does, also under the name of whoever lends it", () => {
  expect(
    ["bash", "mcp__files__exec_command", "x__imagegen", "canvas_get_state", "models_list", ""].map(toolLabel),
  ).toEqual(["执行命令", "执行命令", "生成图片", "读取画布", "调用工具：models_list", "工具操作"]);
});

test("the telling arguments have lines of their own, and nothing of the rest is lost", () => {
  expect(describeArguments("bash", { command: "ls" })).toEqual({ rows: [{ label: "命令", value: "ls" }], rest: "" });
  expect(describeArguments("bash", { command: "" }).rows).toEqual([]);
  expect(describeArguments("bash", { command: "ls \u202Ea" }).rows[0]?.value).toBe("ls [U+202E]a");
  expect(describeArguments("write", '{"path":"a.txt","content":"hi"}')).toEqual({
    rows: [{ label: "文件", value: "a.txt" }],
    rest: '{\n  "content": "hi"\n}',
  });
  expect(describeArguments("canvas_apply_ops", { ops: [] })).toEqual({ rows: [], rest: "" });
  expect(describeArguments("any", "not json")).toEqual({ rows: [], rest: "not json" });
});

test("a result says how it went, but a word in the output of a command doesn't", () => {
  const told = (toolName: string, output: string, status: "completed" | "failed" = "completed") =>
    toolStatus({ toolName, output, status }).label;
  expect(told("bash", "0 errors, 2 失败")).toBe("已完成");
  expect(told("bash", "ok", "failed")).toBe("失败");
  expect(told("bash", APPROVAL_DENIED_REASON, "failed")).toBe("已取消");
  expect(told("canvas_delete_nodes", "没有找到节点")).toBe("未生效");
  expect(told("canvas_connect_nodes", "操作未生效：连线已存在")).toBe("未生效");
  expect(told("canvas_connect_nodes", "已应用 1 条；跳过 1 条：连线已存在")).toBe("已完成");
  const updated =
    "实体「Ole」（角色，group=character）已存在，已原地更新字段（entityId=e）；已就绪参考图生成（图片节点 i）。";
  expect(told("canvas_script_asset", updated)).toBe("已完成");
  expect(told("canvas_delete_nodes", "删除失败")).toBe("失败");
  const started = "已创建 image 生成节点 image-1 并开始生成。生成进行中再次触发会被拒绝。";
  expect(told("canvas_generate_node", started)).toBe("已完成");
});
