import type { ExtensionFactory } from "@earendil-works/pi-coding-agent";
import { fieldsOf, isFilledText } from "#lib/agent/plain.ts";
import { APPROVAL_DENIED_REASON, APPROVAL_REASONS, type ApprovalDetail } from "#lib/agent/requests.ts";
import type { AgentApprovalDecision } from "#lib/desktop/agent.ts";
import type { ApprovalBroker, BrokerOptions, SessionRuntimeState } from "../types.ts";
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

/** Holds commands and file changes until the user allows them. */
export function createApprovalGate(
  state: Pick<SessionRuntimeState, "sessionId" | "approvalMode">,
  broker: Pick<ApprovalBroker, "request">,
): ExtensionFactory {
  const allowed = new Set<string>();
  return (pi) => {
    pi.on("tool_call", async ({ toolName, input }, { cwd, signal }) => {
      const detail = approvalDetailFor(toolName, input, cwd);
      if (!detail || state.approvalMode === "full_access") return undefined;
      const key = JSON.stringify([toolName, "command" in detail ? detail.command : detail.path]);
      if (allowed.has(key)) return undefined;
      const decision = await broker.request(state.sessionId, detail, signal);
      if (decision === "acceptForSession") allowed.add(key);
      const accepted = decision === "accept" || decision === "acceptForSession";
      return accepted ? undefined : { block: true, reason: APPROVAL_DENIED_REASON };
    });
  };
}
