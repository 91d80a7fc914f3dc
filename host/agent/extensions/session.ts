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
    pi.on("message_end", ({ message }) => {
      if (message.role !== "assistant") return;
      for (const part of message.content) {
        if (part.type !== "toolCall") continue;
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
