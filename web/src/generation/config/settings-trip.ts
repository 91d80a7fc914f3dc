import { useEffect, useRef } from "react";
import { type AiConfigState, useAiConfigStore } from "./ai-config-store.ts";

/**
 * Opens the settings and says when the user is back. What sent him there is often gone by then, a notice with its
 * link, so that the focus has to go on elsewhere.
 */
export function useSettingsTrip(onReturn: () => void): AiConfigState["openConfigDialog"] {
  const isOpen = useAiConfigStore((state) => state.isConfigOpen);
  const isAway = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each return.
  useEffect(() => {
    if (isOpen || !isAway.current) return;
    isAway.current = false;
    onReturn();
  }, [isOpen]);
  return (...how) => {
    isAway.current = true;
    useAiConfigStore.getState().openConfigDialog(...how);
  };
}
