/*
 * Defines how the record of a remote task is made, which of its fields may change, how a stored
 * one is checked and when it is let go. newTask creates records in the state "submitting", and
 * TaskPatch names what may be altered afterwards. Stored values are unknown data, so readTask
 * tests their fields with small composable checks before it accepts their type. pruneTasks
 * shortens the list, but keeps records of unfinished tasks, and for longer those that still lead
 * to a result.
 */
import { isText } from "../../lib/fields.ts";
import { randomId } from "../../lib/ids.ts";
import {
  ACTIVE_REMOTE_TASK_STATUSES,
  isTerminalRemoteStatus,
  REMOTE_TASK_PHASES,
  type RemoteMediaTask,
  SCRIPT_SOURCE_ROLES,
  type ScriptSource,
  TERMINAL_REMOTE_TASK_STATUSES,
} from "../../types/remote-task.ts";
import { record } from "../shared/json.ts";
import { isRefetchable } from "./node-task.ts";

export const DEFAULT_REMOTE_TASK_TIMEOUT_MINUTES = 5;
export const VIDEO_REMOTE_TASK_TIMEOUT_MINUTES = 30;
/** The error of a task that ended when its node was gone. */
export const NODE_GONE = "missing_target";
const MINUTE = 60_000;
const KEPT_AFTER_END = 24 * 60 * MINUTE;
const KEPT_WITH_RESULT = 7 * KEPT_AFTER_END;
const KEPT_TASKS = 200;

/**
 * Thirty minutes for a video, five for an image or audio.
 */
export const defaultTimeoutMinutes = (capability: RemoteMediaTask["capability"]): number =>
  capability === "video" ? VIDEO_REMOTE_TASK_TIMEOUT_MINUTES : DEFAULT_REMOTE_TASK_TIMEOUT_MINUTES;

/** How long a result is waited for once more, from now. It stays behind the submission when the clock was set back. */
export const freshDeadline = (
  now: number,
  { capability, submittedAt }: Pick<RemoteMediaTask, "capability" | "submittedAt">,
): number => Math.max(now + defaultTimeoutMinutes(capability) * MINUTE, submittedAt + 1);

/**
 * A task is queried either by an adapter of a fixed version or by a script stored with it.
 * hasOneProtocol holds stored records to the same rule.
 */
export type TaskProtocol =
  | { adapterId: string; adapterVersion: number; queryScriptSnapshot?: undefined }
  | { queryScriptSnapshot: string; adapterId?: undefined; adapterVersion?: undefined };

export type NewTask = Pick<
  RemoteMediaTask,
  | "capability"
  | "target"
  | "channelId"
  | "accountId"
  | "modelName"
  | "baseUrlSnapshot"
  | "outputFormat"
  | "idempotencyKey"
> & { scriptSource?: ScriptSource; now?: number; timeoutMinutes?: number } & TaskProtocol;

/**
 * Without timeoutMinutes the deadline is five minutes away even for a video, so the caller has to
 * pass a longer one. Zero minutes would put the deadline on the submission itself, and readTask
 * would drop such a record.
 */
export function newTask({ now = Date.now(), timeoutMinutes, ...given }: NewTask): RemoteMediaTask {
  const minutes = timeoutMinutes ?? DEFAULT_REMOTE_TASK_TIMEOUT_MINUTES;
  return { ...given, id: randomId(), status: "submitting", submittedAt: now, deadlineAt: now + minutes * MINUTE };
}

/**
 * The target, model, protocol and submission time are left out, so a patch can't turn a record
 * into another task.
 */
export type TaskPatch = Partial<
  Pick<
    RemoteMediaTask,
    | "status"
    | "phase"
    | "progress"
    | "error"
    | "hasNoResult"
    | "wasNeverTaken"
    | "remoteTaskId"
    | "deadlineAt"
    | "lastPolledAt"
    | "queryRetryStartedAt"
    | "recoveryRequested"
    | "recoveryPhase"
  >
>;

type Check = (value: unknown) => boolean;
const isFilled: Check = (value) => typeof value === "string" && value.trim() !== "";
/**
 * Refuses NaN, Infinity and numbers written as text.
 */
const isNumber: Check = Number.isFinite;
const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value);
const oneOf =
  (values: readonly string[]): Check =>
  (value) =>
    typeof value === "string" && values.includes(value);
/**
 * Looks at the named fields only. A missing one is read as undefined and passes only if its check
 * is optional, while unknown fields are ignored.
 */
