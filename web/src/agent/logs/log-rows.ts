/*
 * Turns log entries into the rows of the list. An entry yields one row for each JSON record found
 * in it, or a single row if there are none; each gets a level, a one-line text and a signature.
 * Neighbouring rows with equal signatures are then folded into one whose count says how many it
 * stands for, so totals must be summed from the counts and not taken from the number of rows.
 */
import { fieldsOf, isText } from "../../lib/agent/plain.ts";
import type { AgentLogEntry } from "../state/conversation-store.ts";
import { extractJsonRecords, summarizeRecord, toJson, withoutAnsi } from "./log-records.ts";

export type LogLevel = "error" | "warning" | "info";
export interface LogRow {
  id: string;
  time: string;
  title: string;
  /** One line. */
  text: string;
  /** Everything. */
  detail: string;
  level: LogLevel;
  success: boolean;
  /** How often it came, one after the other. */
  count: number;
  /** Equal for entries that say the same. */
  signature: string;
}

const LEVELS: Record<string, LogLevel> = {
  error: "error",
  fatal: "error",
  warn: "warning",
  warning: "warning",
  info: "info",
  debug: "info",
  trace: "info",
};
/**
 * The Chinese words stand outside the \b group, since \b knows only ASCII letters, digits and the
 * underscore as word characters and would fail between Chinese ones. Without \b, "exception" is
 * also found inside longer names.
 */
const ERROR = /错误|失败|异常|中断|断开|拒绝|\b(?:error|failed|fatal)\b|exception/i;
const WARNING = /警告|重试|未找到|不可用|\b(?:warn|warning)\b|deprecated|missing|unavailable/i;
const SUCCESS = /完成|成功|已连接|已就绪|收到回复/;

/**
 * The text is searched only if raw is null or undefined.
 */
export const recordsOf = ({ raw, text }: AgentLogEntry): unknown[] => extractJsonRecords(raw ?? text);

/**
 * A startup record decides by its status, then a named level counts, and only then the wording. An
 * entry titled "Failed" whose record says "INFO" is therefore info.
 */
export function levelOf(entry: AgentLogEntry, records: readonly unknown[] = recordsOf(entry)): LogLevel {
  const fields = records.map(fieldsOf).filter((one) => one !== undefined);
  if (fields[0]?.type === "mcp.startup") {
    const { status } = fields[0];
    return status === "failed" ? "error" : status === "cancelled" ? "warning" : "info";
  }
  // Unknown level names become undefined and leave the decision to the words.
  const named = fields.map(({ level }) => (isText(level) ? LEVELS[level.toLowerCase()] : undefined));
  // Goes from worst to mildest, so one error among several records makes the whole entry an error.
  const worst = (["error", "warning", "info"] as const).find((level) => named.includes(level));
  if (worst) return worst;
  const { title, text, raw } = entry;
  // Always the words of the whole entry, even when a single record is asked about: a record
  // without a level takes the one its entry's wording suggests.
  const said = [title, text, isText(raw) ? raw : raw === undefined ? "" : toJson(raw)].join("\n");
  return ERROR.test(said) ? "error" : WARNING.test(said) ? "warning" : "info";
}

/** What differs between two entries that say the same. */
const normalize = (text: string): string =>
  text
    .replace(/[a-z]:\\[^\n"]*?skill\.md/gi, "<SKILL.md>")
    .replace(/file:\/\/\/[^\s"']+/g, "<路径>")
    .replace(/[0-9a-f]{8}-[0-9a-f-]{27,}/gi, "<ID>");

const timeOf = (record: unknown): string | undefined => {
  const timestamp = fieldsOf(record)?.timestamp;
  const time = isText(timestamp) ? new Date(timestamp) : undefined;
  // An unreadable date gives undefined, which lets rowOf fall back to the entry's own time.
  return time && Number.isFinite(time.getTime()) ? time.toLocaleTimeString() : undefined;
};

export function expandEntry(entry: AgentLogEntry): LogRow[] {
  const { id, title, raw } = entry;
  const records = recordsOf(entry);
  const rowOf = (rowId: string, level: LogLevel, said: string, detail: string, time = entry.time): LogRow => {
    // Line breaks and runs of spaces become one space; if nothing is left, the title stands in.
    const text = withoutAnsi(said).replace(/\s+/g, " ").trim() || title;
    return {
      id: rowId,
      time,
      title,
      text,
      detail,
      level,
      success: level === "info" && SUCCESS.test(`${title}\n${text}`),
      count: 1,
      signature: [level, title, normalize(text)].join("\n"),
    };
  };
  if (records.length === 0) {
    // The detail keeps its line breaks, unlike the text of the row.
    const detail = withoutAnsi(isText(raw) ? raw : raw === undefined ? "" : toJson(raw));
    return [rowOf(id, levelOf(entry), entry.text, detail || entry.text)];
  }
  // Several records share one entry, so their rows get ids such as "e1-0" and "e1-1" to stay
  // unique; a lone record keeps the plain id.
  return records.map((record, index) =>
    rowOf(
      records.length > 1 ? `${id}-${index}` : id,
      levelOf(entry, [record]),
      summarizeRecord(record),
      toJson(record),
      timeOf(record),
    ),
  );
}

/** Neighbours that say the same become one row, with the time and details of the last. */
export function groupRepeats(entries: readonly AgentLogEntry[]): LogRow[] {
  const rows: LogRow[] = [];
  for (const row of entries.flatMap(expandEntry)) {
    // Only the row just before is compared, so A, A, B, A gives three rows with counts 2, 1 and 1.
    // The merged row keeps its first id.
    const last = rows.at(-1);
    if (last?.signature !== row.signature) rows.push(row);
    else rows[rows.length - 1] = { ...last, count: last.count + 1, time: row.time, detail: row.detail };
  }
  return rows;
}

/**
 * Adds up entries, not rows: counts of 3, 1 and 1 give 5.
 */
export const countOf = (rows: readonly LogRow[], level?: LogLevel): number =>
  rows.reduce((sum, row) => sum + (level === undefined || row.level === level ? row.count : 0), 0);
