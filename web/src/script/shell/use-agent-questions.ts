import { useEffect } from "react";
import { type AgentSessionsState, activeRequests, useAgentSessionsStore } from "../../agent/state/sessions-store.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";

/** For selectors: what the agent waits for; empty for nothing. */
export function openQuestions(state: AgentSessionsState): string {
  const { approvals, questions } = activeRequests(state);
  return [...approvals, ...questions].map(({ requestId }) => requestId).join();
}

/** Tells of each question of the agent: the studio lies over the panel where it stands. */
export function useAgentQuestions(): void {
  const asked = useAgentSessionsStore(openQuestions);
  useEffect(() => {
    if (asked) notify("info", translate("canvas.scriptCompose.aiComposeAsks"));
  }, [asked]);
}
