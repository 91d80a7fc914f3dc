/*
 * Pins the words that a tool call gets in the chat: its name, its argument rows and the status
 * read from its answer. The inputs are literal names and outputs handed straight to the functions,
 * with no transcript around them. The expected labels are Chinese, so they hold for the language
 * that is active while the tests run. The last table also checks the activity line against the
 * status, so that the two can't drift apart.
 */
import { beforeEach, expect, test } from "vitest";
import { APPROVAL_DENIED_REASON, FORM_SKIPPED } from "../../lib/agent/requests.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import type { ToolItem } from "../transcript/types.ts";
import { activityOf, describeArguments, toolLabel, toolStatus } from "./tool-words.ts";

beforeEach(() => registerBuiltinNodeTypes());

test("a tool is called by what it does, also under the name of whoever lends it", () => {
  expect(
    ["bash", "mcp__files__exec_command", "x__imagegen", "canvas_get_state", "models_list", ""].map(toolLabel),
  ).toEqual(["执行命令", "执行命令", "生成图片", "读取画布", "调用工具：models_list", "工具操作"]);
});

test("the telling arguments have lines of their own, and nothing of the rest is lost", () => {
  expect(describeArguments("bash", { command: "ls" })).toEqual({ rows: [{ label: "命令", value: "ls" }], rest: "" });
  // An empty value gives no row, though the argument still counts as told and so doesn't turn up
  // in the rest.
  expect(describeArguments("bash", { command: "" }).rows).toEqual([]);
  // U+202E would reverse the order in which the text after it is displayed, so it is spelled out.
  expect(describeArguments("bash", { command: "ls \u202Ea" }).rows[0]?.value).toBe("ls [U+202E]a");
  expect(describeArguments("write", '{"path":"a.txt","content":"hi"}')).toEqual({
    rows: [{ label: "文件", value: "a.txt" }],
    rest: '{\n  "content": "hi"\n}',
  });
  expect(describeArguments("canvas_apply_ops", { ops: [] })).toEqual({ rows: [], rest: "" });
  // With no fields to pick from, the text itself is the rest, so what was sent can still be read.
  expect(describeArguments("any", "not json")).toEqual({ rows: [], rest: "not json" });
});

/**
 * It holds 被拒绝 although the call went well, so the rows that append it check that such words later
 * in an answer don't count.
 */
const WAIT_HINT = "生成进行中再次触发会被拒绝（防重复计费），不要绕过状态查询直接重跑。";

test.each<[toolName: string, output: string, label: string, status?: ToolItem["status"]]>([
  ["bash", "0 errors, 2 失败", "已完成"],
  ["read", "测试失败：1", "已完成"],
  ["bash", APPROVAL_DENIED_REASON, "已取消", "failed"],
  ["bash", "ok", "失败", "failed"],
  ["ask_user_question", FORM_SKIPPED, "已取消"],
  ["ask_user_question", "Scene: 取消婚礼", "已完成"],
  ["wait", "等待已取消（3s）；生成任务本身未受影响。", "已取消"],
  ["wait", "等待结束（9s）：1 个节点全部到终态（成功 1、失败 0、超时 0）。", "已完成"],
  // What was given a name by somebody says nothing about the call.
  ["assets_add", "已添加素材 取消按钮（id: a）", "已完成"],
  ["canvas_script_add_shot", "已追加镜头（描述：她拒绝了他，没有人可以…）", "已完成"],
  ["canvas_list_projects", '{"projects":[{"title":"失败"}]}', "已完成"],
  ["local_file_read", "考试失败.png (image, 1.5 KB)", "已完成"],
  ["canvas_generate_node", `已创建 image 生成节点 image-1 并开始生成。${WAIT_HINT}`, "已完成"],
  [
    "canvas_script_asset",
    "实体「Ole」（角色，group=character）已存在，已原地更新字段（entityId=e）；未生成参考图",
    "已完成",
  ],
  ["canvas_run_generation", `The audio isn't sent。已触发节点 t 的生成。${WAIT_HINT}`, "已完成"],
  ["canvas_connect_nodes", "已应用 1 条；跳过 1 条：连线已存在", "已完成"],
  ["canvas_connect_nodes", "操作未生效：连线已存在", "未生效"],
  ["canvas_update_node", "节点不存在：a（dx/dy 相对移动需要已存在的节点）", "未生效"],
  ["canvas_run_generation", "节点 a 已有进行中任务（pending）。请先用 generation_get_status 查询该节点", "未生效"],
  ["canvas_create_attachment_nodes", "已导入 0 张附件到白板", "未生效"],
  ["canvas_script_asset", "实体「Ole」空参考槽不足：空槽 0 个 < 待绑节点 1 个", "未生效"],
  ["canvas_script_asset", '操作未生效：没读过\n「Mia」已保存的内容：{"appearance":"短发。已婚"}', "未生效"],
  ["canvas_generate_node", "主要操作未生效：已应用 1 条；跳过 1 条：模型尚未配置", "失败"],
  ["canvas_import_attachment", "导入附件失败：附件句柄不存在或已过期", "失败"],
  ["memory_write", "错误：content 不能为空。", "失败"],
  ["canvas_run_generation", "无法确认画布是否已应用（超时）。生成可能仍在准备", "已记录"],
])("%s that answers %s reads %s", (toolName, output, label, status = "completed") => {
  const { label: said, isError } = toolStatus({ toolName, output, status });
  expect(said).toBe(label);
  // 未生效 and 已记录 are no errors, so the activity speaks of a completed call for them too.
  expect(activityOf({ toolName, output, status }).includes("已完成")).toBe(!isError);
});