const shape =
  (fields: Record<string, Check>): Check =>
  (value) =>
    typeof value === "object" &&
    value !== null &&
    Object.entries(fields).every(([field, check]) => check(Reflect.get(value, field)));

const isTask = shape({
  id: isFilled,
  capability: oneOf(["image", "video", "audio"]),
  target: shape({
    projectId: isFilled,
    canvasId: isFilled,
    nodeId: isFilled,
    itemId: optional(isText),
    sourceNodeId: optional(isText),
  }),
  channelId: isFilled,
  accountId: optional(isFilled),
  modelName: isFilled,
  baseUrlSnapshot: isText,
  outputFormat: optional(isText),
  idempotencyKey: optional(isFilled),
  scriptSource: optional(
    shape({
      scriptNodeId: isFilled,
      shotId: optional(isText),
      role: optional(oneOf(SCRIPT_SOURCE_ROLES)),
      version: optional(isNumber),
    }),
  ),
  status: oneOf([...ACTIVE_REMOTE_TASK_STATUSES, ...TERMINAL_REMOTE_TASK_STATUSES, "submission_unknown"]),
  submittedAt: isNumber,
  deadlineAt: isNumber,
  remoteTaskId: optional(isText),
  phase: optional(oneOf(REMOTE_TASK_PHASES)),
  progress: optional(isNumber),
  error: optional(isText),
  hasNoResult: optional((value) => typeof value === "boolean"),
  wasNeverTaken: optional((value) => typeof value === "boolean"),
  lastPolledAt: optional(isNumber),
  queryRetryStartedAt: optional(isNumber),
  recoveryRequested: optional((value) => typeof value === "boolean"),
  recoveryPhase: optional(oneOf(["confirming", "fetching"])),
});

function hasOneProtocol({ adapterId, adapterVersion, queryScriptSnapshot }: Record<string, unknown>): boolean {
  if (queryScriptSnapshot !== undefined) {
    return isFilled(queryScriptSnapshot) && adapterId === undefined && adapterVersion === undefined;
  }
  // The version must be a whole number from 1 upwards.
  return isFilled(adapterId) && Number.isInteger(adapterVersion) && Number(adapterVersion) > 0;
}

/** A stored record, or nothing when it can't be trusted. */
export function readTask(value: unknown): RemoteMediaTask | undefined {
  if (!isTask(value) || !hasOneProtocol(record(value))) return undefined;
  const task = value as RemoteMediaTask;
  // A missing retry time counts as Infinity and passes. The deadline must lie strictly after the
  // submission, which is why freshDeadline adds 1.
  const isInOrder = task.deadlineAt > task.submittedAt && (task.queryRetryStartedAt ?? Infinity) >= task.submittedAt;
  return isInOrder ? task : undefined;
}

/**
 * No end time is recorded, so the last query stands for it, or the submission if there was none.
 */
const endedAt = (task: RemoteMediaTask): number => task.lastPolledAt ?? task.submittedAt;

/** Without its record, a result that can still be fetched would have to be paid again. */
const leadsToResult = (task: RemoteMediaTask): boolean =>
  (task.status === "failed" || task.status === "timed_out") && isRefetchable(task);

/**
 * Lets go of tasks that ended a day ago, and of the oldest ended ones of a long list. Those whose result can still be
 * fetched stay for a week, and go last.
 */
export function pruneTasks(tasks: readonly RemoteMediaTask[], now: number): readonly RemoteMediaTask[] {
  const isOver = (task: RemoteMediaTask) => isTerminalRemoteStatus(task.status);
  const isOld = (task: RemoteMediaTask) =>
    now - endedAt(task) >= (leadsToResult(task) ? KEPT_WITH_RESULT : KEPT_AFTER_END);
  // An unfinished task stays however old it is; an ended one goes as soon as its full day or week
  // has passed.
  const recent = tasks.filter((task) => !isOver(task) || !isOld(task));
  const excess = Math.max(0, recent.length - KEPT_TASKS);
  // Filtering makes a copy, so sorting leaves the given list alone. Tasks without a fetchable
  // result come first, then the older before the newer.
  const oldest = recent
    .filter(isOver)
    .sort((a, b) => Number(leadsToResult(a)) - Number(leadsToResult(b)) || endedAt(a) - endedAt(b));
  // Of 203 tasks with two ended ones, excess is 3 but only those two go, so the list can stay
  // above 200.
  const dropped = new Set(oldest.slice(0, excess));
  // The same array comes back when nothing was dropped, so a caller can tell by identity that
  // there is nothing to write.
  return recent.length === tasks.length && dropped.size === 0 ? tasks : recent.filter((task) => !dropped.has(task));
}
