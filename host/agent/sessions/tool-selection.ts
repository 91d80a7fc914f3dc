/*
 * Decides which tools a session has and which of them its model can use. The built-in tools and
 * the session's own form one list, from which two tools drop out when the model lacks what they
 * need. The registered names don't depend on the model, so after a change of model only the active
 * part has to be worked out again.
 */
import type { ToolSummary } from "../types.ts";

export const BUILT_IN_TOOL_SUMMARIES: readonly ToolSummary[] = [
  {
    name: "read",
    label: "Read File",
    promptSnippet: "读取本地文件内容（支持相对会话目录与绝对路径）。",
  },
  {
    name: "bash",
    label: "Run Command",
    promptSnippet: "在会话工作目录执行 shell 命令并返回输出；审批模式下每条命令需用户批准。",
  },
  {
    name: "edit",
    label: "Edit File",
    promptSnippet: "对现有文件做精确文本替换（edits[].oldText 必须与原文完全一致）；审批模式下需用户批准。",
  },
  {
    name: "write",
    label: "Write File",
    promptSnippet: "创建新文件或完整覆写已有文件；审批模式下需用户批准。",
  },
];
export const IMAGE_INPUT_TOOL_NAME = "view_image";
export const CHATGPT_IMAGE_TOOL_NAME = "generate_chatgpt_image";
export const CHATGPT_PROVIDER = "openai-codex";

/** What tools depend on; a model of the runtime has both. */
export interface ToolModel {
  input: readonly string[];
  provider: string;
}

const suits = (tool: string, model: ToolModel): boolean => {
  if (tool === IMAGE_INPUT_TOOL_NAME) return model.input.includes("image");
  if (tool === CHATGPT_IMAGE_TOOL_NAME) return model.provider === CHATGPT_PROVIDER;
  // A tool without a rule of its own suits every model.
  return true;
};

/** The tools that a session has for good, and those of them that its model can use. */
export function createSessionToolSelection(ownTools: readonly ToolSummary[], model: ToolModel) {
  const all = [...BUILT_IN_TOOL_SUMMARIES, ...ownTools];
  const activeTools = all.filter(({ name }) => suits(name, model));
  return { registeredNames: namesOf(all), activeNames: namesOf(activeTools), activeTools };
}

/**
 * The first of equal names keeps its place: "read", "bash", "read" gives "read", "bash".
 */
const namesOf = (tools: readonly ToolSummary[]) => [...new Set(tools.map(({ name }) => name))];
