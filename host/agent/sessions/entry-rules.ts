/*
 * Decides whether a stored session can be read, one line at a time. SessionLines takes the lines
 * in file order: the first that isn't blank must be the header, and each later one an entry whose
 * parent has already been read. Tables keyed by type, role and block kind hold the checks for the
 * fields, and messages are judged by their role. What breaks a rule throws, except for a line torn
 * by a crash, which is skipped.
 */
import { fieldsOf, isFilledText, isListOf, isOptional, isText } from "#lib/agent/plain.ts";

type Fields = Record<string, unknown>;
type Check = (fields: Fields) => boolean;

export interface SessionHeader {
  type: "session";
  version: 3;
  id: string;
  timestamp: string;
  cwd: string;
}
/** What every line after the header has, with the fields of its type. */
export type StoredEntry = Fields & { type: string; id: string; parentId: string | null; timestamp: string };

/**
 * Number.isFinite converts nothing, so "5" fails as NaN and Infinity do.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);
const isTime = (value: unknown): value is string => isText(value) && !Number.isNaN(Date.parse(value));
const hasNumbers = (value: unknown, names: string[]): boolean => {
  const fields = fieldsOf(value);
  return fields !== undefined && names.every((name) => isNumber(fields[name]));
};

const BLOCKS: Record<string, Check> = {
  text: ({ text }) => isText(text),
  thinking: ({ thinking }) => isText(thinking),
  image: ({ data, mimeType }) => isText(data) && isText(mimeType),
  toolCall: ({ id, name, arguments: args }) => isText(id) && isText(name) && fieldsOf(args) !== undefined,
};
const isBlockOf =
  (kinds: string[]) =>
  (value: unknown): value is Fields => {
    // The kind must be in the caller's list before the table is asked, so a type like
    // "constructor" can't hit something inherited from Object. The list also sets the place: a
    // toolCall is fine in an assistant's answer and refused in a user's message.
    const block = fieldsOf(value);
    return block !== undefined && isText(block.type) && kinds.includes(block.type) && !!BLOCKS[block.type]?.(block);
  };
const isContent = (value: unknown) => isListOf(value, isBlockOf(["text", "image"]));
const isTextOrContent = (value: unknown) => isText(value) || isContent(value);
const isCustomMessage: Check = ({ customType, content, display }) =>
  isText(customType) && isTextOrContent(content) && typeof display === "boolean";

const USAGE = ["input", "output", "cacheRead", "cacheWrite"];
/**
 * Typed as unknown so that includes accepts whatever the file holds.
 */
const STOP_REASONS: unknown[] = ["pending", "stop", "length", "toolUse", "error", "aborted", "deferred"];
/**
 * Keyed by role. The timestamp that all messages share is checked in complaintAboutMessage.
 */
const MESSAGES: Record<string, Check> = {
  user: ({ content }) => isTextOrContent(content),
  assistant: ({ content, api, provider, model, usage, stopReason }) =>
    isListOf(content, isBlockOf(["text", "thinking", "toolCall"])) &&
    [api, provider, model].every(isText) &&
    hasNumbers(usage, [...USAGE, "totalTokens"]) &&
    hasNumbers(fieldsOf(usage)?.cost, [...USAGE, "total"]) &&
    STOP_REASONS.includes(stopReason),
  toolResult: ({ toolCallId, toolName, content, isError }) =>
    isText(toolCallId) && isText(toolName) && isContent(content) && typeof isError === "boolean",
  bashExecution: ({ command, output, exitCode, cancelled, truncated }) =>
    isText(command) &&
    isText(output) &&
    isOptional(exitCode, isNumber) &&
    typeof cancelled === "boolean" &&
    typeof truncated === "boolean",
  custom: isCustomMessage,
  branchSummary: ({ fromId, summary }) => isText(fromId) && isText(summary),
  compactionSummary: ({ summary, tokensBefore }) => isText(summary) && isNumber(tokensBefore),
};

/**
 * Keyed by entry type. "message" is missing on purpose of the lookup below: an entry without a
 * rule here is checked as a message.
 */
