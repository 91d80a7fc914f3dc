/*
 * Finds the JSON values in a log entry and puts each into few words. Text is stripped of terminal
 * sequences and parsed whole; only if that fails is it searched for bracketed pieces, which are
 * parsed one by one.
 */
import { fieldsOf, isFilledText, isText } from "../../lib/agent/plain.ts";

/**
 * The underscore keeps the built-in Record usable in its own definition.
 */
type Record_ = Record<string, unknown>;

/** What terminals read as colours and movements. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: such a sequence begins with one.
const ANSI = /\u001b\[[0-?]*[ -/]*[@-~]/g;
export const withoutAnsi = (text: string): string => text.replace(ANSI, "");

const parse = (text: string): unknown => {
  try {
    return JSON.parse(text);
  } catch {
    // No JSON text parses to undefined, so it can mark failure while null stays a valid value.
    return undefined;
  }
};

/** The JSON values in whatever a log entry holds. */
export function extractJsonRecords(value: unknown): unknown[] {
  // An object or array counts as one record; numbers, booleans and null give none.
  if (!isText(value)) return typeof value === "object" && value !== null ? [value] : [];
  const text = withoutAnsi(value).trim();
  if (!text) return [];
  const whole = parse(text);
  return whole === undefined
    ? balancedSlices(text)
        .map(parse)
        .filter((one) => one !== undefined)
    : [whole];
}

/** Every outermost pair of brackets; those within quotes don't count. */
function balancedSlices(text: string): string[] {
  const slices: string[] = [];
  // Start is meaningful only while depth is above 0.
  let [depth, start, isQuoted] = [0, 0, false];
  for (let at = 0; at < text.length; at += 1) {
    const character = text[at] ?? "";
    if (isQuoted) {
      // Skips the escaped character, so the quote in \" doesn't end the string.
      if (character === "\\") at += 1;
      else if (character === '"') isQuoted = false;
    } else if (character === '"' && depth > 0) {
      isQuoted = true;
    } else if (character === "{" || character === "[") {
      if (depth === 0) start = at;
      depth += 1;
    } else if ((character === "}" || character === "]") && depth > 0) {
      // Both kinds of bracket share one depth; a slice whose kinds don't match fails to parse and
      // is dropped by the caller.
      depth -= 1;
      if (depth === 0) slices.push(text.slice(start, at + 1));
    }
  }
  return slices;
}

const TELLING = ["message", "msg", "reason", "summary", "text", "error"];
const NAMING = ["method", "type", "tool", "path", "url"];
export const toJson = (value: unknown): string => {
  try {
    // JSON.stringify returns undefined for undefined or a function, and throws on cycles and
    // bigints; String covers both cases.
    return JSON.stringify(value, null, 2) ?? String(value);
  } catch {
    return String(value);
  }
};

/** What a record says, in as few words as it can. */
export function summarizeRecord(record: unknown): string {
  if (isText(record)) return record;
  if (record === undefined || record === null) return "";
  // At most three parts that say something; empty ones don't use up a place.
  if (Array.isArray(record)) return record.map(summarizeRecord).filter(Boolean).slice(0, 3).join(" · ");
  const fields = fieldsOf(record);
  if (!fields) return String(record);
  const tell = (source: Record_) => TELLING.map((key) => summarizeRecord(source[key])).find(Boolean);
  const inner = fieldsOf(fields.fields);
  const named = NAMING.map((key) => fields[key]).filter(isFilledText);
  // Nested fields speak first: {"fields":{"message":"a"},"message":"b"} gives "a". Then come the
  // record's own words, then what names it, and at last the whole JSON.
  return (inner && tell(inner)) || tell(fields) || named.join(" · ") || toJson(record);
}
