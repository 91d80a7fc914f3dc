import type { CredentialStore } from "@earendil-works/pi-ai";
import type { ModelRuntime } from "@earendil-works/pi-coding-agent";
import type { AgentModelConfig } from "#lib/desktop/agent.ts";
import type { AgentModel, ResolveModel } from "../types.ts";
import { resolveOwnKeyModel } from "./own-key.ts";

/** Models behind a sign-in, each resolved by the room that knows it. */
export interface SignedInModels {
  /** Where the runtime keeps what a sign-in gave; without one it keeps nothing. */
  credentials?: CredentialStore;
  managed?(runtime: ModelRuntime, model: string): Promise<AgentModel>;
  chatgpt?(runtime: ModelRuntime, model: string): Promise<AgentModel>;
}

export interface AgentModels {
  /** The one collection of models that all sessions share, made at its first use. */
  runtime(): Promise<ModelRuntime>;
  resolve: ResolveModel;
}

export function createAgentModels(
  modelsPath: string,
  { credentials, managed, chatgpt }: SignedInModels = {},
): AgentModels {
  let created: Promise<ModelRuntime> | undefined;
  const runtime = () => {
    created ??= create();
    return created;
  };
  const create = async () => {
    const [{ InMemoryCredentialStore }, { ModelRuntime }] = await Promise.all([
      import("@earendil-works/pi-ai"),
      import("@earendil-works/pi-coding-agent"),
    ]);
    return ModelRuntime.create({
      credentials: credentials ?? new InMemoryCredentialStore(),
      modelsPath,
      refreshOnCreate: false,
    });
  };
  const resolve = async (config: AgentModelConfig): Promise<AgentModel> => {
    if ("baseUrl" in config) return resolveOwnKeyModel(await runtime(), config);
    if ("credentialMode" in config) {
      if (!managed) throw new Error("managed_provider_unavailable");
      return managed(await runtime(), config.model);
    }
    if (config.source === "platform") throw new Error("platform_agent_unavailable");
    if (!chatgpt) throw new Error("chatgpt_auth_required");
    return chatgpt(await runtime(), config.model);
  };
  return { runtime, resolve };
}
