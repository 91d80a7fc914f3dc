import { inject } from "vitest";
import type { AiConfig, ChannelModel, ModelCapability } from "../../types/ai-config.ts";
import { type ChannelInput, normalizeChannel } from "../config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";

declare module "vitest" {
  interface ProvidedContext {
    /** Where the outside services are played. */
    standIns: string;
  }
}

export interface LoggedRequest {
  method: string;
  path: string;
  query: Record<string, string>;
  headers: Record<string, string>;
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was sent.
  body: any;
}

const post = (path: string, body: unknown) =>
  fetch(`${inject("standIns")}${path}`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  });

/** One user with a key of his own at the services that the tests play. */
export function standInUser(key: string, channel: ChannelInput = {}) {
  const url = inject("standIns");
  return {
    url,
    /** A configuration whose only channel has these models. */
    config: (
      model: Partial<ChannelModel> & { name: string; capability: ModelCapability },
      given?: Partial<AiConfig>,
    ) => {
      const only = normalizeChannel({ id: "a", baseUrl: url, apiKey: key, ...channel, models: [model] });
      return { ...DEFAULT_AI_CONFIG, channels: [only], model: `a::${model.name}`, ...given } satisfies AiConfig;
    },
    /** What was asked with this key so far. */
    requests: async (): Promise<LoggedRequest[]> => (await fetch(`${url}/__log?key=${key}`)).json(),
    /** How the next request with this key is answered. */
    answerNext: (reply: {
      status?: number;
      headers?: Record<string, string>;
      body?: unknown;
      lost?: "cut" | "late" | "silent";
    }) => post("/__next", { key, reply }),
    /** How far the long tasks of this key have come, from now on. */
    setTasks: (state: "queued" | "running" | "done" | "failed") => post("/__tasks", { key, state }),
  };
}
