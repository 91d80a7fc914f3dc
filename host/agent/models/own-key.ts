import { createHash } from "node:crypto";
import type { Model } from "@earendil-works/pi-ai";
import type { ModelRuntime } from "@earendil-works/pi-coding-agent";
import { fieldsOf } from "#lib/agent/plain.ts";
import { CHAT_PROVIDERS, resolveProviderId } from "#lib/providers.ts";
import { compatibleRoot, geminiRoot } from "#lib/service-urls.ts";
import type { AgentModel } from "../types.ts";
import type { OwnKeyConfig } from "./config.ts";
import { orInOlderForm } from "./older-form.ts";
import { loadStreams, type OwnApi } from "./streams.ts";

/** What a service can take that isn't in the runtime's catalogue. */
const UNKNOWN_MODEL = { contextWindow: 128_000, maxTokens: 8192 };
const PRIVATE = "lumavane-local-";
/** For a service that is asked without a key: the runtime sends nothing without one. */
const NO_KEY = "none";

/** The model of a user's own channel. Each change of its settings, also of the key, makes a provider of its own. */
export async function resolveOwnKeyModel(runtime: ModelRuntime, config: OwnKeyConfig): Promise<AgentModel> {
  const id = privateProviderId(config);
  const known = runtime.getModel(id, config.model);
  if (known) return known;
  const { createProvider } = await import("@earendil-works/pi-ai");
  const model = describeModel(runtime, id, config);
  const apiKey = config.apiKey.trim() || NO_KEY;
  const streams = await loadStreams(model.api, apiKey);
  const older = describeModel(runtime, id, { ...config, agentApiMode: "chat_completions" });
  runtime.registerNativeProvider(
    createProvider({
      id,
      baseUrl: model.baseUrl,
      // Not the runtime's own way of giving a key: a key that begins with "!" would be run as a command there.
      auth: { apiKey: { name: "API key", resolve: async () => ({ auth: { apiKey } }) } },
      models: [model],
      api:
        older.api === model.api ? streams : await orInOlderForm(streams, await loadStreams(older.api, apiKey), older),
    }),
  );
  return model;
}

function privateProviderId(config: OwnKeyConfig): string {
  const { model, baseUrl, apiKey, apiFormat, agentApiMode, supportsImageInput, provider = null } = config;
  const values = [model, baseUrl, apiKey, apiFormat, agentApiMode, supportsImageInput, provider];
  return `${PRIVATE}${createHash("sha256").update(JSON.stringify(values)).digest("hex")}`;
}

function describeModel(runtime: ModelRuntime, provider: string, config: OwnKeyConfig): Model<OwnApi> {
  const service = resolveProviderId(config.provider, config.baseUrl, config.apiFormat);
  const gemini = config.apiFormat === "gemini";
  const chat = config.agentApiMode === "chat_completions" || CHAT_PROVIDERS.includes(service);
  const name = config.model.replace(/^models\//, "");
  const known = runtime.getModels().filter((one) => one.id === name && !one.provider.startsWith(PRIVATE));
  const { contextWindow, maxTokens } = known.find((one) => one.maxTokens > 0) ?? UNKNOWN_MODEL;
  const needsThoughts = known.some(({ compat }) => fieldsOf(compat)?.requiresReasoningContentOnAssistantMessages);
  return {
    id: config.model,
    name: config.model,
    provider,
    api: gemini ? "google-generative-ai" : chat ? "openai-completions" : "openai-responses",
    baseUrl: gemini ? geminiRoot(config.baseUrl) : compatibleRoot(service, config.baseUrl),
    headers: { "User-Agent": "lumavane" },
    reasoning: false,
    input: config.supportsImageInput ? ["text", "image"] : ["text"],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow,
    // The common formats leave the length to the service when none is given, and a guess may be refused.
    maxTokens: gemini ? maxTokens : 0,
    // Fields that strict services refuse, and one that is missed there.
    compat: chat
      ? {
          supportsStore: false,
          supportsStrictMode: false,
          requiresReasoningContentOnAssistantMessages: service === "deepseek" || needsThoughts,
        }
      : {},
  };
}
