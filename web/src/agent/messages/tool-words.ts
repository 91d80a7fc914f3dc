/*
 * Turns a tool call into words for the reader: a label, rows of arguments, a status and a line on
 * what the agent does now. Names and arguments are looked up in tables; what isn't listed there is
 * still shown, under its own name or as JSON. The status comes from the transcript first and then,
 * for tools with certain prefixes, from how the answer begins. The activity line is built on the
 * label and the status, so a change to either shows there too.
 */
import { fieldsOf, isText } from "../../lib/agent/plain.ts";
import { APPROVAL_DENIED_REASON, FORM_SKIPPED } from "../../lib/agent/requests.ts";
import { summarizeCanvasOps } from "../../project/ops/apply-canvas-ops.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";
import { exactText } from "../requests/exact-text.ts";
import type { ToolItem } from "../transcript/types.ts";

/**
 * The values are the last part of a message key, and the const assertion keeps them literal, so
 * that toolLabel can build a typed key from them.
 */
const NAMES = {
  wait: "wait",
  read: "readFile",
  bash: "executeCommand",
  bashExecution: "executeCommand",
  exec: "executeCommand",
  exec_command: "executeCommand",
  edit: "editFiles",
  apply_patch: "editFiles",
  write: "writeFile",
  web__run: "searchWeb",
  generate_chatgpt_image: "generateChatGptImage",
  imagegen: "generateImage",
  view_image: "viewImage",
  canvas_apply_ops: "canvasOps",
  canvas_get_state: "readCanvas",
  canvas_get_selection: "readSelection",
  canvas_export_snapshot: "exportSnapshot",
  canvas_create_node: "createNode",
  canvas_create_attachment_nodes: "addAttachments",
  canvas_create_text_node: "createText",
  canvas_create_text_nodes: "createTexts",
  canvas_create_config_node: "createConfig",
  canvas_create_image_prompt_flow: "createImageFlow",
  canvas_create_generation_flow: "createGenerationFlow",
  canvas_generate_text: "generateText",
  canvas_generate_image: "generateImage",
  canvas_generate_video: "generateVideo",
  canvas_generate_audio: "generateAudio",
  canvas_script_generate_storyboards: "generateStoryboards",
  canvas_update_node: "updateNode",
  canvas_update_node_text: "updateText",
  canvas_move_nodes: "moveNodes",
  canvas_resize_node: "resizeNode",
  canvas_delete_nodes: "deleteNodes",
  canvas_connect_nodes: "connectNodes",
  canvas_select_nodes: "selectNodes",
  canvas_set_viewport: "setViewport",
  canvas_set_3d_camera: "set3dCamera",
  canvas_run_generation: "runGeneration",
  site_navigate: "openPage",
} as const;
/** Tools that other programs lend the agent bring their own name in front. */
const LENT = /__(imagegen|view_image|exec_command|apply_patch|web__run)$/;

export function toolLabel(name: string): string {
  // mcp__files__exec_command is looked up as exec_command. A bare web__run doesn't match, having
  // nothing in front, and is found under its whole name.
  const known = LENT.exec(name)?.[1] ?? name;
  if (Object.hasOwn(NAMES, known)) return translate(`agent.eventExtra.tools.${NAMES[known as keyof typeof NAMES]}`);
  return name ? translate("agent.eventExtra.toolNamed", { name }) : translate("agent.eventExtra.toolOperation");
}

export interface ToolRow {
  label: string;
  value: string;
}
type Args = Record<string, unknown>;
/**
 * What it returns is made a string. Null, undefined and an empty string leave the row out, while 0
 * stays as a row.
 */
type Describe = (value: unknown, args: Args) => unknown;

const asItIs: Describe = (value) => value;
/** It stands beside the question whether this may run. */
const exactly: Describe = (value) => (isText(value) ? exactText(value) : value);
const lengthOf = (value: unknown) => (Array.isArray(value) ? value.length : 0);
/**
 * The first pattern that matches wins. /canvas/7 is a canvasProject, but /canvas without the last
 * slash matches none and is shown as the path.
 */
