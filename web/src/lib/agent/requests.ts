/*
 * Turns raw payloads about approvals and user questions into typed values, or undefined when they
 * don't keep to the form. Each parser checks its own level and hands the nested part to the next:
 * payload, request, detail, question, option. A refusal below is passed up, so a caller gets a
 * complete request or none. Results are built anew from the fields that were checked, so unknown
 * fields are left behind.
 */
import { fieldsOf, isFilledText, isListOf, isOptional, isText } from "./plain.ts";

/** What the agent wants to do and the user has to allow. */
export type ApprovalDetail =
  | { method: "exec/command/requestApproval"; command: string; cwd?: string; reason?: string }
  | { method: "item/fileChange/requestApproval"; path: string; cwd?: string; reason?: string }
  /** Of several addresses each is a paragraph of its own. */
  | { method: "network/requestApproval"; address: string; cwd?: string; reason?: string };

/** What exactly the user allows. */
export const subjectOf = (detail: ApprovalDetail): string =>
  "command" in detail ? detail.command : "path" in detail ? detail.path : detail.address;

/** Why the agent asks, by its tools. The page shows these in the user's language. */
export const APPROVAL_REASONS = {
  bash: "请求执行 shell 命令",
  edit: "请求编辑文件内容",
  write: "请求创建或覆盖文件",
  network: "请求使用以下网络地址，对方的服务器可能收到地址里的全部内容",
} as const;
/** What the model reads in place of a result when the user says no, or leaves its questions unanswered. */
export const APPROVAL_DENIED_REASON = "用户拒绝了这次操作。不要原样重试；先询问用户或调整方案后再继续。";
export const FORM_SKIPPED = "User cancelled the form";

/**
 * Value and label must be texts but may be empty.
 */
export interface UserInputOption {
  value: string;
  label: string;
  description?: string;
}
export interface UserInputQuestion {
  id: string;
  type: "radio" | "checkbox" | "text";
  /** What is asked. */
  prompt: string;
  /** Its short name. */
  label: string;
  /**
   * Needed for "text" questions too, where the list may be empty.
   */
  options: UserInputOption[];
  allowOther: boolean;
  allowComment: boolean;
  required: boolean;
  placeholder?: string;
  /**
   * A single text or a list passes whatever the type is, so a reader has to be ready for both.
   */
  default?: string | string[];
}
export interface UserInputForm {
  title?: string;
  description?: string;
  /**
   * Never empty after parsing.
   */
  questions: UserInputQuestion[];
}
/**
 * `method` tells the forms apart. The title is required in all but the form with questions.
 */
export type UserInputDetail =
  | { method: "select"; title: string; options: string[] }
  | { method: "input"; title: string; placeholder?: string }
  | { method: "confirm"; title: string; message: string }
  | ({ method: "form" } & UserInputForm);
export type UserInputRequest = UserInputDetail & { requestId: string };

/**
 * Ends a request of either sort; only the id is needed to find it.
 */
type Resolved = { type: "resolved"; requestId: string };
/** The payloads of the envelopes "approval_request" and "user_input". */
export type ApprovalPayload = { type: "request"; requestId: string; approval: ApprovalDetail } | Resolved;
/**
 * The id of a request lies inside `request` here, while an approval has it beside its details.
 */
export type UserInputPayload = { type: "request"; request: UserInputRequest } | Resolved;

/**
 * The id is checked first because both types need it.
 */
export function parseApprovalPayload(raw: unknown): ApprovalPayload | undefined {
  const { type, requestId, approval } = fieldsOf(raw) ?? {};
  if (!isFilledText(requestId)) return undefined;
  if (type === "resolved") return { type, requestId };
  const detail = type === "request" ? parseApprovalDetail(approval) : undefined;
  return detail && { type: "request", requestId, approval: detail };
}

/**
 * The method and the field that belongs to it must fit together: a command method with only a path
 * is refused.
 */
function parseApprovalDetail(raw: unknown): ApprovalDetail | undefined {
  const { method, command, cwd, path, address, reason } = fieldsOf(raw) ?? {};
  // These two only add to the picture, so a bad or empty one is left out and the approval still
  // stands.
  const more = { ...(isFilledText(cwd) ? { cwd } : {}), ...(isFilledText(reason) ? { reason } : {}) };
  if (method === "exec/command/requestApproval" && isFilledText(command)) return { method, command, ...more };
  if (method === "item/fileChange/requestApproval" && isFilledText(path)) return { method, path, ...more };
  if (method === "network/requestApproval" && isFilledText(address)) return { method, address, ...more };
  return undefined;
}

