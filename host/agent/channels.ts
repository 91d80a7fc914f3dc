/*
 * Connects the page's agent panel to the session registry and to the two brokers that hold open
 * questions for the user. A handler gets a reader, which turns the raw arguments into typed ones,
 * and an action, which works on what the reader gave back. Opening and closing a session also
 * involve the brokers, so their order relative to the registry matters there. Long histories can
 * be cut to a range by entry ids before they go back to the page.
 */
import { AGENT, type AgentSessionEntry, type AgentSessionEntryRange } from "#lib/desktop/agent.ts";
import { SKILLS } from "#lib/desktop/skills.ts";
import { noArguments } from "../channels.ts";
import type { HostContext } from "../context.ts";
import * as read from "./arguments.ts";
import type { SessionRegistry } from "./sessions/registry.ts";
import type { ApprovalBroker, UserInputBroker } from "./types.ts";

export interface AgentChannelOptions {
  host: Pick<HostContext, "door" | "shell" | "windows">;
  registry: SessionRegistry;
  approvals: ApprovalBroker;
  userInput: UserInputBroker;
}

/** Answers the page's agent panel. Gives back what removes all of it. */
export function answerAgentChannels({ host, registry, approvals, userInput }: AgentChannelOptions): () => void {
  const door = host.door.with({ refusal: "untrusted_sender" });

  async function open(sessionId: string) {
    // If this fails, nothing gets scheduled, so no question is sent again for a session the page
    // didn't get.
    const opened = await registry.openSession(sessionId);
    // After the answer: a page that was loaded anew learns what it is asked once it knows the session.
    setImmediate(() => {
      userInput.resend(sessionId);
      approvals.resend(sessionId);
    });
    return opened;
  }

  // Each registration gives back its own remover, so a handler added outside this list would
  // outlive the cleanup below.
  const removers = [
    door.handle(
      AGENT.listSessions,
      ([scope]) => [scope === undefined || scope === null ? undefined : read.scope(scope)],
      ([scope]) => registry.listSessions(scope ?? undefined),
    ),
    door.handle(
      AGENT.createSession,
      ([input]) => [read.newSession(input)],
      ([input]) => registry.createSession(input),
    ),
    door.handle(
      AGENT.openSession,
      ([id]) => [read.sessionId(id)],
      ([id]) => open(id),
    ),
    door.handle(
      AGENT.closeSession,
      ([id]) => [read.sessionId(id)],
      ([id]) => {
        // Both brokers drop the session before the registry begins to close it; the page waits for
        // the registry alone.
        userInput.disposeSession(id);
        approvals.disposeSession(id);
        return registry.closeSession(id);
      },
    ),
    door.handle(
      AGENT.readSessionEntries,
      ([id, range]) => [read.sessionId(id), read.entryRange(range)],
      async ([id, range = {}]) => sliceEntries(await registry.readEntries(id), range),
    ),
    door.handle(
      AGENT.prepare,
      ([id]) => [read.optionalSessionId(id)],
      ([id]) => registry.prepare(id ?? undefined),
    ),
    door.handle(
      AGENT.prompt,
      ([id, input, options]) => {
        // The input is read first, then the options, then the id: with several bad arguments, the
        // first one read decides the error.
        const prompt = read.promptInput(input);
        const chosen = read.promptOptions(options);
        return [read.sessionId(id), prompt, chosen];
      },
      ([id, input]) => registry.prompt(id, input),
    ),
    door.handle(
      AGENT.abort,
      ([id]) => [read.sessionId(id)],
      ([id]) => registry.abort(id),
    ),
    door.handle(
      AGENT.compact,
      ([id]) => [read.sessionId(id)],
      ([id]) => registry.compact(id),
    ),
    door.handle(
      AGENT.respondToUserInput,
      ([id, request, response]) => [
        read.sessionId(id),
        read.userInputRequestId(request),
        read.userInputResponse(response),
      ],
      ([id, request, response]) => userInput.respond(id, request, response),
    ),
    door.handle(
      AGENT.setApprovalMode,
      ([id, mode]) => [read.sessionId(id), read.approvalMode(mode)],
      ([id, mode]) => {
        // Changes the state of the live session in place, and the page gets no value back.
        registry.live(id).state.approvalMode = mode;
      },
    ),
    door.handle(
      AGENT.respondToApproval,
      ([id, request, decision]) => [
        read.sessionId(id),
        read.approvalRequestId(request),
        read.approvalDecision(decision),
      ],
      ([id, request, decision]) => approvals.respond(id, request, decision),
    ),
    door.handle(
      AGENT.importLegacySessions,
      // Each field is checked where it is imported, so that the answer can say which one is wrong.
      ([sessions]) => [sessions as never],
      ([sessions]) => registry.importLegacySessions(sessions),
    ),
    door.handle(
      AGENT.setModelConfig,
      ([config]) => [read.modelConfig(config)],
      ([config]) => registry.setModelConfig(config),
    ),
    door.handle(
      AGENT.waitForIdle,
      ([id]) => [read.optionalSessionId(id)],
      ([id]) => registry.waitForIdle(id ?? undefined),
    ),
    door.handle(SKILLS.pickFolder, noArguments, () => host.windows.pickFolder()),
  ];
  return () => {
    for (const remove of removers) remove();
  };
}

/** Both ends belong to the range; without one it goes to the end of the conversation. */
export function sliceEntries(
  entries: AgentSessionEntry[],
  { fromEntryId, toEntryId }: AgentSessionEntryRange,
): AgentSessionEntry[] {
  // Hands back the very same array, not a copy.
  if (fromEntryId === undefined && toEntryId === undefined) return entries;
  const placeOf = (id: string) => entries.findIndex((entry) => entry.id === id);
  // With entries a, b, c and only `fromEntryId` b, this is 1 and `to` is 2, which gives b and c.
  const from = fromEntryId === undefined ? 0 : placeOf(fromEntryId);
  const to = toEntryId === undefined ? entries.length - 1 : placeOf(toEntryId);
  // An unknown id has place -1 and ends here at either end of the range, as does a range from c
  // back to a.
  if (from < 0 || to < from) throw new Error("非法 Agent 历史范围");
  // The end of `slice` is exclusive, hence the one more.
  return entries.slice(from, to + 1);
}
