/*
 * Holds the rules for session ids, approval modes and decisions, and unfinished states, and reads
 * the scope and entry range of a session from raw values. The checks narrow unknown values to
 * their types; the two parsers answer undefined for anything that doesn't fit.
 */
import type {
  AgentApprovalDecision,
  AgentApprovalMode,
  AgentSessionEntryRange,
  AgentSessionScope,
  AgentSessionStatus,
} from "../desktop/agent.ts";
import { fieldsOf, isFilledText, isText } from "./plain.ts";

/**
 * Starts and ends with a letter or digit, with dots, underscores and hyphens only between: "a" and
 * "A-1.b_2" pass, "a." and "../a" don't. Without the g flag, `test` keeps no position between
 * calls.
 */
export const SESSION_ID_PATTERN = /^[A-Za-z0-9](?:[A-Za-z0-9._-]*[A-Za-z0-9])?$/;
export const isValidSessionId = (value: unknown): value is string => isText(value) && SESSION_ID_PATTERN.test(value);

export const DEFAULT_AGENT_APPROVAL_MODE: AgentApprovalMode = "confirm_changes";
export const isAgentApprovalMode = (value: unknown): value is AgentApprovalMode =>
  value === "confirm_changes" || value === "full_access";
export const isAgentApprovalDecision = (value: unknown): value is AgentApprovalDecision =>
  value === "accept" || value === "acceptForSession" || value === "decline";

/**
 * A status missing here, such as "idle" or "error", counts as finished.
 */
const UNFINISHED: readonly AgentSessionStatus[] = [
  "running",
  "queued",
  "waiting_approval",
  "waiting_input",
  "compacting",
];
/** Something is under way that a stop, a closing or a quit would interrupt. */
export const isUnfinished = (status: AgentSessionStatus): boolean => UNFINISHED.includes(status);

/** Stored as the title of a conversation that nobody has named yet. */
export const UNNAMED_SESSION = "新 Agent 会话";

export function parseSessionScope(raw: unknown): AgentSessionScope | undefined {
  const { projectId, canvasId } = fieldsOf(raw) ?? {};
  return isFilledText(projectId) && isFilledText(canvasId) ? { projectId, canvasId } : undefined;
}

/** Without a value all entries are meant. */
export function parseSessionEntryRange(raw: unknown): AgentSessionEntryRange | undefined {
  // Only undefined means everything; null is refused below.
  if (raw === undefined) return {};
  const fields = fieldsOf(raw);
  if (!fields) return undefined;
  const range: AgentSessionEntryRange = {};
  for (const end of ["fromEntryId", "toEntryId"] as const) {
    const id = fields[end];
    // Either end may be left out, but one that is present and bad refuses the whole range.
    if (id === undefined) continue;
    if (!isFilledText(id)) return undefined;
    range[end] = id;
  }
  return range;
}