const ROUTES = [
  [/^\/$/, "home"],
  [/^\/canvas\//, "canvasProject"],
  [/^\/skills/, "skills"],
  [/^\/projects/, "projects"],
] as const;
const routeName: Describe = (value) => {
  const path = isText(value) ? value : "/";
  const route = ROUTES.find(([pattern]) => pattern.test(path))?.[1];
  return route ? translate(`agent.eventMore.routes.${route}`) : path;
};

/** What is worth a line of its own among the arguments of a tool. */
const ROWS: Record<string, [argument: string, label: MessageKey, describe?: Describe][]> = {
  bash: [["command", "agent.eventExtra.command", exactly]],
  edit: [["path", "agent.eventExtra.filePath", exactly]],
  write: [["path", "agent.eventExtra.filePath", exactly]],
  read: [["path", "agent.eventExtra.filePath"]],
  site_navigate: [["path", "agent.eventExtra.targetPage", routeName]],
  canvas_create_text_node: [["text", "agent.eventExtra.textContent"]],
  canvas_create_text_nodes: [["items", "agent.eventExtra.textContent", (items) => `${lengthOf(items)} 条`]],
  canvas_apply_ops: [["ops", "agent.eventExtra.operationContent", summarizeCanvasOps]],
  canvas_create_attachment_nodes: [["attachmentIds", "agent.eventExtra.imageCount", lengthOf]],
  skill_read: [
    ["name", "agent.message.inputSkillName"],
    ["path", "agent.message.inputPath"],
  ],
};

/**
 * Arguments may come as fields or as JSON text. Text that can't be parsed ends as no fields
 * instead of an exception.
 */
function argsOf(raw: unknown): Args {
  if (!isText(raw)) return fieldsOf(raw) ?? {};
  try {
    return fieldsOf(JSON.parse(raw)) ?? {};
  } catch {
    return {};
  }
}

/** A tool's arguments to read: the telling ones by their names, and whatever else there is as it was sent. */
export function describeArguments(name: string, raw: unknown): { rows: ToolRow[]; rest: string } {
  // Text without fields goes out unchanged: not json stays not json, and {} stays {}. An empty
  // string passes on and ends with no rows and an empty rest.
  if (isText(raw) && raw && Object.keys(argsOf(raw)).length === 0) return { rows: [], rest: raw };
  const args = argsOf(raw);
  const told = Object.hasOwn(ROWS, name) ? (ROWS[name] ?? []) : [];
  const rows = told
    .filter(([argument]) => argument in args)
    .map(([argument, label, describe = asItIs]) => ({
      label: translate(label),
      value: String(describe(args[argument], args) ?? ""),
    }))
    .filter(({ value }) => value);
  // An argument with an entry in the table is left out even if its row was dropped for being
  // empty. For write, path becomes the row and content stays here.
  const left = Object.entries(args).filter(([argument]) => !told.some(([one]) => one === argument));
  return { rows, rest: left.length > 0 ? JSON.stringify(Object.fromEntries(left), null, 2) : "" };
}

export interface ToolStatus {
  label: string;
  isError: boolean;
}

/** They answer in sentences of their own. The output of others may hold any word. */
const OWN = /^(canvas|assets|local|memory|view)_/;
const READS = /^(canvas_(get|export|list)_|assets_list|local_)/;
/** So begins what they say, before any name that the user or the model has given; a notice may stand before it. */
const HAS_CHANGED = /(^|。)(已(?!(导入|应用|回写) 0 )|实体「.*已原地更新)/s;
/**
 * 导入附件失败： counts, with four characters before 失败 and a colon after it. 考试失败.png doesn't, as
 * neither a colon nor the end follows.
 */
const HAS_FAILED = /^(错误：|主要操作未生效|\p{Script=Han}{2,6}失败(：|$))/u;
const IS_UNCERTAIN = /^(操作未生效：)?无法确认画布/;
/**
 * Compared with the whole output, so an answer that merely quotes one of them isn't taken for a
 * refusal.
 */
const DECLINED: readonly string[] = [APPROVAL_DENIED_REASON, FORM_SKIPPED];

/**
 * The first case that fits decides. A denied approval can arrive as failed, so canceled is tested
 * before that, and an uncertain answer has to be caught before it would be judged to have no
 * effect.
 */
export function toolStatus({ toolName, status, output }: Pick<ToolItem, "toolName" | "status" | "output">): ToolStatus {
  // What stands below the first line may be the user's own words.
  const [said = ""] = OWN.test(toolName) ? output.split("\n") : [];
  const isStopped = toolName === "wait" && output.startsWith("等待已取消");
  if (status === "running") return { label: translate("agent.message.running"), isError: false };
  if (status === "canceled" || DECLINED.includes(output) || isStopped) {
    return { label: translate("agent.message.canceled"), isError: true };
  }
  if (status === "failed" || HAS_FAILED.test(said)) return { label: translate("agent.message.failed"), isError: true };
  if (IS_UNCERTAIN.test(said)) return { label: translate("agent.message.recorded"), isError: false };
  // 已导入 0 张 is no change because of the lookahead and reads as without effect, while 已应用 1 条 is
  // one. A tool that just reads is done without having to name a change.
  const isDone = !said || READS.test(toolName) || HAS_CHANGED.test(said);
  return { label: translate(isDone ? "agent.message.completed" : "agent.message.noEffect"), isError: false };
}

/** What the agent does now, after the last thing that it did. */
export function activityOf(tool: Pick<ToolItem, "toolName" | "status" | "output"> | undefined): string {
  // Canceled calls count as errors here, so after them, too, the agent is said to be thinking.
  if (!tool || toolStatus(tool).isError) return translate("agent.eventMore.thinking");
  const operation = toolLabel(tool.toolName);
  if (tool.status === "running") return translate("agent.eventMore.operationRunning", { operation });
  if (tool.toolName === "canvas_get_state") return translate("agent.eventMore.organizingCanvas");
  return translate("agent.eventMore.operationCompleted", { operation });
}
