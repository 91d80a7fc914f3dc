import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import type { AiConfig, CredentialCapability, ModelCapability } from "../../types/ai-config.ts";
import { RequestError } from "../shared/errors.ts";
import { chooseManagedModel, managedModelsOf, planLacks, useManagedCatalog } from "../sources/managed-catalog.ts";
import { loadManagedModels } from "./catalog.ts";

/** The plan's model for a request. Without a network the models that were read last hold. */
export async function pickManagedModel(
  config: AiConfig,
  capability: ModelCapability,
  wanted = config.model,
): Promise<ManagedModelDescriptor> {
  try {
    await loadManagedModels();
  } catch (error) {
    if (managedModelsOf(useManagedCatalog.getState().snapshot, capability).length === 0) throw error;
  }
  const model = chooseManagedModel(config, capability, wanted);
  if (!model) throw new RequestError(planLacks(capability), { code: "managed_model_unavailable" });
  return model;
}

/** The configuration of a request on the plan. It holds no key and no address of the user's own. */
export function buildManagedConfig(config: AiConfig, capability: CredentialCapability, model: string): AiConfig {
  return {
    ...config,
    credentialMode: "lumavane",
    credentialModes: { ...config.credentialModes, [capability]: "lumavane" },
    model,
    baseUrl: "",
    apiKey: "",
    apiFormat: "openai",
    channels: [],
  };
}
