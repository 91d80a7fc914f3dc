import { serviceOrigin } from "../../lib/services.ts";
import type { Channel } from "../../types/ai-config.ts";
import { useAiConfigStore } from "./ai-config-store.ts";

let letIn: Promise<void> = Promise.resolve();
/** Settles when the page can read what its providers answer: a request that went out earlier would fail. */
export const providersAreLetIn = (): Promise<void> => letIn;

/** Two services tell what their models take on sites that no provider of the user's names. */
const catalogues = () => [serviceOrigin("fal-catalog"), serviceOrigin("hiapi-catalog")];

async function tellHost(addresses: readonly string[]): Promise<void> {
  const origins = addresses.flatMap((address) => URL.parse(address.trim())?.origin ?? []);
  try {
    await window.lumavane?.agent.letIn([...new Set(origins)]);
  } catch (error) {
    console.error("[providers] the shell doesn't let them in:", error);
  }
}

/**
 * On the desktop the page can read what the user's own providers answer, though many of them let in no pages. `draft` is
 * one that is only being entered: it counts until their list changes.
 */
export function letInProviders(draft?: Channel): void {
  const { channels } = useAiConfigStore.getState().config;
  const providers = [...channels, ...(draft ? [draft] : [])];
  letIn = tellHost([...providers.map(({ baseUrl }) => baseUrl), ...catalogues()]);
}

export function followProviders(): () => void {
  letInProviders();
  return useAiConfigStore.subscribe(({ config }, before) => {
    if (config.channels !== before.config.channels) letInProviders();
  });
}
