import type { ExtensionFactory, SessionEntry } from "@earendil-works/pi-coding-agent";
import { messageText } from "#lib/agent/entries.ts";
import { fieldsOf, isFilledText } from "#lib/agent/plain.ts";
import { APPROVAL_DENIED_REASON, APPROVAL_REASONS, type ApprovalDetail, subjectOf } from "#lib/agent/requests.ts";
import type { AgentApprovalDecision } from "#lib/desktop/agent.ts";
import type { ApprovalBroker, BrokerOptions, SessionRuntimeState } from "../types.ts";
import { loadedAddresses, type NodeOf } from "./loaded-addresses.ts";
import { createPendingRequests } from "./pending-requests.ts";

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
  const { command, path } = fieldsOf(input) ?? {};
  const where = cwd ? { cwd } : {};
  if (tool === "bash") {
    if (!isFilledText(command)) return undefined;
    return { method: "exec/command/requestApproval", command, ...where, reason: APPROVAL_REASONS.bash };
  }
  if ((tool !== "edit" && tool !== "write") || !isFilledText(path)) return undefined;
  return { method: "item/fileChange/requestApproval", path, ...where, reason: APPROVAL_REASONS[tool] };
}

/** What stands in a message of the user tells nobody more than he did himself. */
const isSaid = (address: string, entries: readonly SessionEntry[]): boolean =>
  entries.some((entry) => {
    const { role, content } = fieldsOf(entry.type === "message" && entry.message) ?? {};
    return role === "user" && messageText(content).includes(address);
  });

const networkDetail = (addresses: readonly string[]): ApprovalDetail => ({
  method: "network/requestApproval",
  address: [...new Set(addresses)].join("\n"),
  reason: APPROVAL_REASONS.network,
});

/** Holds commands, file changes and what would be loaded from others until the user allows them. */
export function createApprovalGate(
  state: Pick<SessionRuntimeState, "sessionId" | "approvalMode">,
  broker: Pick<ApprovalBroker, "request">,
  nodeOf: NodeOf = () => undefined,
): ExtensionFactory {
  const allowed = new Set<string>();
  return (pi) => {
    pi.on("tool_call", async ({ toolName, input }, { cwd, signal, sessionManager }) => {
      const loaded = loadedAddresses(toolName, input, nodeOf).filter((one) => !isSaid(one, sessionManager.getBranch()));
      const detail = loaded.length > 0 ? networkDetail(loaded) : approvalDetailFor(toolName, input, cwd);
      if (!detail || state.approvalMode === "full_access") return undefined;
      const key = JSON.stringify([toolName, subjectOf(detail)]);
      if (allowed.has(key)) return undefined;
      const decision = await broker.request(state.sessionId, detail, signal);
      if (decision === "acceptForSession") allowed.add(key);
      const accepted = decision === "accept" || decision === "acceptForSession";
      return accepted ? undefined : { block: true, reason: APPROVAL_DENIED_REASON };
    });
  };
}