export function parseUserInputPayload(raw: unknown): UserInputPayload | undefined {
  const { type, requestId, request } = fieldsOf(raw) ?? {};
  // "resolved" without a usable id falls through to the next line, where it isn't a "request" and
  // so gives undefined.
  if (type === "resolved" && isFilledText(requestId)) return { type, requestId };
  const parsed = type === "request" ? parseUserInputRequest(request) : undefined;
  return parsed && { type: "request", request: parsed };
}

export function parseUserInputRequest(raw: unknown): UserInputRequest | undefined {
  const fields = fieldsOf(raw);
  const requestId = fields?.requestId;
  if (!fields || !isFilledText(requestId)) return undefined;
  const detail = parseUserInputDetail(fields);
  return detail && { ...detail, requestId };
}

function parseUserInputDetail(fields: Record<string, unknown>): UserInputDetail | undefined {
  const { method, title, description, options, placeholder, message } = fields;
  // Comes before the check of the title below, since a form may do without one.
  if (method === "form") {
    // Here a title or description that is present but empty refuses the form, unlike the `cwd` and
    // `reason` of an approval.
    if (!isOptional(title, isFilledText) || !isOptional(description, isFilledText)) return undefined;
    const questions = parseAll(fields.questions, parseUserInputQuestion);
    // Covers both a list that was refused and one that is empty.
    if (!questions?.length) return undefined;
    return {
      method,
      ...(isText(title) ? { title } : {}),
      ...(isText(description) ? { description } : {}),
      questions,
    };
  }
  if (!isFilledText(title)) return undefined;
  // An empty list passes, as `every` holds for no elements. The copy keeps the result apart from
  // the raw payload.
  if (method === "select" && isListOf(options, isFilledText)) return { method, title, options: [...options] };
  if (method === "input" && isOptional(placeholder, isText)) {
    return { method, title, ...(isText(placeholder) ? { placeholder } : {}) };
  }
  // The message may be empty, but it must be there.
  if (method === "confirm" && isText(message)) return { method, title, message };
  return undefined;
}

export function parseUserInputQuestion(raw: unknown): UserInputQuestion | undefined {
  const fields = fieldsOf(raw) ?? {};
  // `default` is a reserved word and can't name a variable, hence `preset`.
  const { id, type, prompt, label, allowOther, allowComment, required, placeholder, default: preset } = fields;
  // A missing or spoiled list of options gives undefined and refuses the question on the next
  // line.
  const options = parseAll(fields.options, parseUserInputOption);
  if (!isFilledText(id) || !isText(prompt) || !isText(label) || !options) return undefined;
  if (type !== "radio" && type !== "checkbox" && type !== "text") return undefined;
  // Only real booleans pass: a missing flag isn't read as false.
  if (typeof allowOther !== "boolean" || typeof allowComment !== "boolean" || typeof required !== "boolean") {
    return undefined;
  }
  if (!isOptional(placeholder, isText)) return undefined;
  if (preset !== undefined && !isText(preset) && !isListOf(preset, isText)) return undefined;
  // Optional fields are added only when present, so the result has no keys that hold undefined.
  return {
    id,
    type,
    prompt,
    label,
    options,
    allowOther,
    allowComment,
    required,
    ...(isText(placeholder) ? { placeholder } : {}),
    ...(preset === undefined ? {} : { default: preset }),
  };
}

function parseUserInputOption(raw: unknown): UserInputOption | undefined {
  const { value, label, description } = fieldsOf(raw) ?? {};
  if (!isText(value) || !isText(label) || !isOptional(description, isText)) return undefined;
  return { value, label, ...(isText(description) ? { description } : {}) };
}

/** One bad element spoils the list. */
function parseAll<T>(raw: unknown, parse: (element: unknown) => T | undefined): T[] | undefined {
  if (!Array.isArray(raw)) return undefined;
  // Bad elements come back as undefined and are filtered out; the lengths then tell. Of three
  // elements with one bad, two are left, and 2 against 3 refuses the list. A `parse` must
  // therefore never use undefined for a good element.
  const parsed = raw.map(parse).filter((element) => element !== undefined);
  return parsed.length === raw.length ? parsed : undefined;
}