const ENTRIES: Record<string, { check: Check; complaint: string }> = {
  thinking_level_change: {
    check: ({ thinkingLevel }) => isText(thinkingLevel),
    complaint: "thinking_level_change requires thinkingLevel",
  },
  model_change: {
    check: ({ provider, modelId }) => isText(provider) && isText(modelId),
    complaint: "malformed model_change entry",
  },
  compaction: {
    check: ({ summary, firstKeptEntryId, tokensBefore }) =>
      isText(summary) && isText(firstKeptEntryId) && isNumber(tokensBefore),
    complaint: "malformed compaction entry",
  },
  branch_summary: {
    check: ({ fromId, summary }) => isText(fromId) && isText(summary),
    complaint: "malformed branch_summary entry",
  },
  custom: { check: ({ customType }) => isText(customType), complaint: "custom requires customType" },
  custom_message: { check: isCustomMessage, complaint: "malformed custom_message entry" },
  label: {
    check: ({ targetId, label }) => isText(targetId) && isOptional(label, isText),
    complaint: "malformed label entry",
  },
  session_info: { check: ({ name }) => isOptional(name, isText), complaint: "malformed session_info entry" },
};

function complaintAboutMessage(raw: unknown): string | undefined {
  const message = fieldsOf(raw);
  const role = isText(message?.role) ? message.role : undefined;
  // hasOwn keeps a role such as "toString" from finding an inherited function and passing as
  // known.
  const check = role !== undefined && Object.hasOwn(MESSAGES, role) ? MESSAGES[role] : undefined;
  if (!message || !check) return `unknown agent message role "${role ?? "missing"}"`;
  // A message's own timestamp is a number, unlike the one of its entry, which is a text that
  // Date.parse can read.
  return isNumber(message.timestamp) && check(message) ? undefined : `malformed ${role} message`;
}

function headerOf(raw: unknown): SessionHeader {
  const header = fieldsOf(raw) ?? {};
  const { type, id, cwd, timestamp, parentSession, version } = header;
  if (type !== "session" || !isFilledText(id) || !isText(cwd) || !isTime(timestamp)) {
    throw new Error("the first non-empty line is not a valid session header");
  }
  // Checked, but not handed on: the header returned below has just its five fields.
  if (!isOptional(parentSession, isText)) throw new Error("the session header has an invalid parentSession");
  if (version !== 3) {
    throw new Error(
      `unsupported session version ${version === undefined ? "(missing)" : version}; supported version is 3`,
    );
  }
  return { type, version, id, timestamp, cwd };
}

/** Reads a session file line by line. The first line that breaks a rule throws what is wrong with it. */
export class SessionLines {
  header: SessionHeader | undefined;
  /**
   * The ids of all entries accepted so far. They catch duplicates and prove that a parent came
   * earlier.
   */
  #ids = new Set<string>();
  #count = 0;

  /** The line's entry; nothing for the header and for blank lines. */
  read(line: string): StoredEntry | undefined {
    // Counted before anything is skipped, so that the number in a complaint is the line's place in
    // the file.
    this.#count += 1;
    if (!line.trim()) return undefined;
    const raw = this.#parse(line);
    // JSON.parse never gives undefined, so this can only be a torn line.
    if (raw === undefined) return undefined;
    if (!this.header) {
      this.header = headerOf(raw);
      return undefined;
    }
    return this.#entry(raw);
  }

  #parse(line: string): unknown {
    try {
      return JSON.parse(line);
    } catch {
      // A power cut took the end of an entry or left zeros in its place, so that none after it names it: the conversation
      // goes on without it.
      const isTorn = /^\0+$/.test(line) || (line.startsWith('{"type":"') && !line.endsWith("}"));
      // A line cut to {"type":"message","id":"a is passed over, but only after the header, without
      // which nothing can be read. Its id is never noted, so a later entry that names it as parent
      // still throws.
      if (this.header && isTorn) return undefined;
      throw new Error(`line ${this.#count} is not valid JSON`);
    }
  }

  #entry(raw: unknown): StoredEntry {
    const entry = fieldsOf(raw) ?? {};
    const { type, id, parentId, timestamp } = entry;
    const rule = isText(type) && Object.hasOwn(ENTRIES, type) ? ENTRIES[type] : undefined;
    if (isText(type) && type !== "message" && !rule) throw new Error(`unknown entry type "${type}"`);
    // null is allowed for any entry, not just the first, so a file may hold several roots. An
    // entry can't be its own parent, as its id is noted only at the end.
    const isChild = parentId === null || (isText(parentId) && this.#ids.has(parentId));
    if (!isText(type) || !isFilledText(id) || this.#ids.has(id) || !isChild || !isTime(timestamp)) {
      throw new Error(`line ${this.#count} is not a valid session entry`);
    }
    // Without a rule the type can only be "message" here, since other unknown types have thrown
    // above.
    const complaint = rule ? (rule.check(entry) ? undefined : rule.complaint) : complaintAboutMessage(entry.message);
    if (complaint) throw new Error(complaint);
    // Noted only after every check has passed.
    this.#ids.add(id);
    // The parsed object itself goes out, with fields that no rule looked at still in it.
    return entry as StoredEntry;
  }
}
