/*
 * Turns raw values from the page into typed input for the agent, or throws an error with a fixed
 * Chinese text that names what was wrong. The guards and parsers only say whether a value fits,
 * the parsers with `undefined` for one that doesn't; `required` and `checked` make the error of
 * it. Prompts, files and form answers are rebuilt field by field, so a field that isn't named here
 * goes no further.
 */
import { fieldsOf, isFilledText, isListOf, isOptional, isSize, isText } from "#lib/agent/plain.ts";
import {
  isAgentApprovalDecision,
  isAgentApprovalMode,
  isValidSessionId,
  parseSessionEntryRange,
  parseSessionScope,
} from "#lib/agent/session.ts";
import type {
  AgentFormAnswer,
  AgentModelConfig,
  AgentProjectFile,
  AgentPromptInput,
  AgentUserInputResponse,
} from "#lib/desktop/agent.ts";
import { parseAgentModelConfig } from "./models/config.ts";

/** What the page sends, as a clean copy, or the failure that the page is told. */
function required<T>(value: T | undefined, complaint: string): T {
  // Only `undefined` counts as a failure, so a parser used with this must not return it for a
  // valid value.
  if (value === undefined) throw new Error(complaint);
  return value;
}
const checked = <T>(value: unknown, isRight: (value: unknown) => value is T, complaint: string): T =>
  required(isRight(value) ? value : undefined, complaint);
/**
 * Blanks alone are no id, but a valid id is passed on untrimmed, as it has to match the one that
 * was given out.
 */
const isRequestId = (value: unknown): value is string => isText(value) && value.trim() !== "";

export const sessionId = (raw: unknown) => checked(raw, isValidSessionId, "非法 Agent sessionId");
/**
 * Null and `undefined` both mean that no session is named; everything else, an empty text too, has
 * to pass the check.
 */
export const optionalSessionId = (raw: unknown) => (raw === undefined || raw === null ? undefined : sessionId(raw));
export const scope = (raw: unknown) => required(parseSessionScope(raw), "非法 Agent 会话范围");
export const entryRange = (raw: unknown) => required(parseSessionEntryRange(raw), "非法 Agent 历史范围");
export const approvalMode = (raw: unknown) => checked(raw, isAgentApprovalMode, "非法审批模式");
export const approvalRequestId = (raw: unknown) => checked(raw, isRequestId, "非法审批 requestId");
export const approvalDecision = (raw: unknown) => checked(raw, isAgentApprovalDecision, "非法审批决策");
export const userInputRequestId = (raw: unknown) => checked(raw, isRequestId, "非法用户输入 requestId");
export const userInputResponse = (raw: unknown) => required(parseUserInputResponse(raw), "非法用户输入响应");
export const promptInput = (raw: unknown) => required(parsePromptInput(raw), "非法 Agent prompt 输入");

export function newSession(raw: unknown) {
  const fields = required(fieldsOf(raw), "非法 Agent 会话创建请求");
  // Checked before the title, so with both wrong the complaint is about the scope.
  const input = { scope: scope(fields.scope) };
  const { title, workspacePath } = fields;
  if (!isOptional(title, isText)) throw new Error("非法 Agent 会话标题");
  return {
    ...input,
    ...(isText(title) ? { title } : {}),
    ...(isText(workspacePath) ? { workspacePath } : {}),
  };
}

export function promptOptions(raw: unknown): { explicitSkillName: string } | undefined {
  if (raw === undefined) return undefined;
  // Once options are given, the skill name is a must: `{}` is refused just like a name of the
  // wrong type.
  const explicitSkillName = fieldsOf(raw)?.explicitSkillName;
  return { explicitSkillName: checked(explicitSkillName, isText, "非法 Agent prompt 选项") };
}

export function modelConfig(raw: unknown): AgentModelConfig {
  try {
    return parseAgentModelConfig(raw);
  } catch {
    // The parser's own message is dropped, so the page hears the same text whatever was wrong in
    // the configuration.
    throw new Error("非法模型配置");
  }
}

