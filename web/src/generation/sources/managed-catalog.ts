import { create } from "zustand";
import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import type { AiConfig, ModelCapability } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";

/** The channel of a long task that the plan pays for. */
export const MANAGED_CHANNEL = "lumavane-managed";

export interface ManagedCatalogSnapshot {
  /** "stale": the last load failed, and these are the models from before. */
  status: "ready" | "stale" | "error";
  models: readonly ManagedModelDescriptor[];
  fetchedAt: number;
}

/** The models of the user's plan, as they were read last; nothing before the first time. */
export const useManagedCatalog = create<{ snapshot: ManagedCatalogSnapshot | null }>()(() => ({ snapshot: null }));

export const managedModelsOf = (
  snapshot: ManagedCatalogSnapshot | null,
  capability: ModelCapability,
): readonly ManagedModelDescriptor[] => snapshot?.models.filter((model) => model.capability === capability) ?? [];

/** The model of the plan that runs: the wanted one, else the configured one, else the first. */
export function chooseManagedModel(
  { managedModels }: Pick<AiConfig, "managedModels">,
  capability: ModelCapability,
  wanted?: string,
  snapshot = useManagedCatalog.getState().snapshot,
): ManagedModelDescriptor | undefined {
  const models = managedModelsOf(snapshot, capability);
  const find = (id: string | undefined) => models.find((model) => model.id === id);
  return find(wanted) ?? find(managedModels[capability]) ?? models[0];
}

/** Why nothing of a kind can be made on the plan. */
export const planLacks = (capability: ModelCapability): string =>
  capability === "audio"
    ? translate("config.managed.audioNotProvided")
    : translate("config.managed.missingCapability", {
        capability: translate(`config.credentialMode.capabilities.${capability}`),
      });
