/*
 * Keeps the conversation shown in the panel, and its log, up to date in the conversation store.
 * showConversation swaps in another conversation; after that followConversation folds each host
 * envelope into the store, the transcript through applyAgentEvent and the remaining fields through
 * stateAfter. The sending code sets sentAt through measureFirstToken just before it opens a turn,
 * and the value lasts until the first assistant text is logged or another conversation is shown. A
 * failed run passes through failRun, which closes the last turn and sets the phase back to idle.
 */
import { messageText } from "../../lib/agent/entries.ts";
import { fieldsOf, isText } from "../../lib/agent/plain.ts";
import type { AgentSessionEnvelope } from "../../lib/desktop/agent.ts";
import { randomId } from "../../lib/ids.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import {
  type Conversation,
  NEW_CONVERSATION,
  type TokenUsage,
  useConversationStore,
} from "../state/conversation-store.ts";
import { applyAgentEvent, failCompaction } from "../transcript/apply-event.ts";
import { buildTranscript } from "../transcript/from-entries.ts";
import { transcriptChanges } from "../transcript/turns.ts";
import type { Transcript } from "../transcript/types.ts";

const KEPT_LOGS = 161;
/** They show in the panel by themselves; every other event is worth a line in the log. */
const SHOWN_EVENTS: unknown[] = [
  "message_start",
  "message_update",
  "message_end",
  "tool_execution_start",
  "tool_execution_update",
  "tool_execution_end",
  "entry_appended",
  "turn_end",
  "compaction_start",
  "compaction_end",
  "agent_end",
  "agent_settled",
  "queue_update",
  "session_info_changed",
];

const { getState, setState } = useConversationStore;
const change = (update: (transcript: Transcript) => Transcript, more: Partial<Conversation> = {}) =>
  setState(({ transcript }) => ({ transcript: update(transcript), ...more }));

/** When the prompt was sent whose answer hasn't begun yet. */
let sentAt: number | undefined;

export const showConversation = (conversation: Partial<Conversation> = {}): void => {
  // Otherwise the first answer seen in the new conversation would be timed from a prompt sent in
  // the old one.
  sentAt = undefined;
  setState({ ...NEW_CONVERSATION, ...conversation });
};

export const measureFirstToken = (since: number): void => {
  // Must be a reading of performance.now(), because noteFirstToken subtracts it from another such
  // reading.
  sentAt = since;
};

export function log(title: string, text: string, raw?: unknown): void {
  const entry = {
    id: randomId(),
    time: new Date().toLocaleString(),
    title,
    text,
    ...(raw === undefined ? {} : { raw }),
  };
  // slice(1 - 161) is slice(-160): the last 160 lines stay and the new one makes 161. A shorter
  // log is kept whole.
  setState(({ logs }) => ({ logs: [...logs.slice(1 - KEPT_LOGS), entry] }));
}

/** The run of the conversation in the panel has failed. */
export function failRun(message: string): void {
  log(translate("agent.pi.failed"), message);
  change((transcript) => transcriptChanges.closeLast(transcriptChanges.addError(transcript, message), Date.now()), {
    phase: "idle",
    activity: "agent.pi.failed",
  });
}

/** Applies what the host tells about the conversation in the panel. */
export function followConversation({ kind, payload }: AgentSessionEnvelope): void {
  const event = fieldsOf(payload) ?? {};
  if (kind === "agent") {
    // message_end counts too, for an answer whose text comes without an update before it.
    if (event.type === "message_update" || event.type === "message_end") noteFirstToken(event);
    if (!SHOWN_EVENTS.includes(event.type)) logEvent(event);
    const transcript = applyAgentEvent(getState().transcript, event, Date.now());
    // The spread comes last, so a transcript that stateAfter has closed or rebuilt wins over the
    // one just computed.
    setState({ transcript, ...stateAfter(event, transcript) });
  }
  if (kind === "error") failRun(isText(event.message) ? event.message : translate("agent.pi.failed"));
  if (kind === "session_compact_failed") {
    const error = [event.errorMessage, event.message].find(isText) || translate("agent.events.compactContext");
    log(translate("agent.pi.failed"), error);
    change((transcript) => failCompaction(transcript, error));
  }
}

function stateAfter(event: Record<string, unknown>, transcript: Transcript): Partial<Conversation> {
  switch (event.type) {
    case "agent_start":
      return { phase: "running", activity: "agent.pi.started", error: "" };
    case "turn_start":
      return { phase: "running", activity: "agent.pi.started" };
    case "queue_update":
      return { activity: "agent.pi.started" };
    case "compaction_start":
      return { phase: "running", activity: "agent.events.compactingContext" };
    case "compaction_end":
      return { activity: "agent.events.contextCompacted" };
    // The phase is left alone here; agent_settled sets it to idle, and until then send refuses a
    // prompt. When the messages carry no usage, the earlier count stays.
    case "agent_end":
      // The turn is over, but a summary of the conversation may follow before it takes a new prompt.
      return event.willRetry === true
        ? {}
        : {
            transcript: transcriptChanges.closeLast(transcript, Date.now()),
            activity: "agent.pi.completed",
            tokenUsage: usageOf(event.messages) ?? getState().tokenUsage,
          };
    case "agent_settled":
      return { transcript: transcriptChanges.closeLast(transcript, Date.now()), phase: "idle" };
    // Falsy entries are dropped before the rebuild; without an entries array the transcript stays
    // as it is.
    case "session_info_changed":
      // The host goes on with the conversation under a new id.
      return Array.isArray(event.entries)
        ? { transcript: buildTranscript(event.entries.filter(Boolean), { running: true }) }
        : {};
    default:
      return {};
  }
}

/** Most events say no more than their name. */
function logEvent(event: Record<string, unknown>): void {
  const started = translate("agent.pi.started");
  if (event.type === "agent_start") log(started, started);
  else log(started, event.type === "turn_start" ? started : String(event.type), event);
}

function noteFirstToken({ message }: Record<string, unknown>): void {
  const { role, content } = fieldsOf(message) ?? {};
  // An assistant message that has no text yet leaves the clock running for the next event.
  if (sentAt === undefined || role !== "assistant" || !messageText(content)) return;
  // Sent at 1200 and first text at 2050.6 gives 850.6, logged as 851ms.
  log(translate("agent.ttfb"), `${Math.round(performance.now() - sentAt)}ms`);
  // Cleared so that later updates of the same answer log nothing.
  sentAt = undefined;
}

function usageOf(messages: unknown): TokenUsage | undefined {
  const answers = Array.isArray(messages) ? messages.map(fieldsOf).filter((one) => one?.role === "assistant") : [];
  // Nothing is summed: the last answer that carries usage counts. With inputs of 100, 250 and an
  // answer without usage, the result is 250.
  const usage = answers.map((answer) => fieldsOf(answer?.usage)).findLast((one) => one !== undefined);
  // Number.isFinite doesn't convert, so a string such as "12" counts as 0, like a missing value.
  const count = (value: unknown) => (Number.isFinite(value) ? Number(value) : 0);
  return usage && { input: count(usage.input), cached: count(usage.cacheRead), output: count(usage.output) };
}