export function parsePromptInput(raw: unknown): AgentPromptInput | undefined {
  // A bare text is a complete prompt and stays a text; it isn't wrapped in an object.
  if (isText(raw)) return raw;
  // Whatever has no fields falls back to `{}` and then fails at the check of `text`.
  const { text, images, files, fileHandles, workspacePath, projectId, selectedNodeIds } = fieldsOf(raw) ?? {};
  if (!isText(text)) return undefined;
  // One wrong entry refuses the whole prompt; lists are never thinned out silently.
  if (!isOptional(images, (list) => isListOf(list, isImage))) return undefined;
  if (!isOptional(files, (list) => isListOf(list, isProjectFile))) return undefined;
  if (!isOptional(fileHandles, (list) => isListOf(list, isText))) return undefined;
  if (!isOptional(selectedNodeIds, (list) => isListOf(list, isText))) return undefined;
  if (!isOptional(workspacePath, isText) || !isOptional(projectId, isText)) return undefined;
  const input = {
    text,
    images: ((images ?? []) as PromptImage[]).map(({ data, mimeType }) => ({ type: "image" as const, data, mimeType })),
    files: ((files ?? []) as AgentProjectFile[]).map(cleanFile),
    fileHandles: (fileHandles ?? []) as string[],
  };
  // Empty lists and blank ids are left out: `{ text: "a", images: [], projectId: "" }` becomes `{
  // text: "a" }`. An empty `selectedNodeIds` stays, because a list is truthy even when empty, so
  // "nothing selected" remains distinct from "not told".
  return {
    text,
    ...(input.images.length > 0 ? { images: input.images } : {}),
    ...(input.files.length > 0 ? { files: input.files } : {}),
    ...(isFilledText(workspacePath) ? { workspacePath } : {}),
    ...(isFilledText(projectId) ? { projectId } : {}),
    ...(input.fileHandles.length > 0 ? { fileHandles: [...input.fileHandles] } : {}),
    ...(selectedNodeIds ? { selectedNodeIds: selectedNodeIds as string[] } : {}),
  };
}

type PromptImage = { type: "image"; data: string; mimeType: string };
/**
 * `data` need only be a text here; whether it holds a picture isn't looked at.
 */
const isImage = (raw: unknown): raw is PromptImage => {
  const { type, data, mimeType } = fieldsOf(raw) ?? {};
  return type === "image" && isText(data) && isText(mimeType);
};

const isProjectFile = (raw: unknown): raw is AgentProjectFile => {
  const { assetId, relativePath, name, kind, mimeType, size } = fieldsOf(raw) ?? {};
  return [assetId, relativePath, name, kind, mimeType].every(isFilledText) && isSize(size);
};
const cleanFile = ({ assetId, relativePath, name, kind, mimeType, size }: AgentProjectFile): AgentProjectFile => ({
  assetId,
  relativePath,
  name,
  kind,
  mimeType,
  size,
});

/** Exactly one field says which answer it is. */
export function parseUserInputResponse(raw: unknown): AgentUserInputResponse | undefined {
  const fields = fieldsOf(raw);
  // `{ value: "a", cancelled: true }` has two keys and is refused, so the order of the checks
  // below never decides between two answers.
  if (!fields || Object.keys(fields).length !== 1) return undefined;
  const { value, confirmed, cancelled, answers } = fields;
  if (isText(value)) return { value };
  if (typeof confirmed === "boolean") return { confirmed };
  // `confirmed: false` is an answer, a no; `cancelled: false` says nothing and is refused.
  if (cancelled === true) return { cancelled };
  return isListOf(answers, isFormAnswer) ? { answers: answers.map(cleanAnswer) } : undefined;
}

const isFormAnswer = (raw: unknown): raw is AgentFormAnswer => {
  const { questionId, values, customText, comment } = fieldsOf(raw) ?? {};
  return (
    isRequestId(questionId) && isListOf(values, isText) && isOptional(customText, isText) && isOptional(comment, isText)
  );
};
/**
 * Optional fields are set only when they have a value, so no key with `undefined` comes about, and
 * `values` is a list of its own.
 */
const cleanAnswer = ({ questionId, values, customText, comment }: AgentFormAnswer): AgentFormAnswer => ({
  questionId,
  values: [...values],
  ...(customText === undefined ? {} : { customText }),
  ...(comment === undefined ? {} : { comment }),
});
