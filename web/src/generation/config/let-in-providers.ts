import type { Channel } from "../../types/ai-config.ts";
import { useAiConfigStore } from "./ai-config-store.ts";

/**
 * On the desktop the page can read what the user's own providers answer, though many of them let in no pages. `draft` is
 * one that is only being entered: it counts until their list changes.
 */
export async function letInProviders(draft?: Channel): Promise<void> {
  const { channels } = useAiConfigStore.getState().config;
  const addresses = [...channels, ...(draft ? [draft] : [])].map(({ baseUrl }) => URL.parse(baseUrl.trim()));
  const origins = new Set(addresses.map((address) => address?.origin ?? ""));
  try {
    await window.lumavane?.providers?.letIn([...origins]);
  } catch (error) {
    console.error("[providers] the shell doesn't let them in:", error);
  }
}

export function followProviders(): () => void {
  void letInProviders();
  return useAiConfigStore.subscribe(({ config }, before) => {
    if (config.channels !== before.config.channels) void letInProviders();
  });
}
