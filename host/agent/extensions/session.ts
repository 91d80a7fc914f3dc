import type { Usage } from "@earendil-works/pi-ai";
import type { ExtensionFactory } from "@earendil-works/pi-coding-agent";
import { fieldsOf, isText } from "#lib/agent/plain.ts";
import { CAPABILITY_RULE_OPENING } from "../context/system-prompt.ts";
import type { SendEnvelope, SessionRuntimeState } from "../types.ts";

const DIAGNOSTIC_ENTRY = "lumavane:prompt-diagnostic";

/** Gives each run its system prompt, notes what the model was offered, and tells the page of compactions. */
export const createSessionExtension =
  (state: Pick<SessionRuntimeState, "sessionId" | "systemPrompt">, send: SendEnvelope): ExtensionFactory =>
  (pi) => {
    pi.on("before_provider_request", ({ payload }, { model }) => {
      const about = model && { model: model.id, imageInput: model.input.includes("image") };
      pi.appendEntry(DIAGNOSTIC_ENTRY, { ...about, ...describeRequest(payload) });
    });
    pi.on("before_agent_start", () =>
      state.systemPrompt === undefined ? undefined : { systemPrompt: state.systemPrompt },
    );
    pi.on("message_end", ({ message }, { signal }) => {
      if (message.role !== "assistant") return;
      // The runtime takes a stop between two answers for a failure.
      if (message.stopReason === "error" && signal?.aborted) message.stopReason = "aborted";
      correctCounts(message.usage);
      for (const [index, part] of message.content.entries()) {
        if (part.type !== "toolCall") continue;
        // Some services number their calls, and the runtime takes a 0 for no id at all.
        part.id = String(part.id || `call_${index}`);
        // Some models call a tool with null or a list, and a file that holds such a call counts as spoilt.
        if (!fieldsOf(part.arguments)) part.arguments = {};
        // Or by a name of their own making. Other services refuse a whole conversation for a dot in one.
        part.name = part.name.replace(/[^\w-]/g, "_").slice(0, 64) || "unknown";
      }
    });
    pi.on("session_before_compact", ({ type, reason, willRetry, preparation }) => {
      const { firstKeptEntryId, isSplitTurn, tokensBefore } = preparation;
      const payload = { type, reason, willRetry, firstKeptEntryId, isSplitTurn, tokensBefore };
      send({ sessionId: state.sessionId, kind: "agent", payload });
    });
    pi.on("session_compact_failed", (payload) =>
      send({ sessionId: state.sessionId, kind: "session_compact_failed", payload }),
    );
  };

/** Some services send their counts as texts, which the runtime strings together to a sum. */
function correctCounts(usage: Usage): void {
  const { cost } = usage;
  for (const counts of [usage, cost]) {
    for (const name of ["input", "output", "cacheRead", "cacheWrite"] as const) {
      const count = Number(counts[name]);
      counts[name] = Number.isFinite(count) ? count : 0;
    }
  }
  const sumOf = ({ input, output, cacheRead, cacheWrite }: typeof cost | Usage) =>
    input + output + cacheRead + cacheWrite;
  if (!Number.isFinite(usage.totalTokens)) usage.totalTokens = sumOf(usage);
  if (!Number.isFinite(cost.total)) cost.total = sumOf(cost);
}

/** Both common forms: one has the rules in `instructions` or `input`, the other in `messages`. */
function describeRequest(payload: unknown): { tools?: string[]; hostRule: boolean } {
  const { instructions, input, messages, tools } = fieldsOf(payload) ?? {};
  const rules = [input, messages]
    .flat()
    .map(fieldsOf)
    .filter((message) => message?.role === "system" || message?.role === "developer");
  const names = Array.isArray(tools)
    ? tools.map(fieldsOf).map((tool) => tool?.name ?? fieldsOf(tool?.function)?.name)
    : undefined;
  return {
    ...(names ? { tools: names.filter(isText) } : {}),
    hostRule: JSON.stringify([instructions, rules]).includes(CAPABILITY_RULE_OPENING),
  };
}
