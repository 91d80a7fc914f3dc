import type { Model } from "@earendil-works/pi-ai";
import type { ModelRuntime } from "@earendil-works/pi-coding-agent";
import { loadStreams } from "../agent/models/streams.ts";
import type { AgentModel } from "../agent/types.ts";
import type { ManagedClient } from "./client.ts";

/** The runtime asks nothing without a key. The true one is added on the way out. */
const NO_KEY = "none";

/** A text model of the plan, for the agent. */
export const createManagedAgentModels =
  (client: Pick<ManagedClient, "modalitiesOfTextModel" | "sendForAgent">, gatewayOrigin: string) =>
  async (runtime: ModelRuntime, id: string): Promise<AgentModel> => {
    const input = await client.modalitiesOfTextModel(id);
    const provider = `lumavane-plan-${id}`;
    const known = runtime.getModel(provider, id);
    if (known && JSON.stringify(known.input) === JSON.stringify(input)) return known;
    const model: Model<"openai-completions"> = {
      id,
      name: id,
      provider,
      api: "openai-completions",
      baseUrl: `${gatewayOrigin}/v1`,
      headers: { "User-Agent": "lumavane" },
      reasoning: false,
      input,
      cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
      // The catalogue doesn't say how much a model can take.
      contextWindow: 128_000,
      maxTokens: 0,
      compat: { supportsStore: false, supportsStrictMode: false },
    };
    const { createProvider } = await import("@earendil-works/pi-ai");
    runtime.registerNativeProvider(
      createProvider({
        id: provider,
        baseUrl: model.baseUrl,
        auth: { apiKey: { name: "Plan", resolve: async () => ({ auth: { apiKey: NO_KEY } }) } },
        models: [model],
        api: await loadStreams(model.api, NO_KEY, client.sendForAgent as typeof fetch),
      }),
    );
    return model;
  };
