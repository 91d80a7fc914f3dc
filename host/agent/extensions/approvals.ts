/*
 * Decides which tool calls must wait for the user and brings him the question. The gate listens to
 * tool calls twice, once for commands and file changes and once for addresses that a call would
 * load, and asks through the broker. Both listeners share one record of what is allowed for the
 * session. The broker keeps each request open until a decision arrives, which then settles the
 * waiting call.
 */
import type { ExtensionFactory, SessionEntry } from "@earendil-works/pi-coding-agent";
import { messageText } from "#lib/agent/entries.ts";
import { fieldsOf, isFilledText, isText } from "#lib/agent/plain.ts";
import { typedPrompt } from "#lib/agent/prompt-lists.ts";
import {
  APPROVAL_DENIED_REASON,
  APPROVAL_REASONS,
  type ApprovalDetail,
  subjectOf,
  type UserInputQuestion,
} from "#lib/agent/requests.ts";
import type { AgentApprovalDecision } from "#lib/desktop/agent.ts";
import type { AgentCanvasNode } from "#lib/desktop/agent-canvas.ts";
import type { ApprovalBroker, BrokerOptions, SessionRuntimeState } from "../types.ts";
import { createPendingRequests } from "./pending-requests.ts";
import { ASK_USER_TOOL_SUMMARY, type QuestionAnswer } from "./questions.ts";

export function createApprovalBroker(options: BrokerOptions): ApprovalBroker {
  const { ask, find, resend, disposeSession, dispose } = createPendingRequests<ApprovalDetail, AgentApprovalDecision>(
    "approval_request",
    (requestId, approval) => ({ type: "request", requestId, approval }),
    options,
  );
  return {
    request: (sessionId, detail, signal) => ask(sessionId, detail, { signal }),
    respond(sessionId, requestId, decision) {
      const request = find(sessionId, requestId);
      // An answer to a request that can't be found is reported as a result, not thrown.
      if (!request) return { ok: false, error: "审批请求不存在或已结束" };
      request.finish(decision);
      return { ok: true };
    },
    resend,
    disposeSession,
    dispose,
  };
}

/** Nothing for a call that needs no yes, or that has nothing to run or write. */
export function approvalDetailFor(tool: string, input: unknown, cwd?: string): ApprovalDetail | undefined {
  // Input without fields yields neither command nor path, so the function ends in undefined and
  // this check asks nothing.
  const { command, path } = fieldsOf(input) ?? {};
  const where = cwd ? { cwd } : {};
  if (tool === "bash") {
    if (!isFilledText(command)) return undefined;
    return { method: "exec/command/requestApproval", command, ...where, reason: APPROVAL_REASONS.bash };
  }
  if ((tool !== "edit" && tool !== "write") || !isFilledText(path)) return undefined;
  // A write to "a.txt" with the cwd "/p" gives path "a.txt", cwd "/p" and the reason for writes;
  // without a cwd that field is absent.
  return { method: "item/fileChange/requestApproval", path, ...where, reason: APPROVAL_REASONS[tool] };
}

/** What the user has written himself: his messages, without what the program added, and his words in the agent's forms. */
const saidIn = (entries: readonly SessionEntry[]): string[] =>
  entries.flatMap((entry) => {
    // Entries that aren't messages have no role here and so add nothing.
    const { role, content, toolName, details } = fieldsOf(entry.type === "message" && entry.message) ?? {};
    if (role === "user") return [typedPrompt(messageText(content))];
    return role === "toolResult" && toolName === ASK_USER_TOOL_SUMMARY.name ? typedIn(details as FormResult) : [];
  });

type FormResult = { questions: UserInputQuestion[]; answers: QuestionAnswer[] } | undefined;
/** Options are the agent's words, and so is what it had written into a field before. */
const typedIn = (form: FormResult): string[] =>
  form?.answers?.flatMap(({ id, value, wasCustom }) => {
    // An answer "blue" typed into a field without a default counts as the user's words. If the
    // question came with a default, the answer is dropped even when he changed it, since the
    // agent's text may still be in it.
    const isFilled = form.questions.some((question) => question.id === id && question.default !== undefined);
    return wasCustom && !isFilled && isText(value) ? [value] : [];
  }) ?? [];

/**
 * One question covers all the addresses, so the user's decision holds for them together.
 */
const networkDetail = (addresses: readonly string[]): ApprovalDetail => ({
  method: "network/requestApproval",
  address: addresses.join("\n\n"),
  reason: APPROVAL_REASONS.network,
});

/** Holds commands, file changes and what would be loaded from others until the user allows them. */
export function createApprovalGate(
  state: Pick<SessionRuntimeState, "sessionId" | "approvalMode">,
  broker: Pick<ApprovalBroker, "request">,
  nodes: () => readonly AgentCanvasNode[] = () => [],
): ExtensionFactory {
  // Lives as long as this gate and holds two kinds of keys: tool and subject as a JSON pair, and
  // plain addresses.
  const allowed = new Set<string>();
  /** Each key stands for something that the user may allow for the whole session. */
  async function ask(detail: ApprovalDetail, keys: readonly string[], signal: AbortSignal | undefined) {
    // The mode is read at each call, so a change takes effect with the next one. Every key must be
    // allowed already; callers pass at least one, since an empty list would go through unasked.
    if (state.approvalMode === "full_access" || keys.every((key) => allowed.has(key))) return undefined;
    const decision = await broker.request(state.sessionId, detail, signal);
    // A plain "accept" is not remembered, so the same call asks again next time.
    if (decision === "acceptForSession") for (const key of keys) allowed.add(key);
    const accepted = decision === "accept" || decision === "acceptForSession";
    // Undefined lets the call go on. Whatever isn't one of the two accepting decisions blocks it.
    return accepted ? undefined : { block: true, reason: APPROVAL_DENIED_REASON };
  }
  return async (pi) => {
    // Brings the Markdown reader, for which the program's start needn't wait.
    const { isNamedIn, loadedAddresses } = await import("./loaded-addresses.ts");
    pi.on("tool_call", async ({ toolName, input }, { cwd, signal }) => {
      const detail = approvalDetailFor(toolName, input, cwd);
      // JSON keeps tool and subject apart, so a yes to an edit of one path doesn't cover a write
      // to it.
      return detail && ask(detail, [JSON.stringify([toolName, subjectOf(detail)])], signal);
    });
    pi.on("tool_call", async ({ toolName, input }, { signal, sessionManager }) => {
      // Addresses allowed earlier are taken out first, so the question shows only new ones.
      const loaded = loadedAddresses(toolName, input, nodes()).filter((address) => !allowed.has(address));
      if (loaded.length === 0) return undefined;
      const said = saidIn(sessionManager.getBranch());
      // If a call loads A and B and the user wrote A himself, only B is asked about and, if he
      // allows it for the session, remembered. A is looked up in his messages again each time.
      const unnamed = loaded.filter((address) => !said.some((text) => isNamedIn(text, address)));
      return unnamed.length > 0 ? ask(networkDetail(unnamed), unnamed, signal) : undefined;
    });
  };
}
