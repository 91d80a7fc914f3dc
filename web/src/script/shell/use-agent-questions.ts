import { useEffect } from "react";
import { activeRequests, useAgentSessionsStore } from "../../agent/state/sessions-store.ts";
import { dismissNotice, notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";

const KEY = "agent-asks";

/** Tells of each question of the agent for as long as it waits: the studio lies over the panel where it stands. */
export function useAgentQuestions(): void {
  const asked = useAgentSessionsStore((state) => {
    const { approvals, questions } = activeRequests(state);
    return [...approvals, ...questions].map(({ requestId }) => requestId).join();
  });
  useEffect(() => {
    if (!asked) return;
    notify("info", translate("canvas.scriptCompose.aiComposeAsks"), { key: KEY, duration: 0 });
    return () => dismissNotice(KEY);
  }, [asked]);
}
