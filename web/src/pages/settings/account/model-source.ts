import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { useAccountStore } from "../../../generation/sources/account-store.ts";
import { useAiSourceStore } from "../../../generation/sources/ai-source-store.ts";
import { reloadManagedModels } from "../../../generation/sources/managed-models.ts";
import type { AiConfig, CredentialCapability, CredentialMode, ModelCapability } from "../../../types/ai-config.ts";
import type { MessageKey } from "../../../ui/i18n/runtime.ts";

const MADE: readonly ModelCapability[] = ["text", "image", "video", "audio"];
export const CAPABILITIES: readonly CredentialCapability[] = ["agent", ...MADE];

/** One kind of generation, or all of them. */
export type Scope = CredentialCapability | "all";

const concernsAgent = (scope: Scope) => scope === "all" || scope === "agent";

const within = (scope: Scope) => (scope === "all" ? CAPABILITIES : [scope]);

function write(chosen: readonly CredentialCapability[], mode: CredentialMode): void {
  const { config, updateConfig } = useAiConfigStore.getState();
  const modes = Object.fromEntries(chosen.map((capability) => [capability, mode]));
  updateConfig("credentialModes", { ...config.credentialModes, ...modes });
  if (chosen.includes("agent")) updateConfig("credentialMode", mode);
}

/** What the user has given to his own keys since he chose the plan, whose models may take a while to come. */
let sinceChosen = new Set<CredentialCapability>();

/** The agent leaves a subscription of its own before anything else is chosen for it. */
async function freeAgent(scope: Scope): Promise<void> {
  if (concernsAgent(scope)) await useAiSourceStore.getState().select("agent", null);
}

export async function chooseOwnKeys(scope: Scope): Promise<void> {
  for (const capability of within(scope)) sinceChosen.add(capability);
  await freeAgent(scope);
  write(within(scope), "byok");
}

async function pickPlanModels(scope: Scope): Promise<AiConfig["managedModels"] | undefined> {
  const models = await reloadManagedModels();
  if (models.length === 0) return undefined;
  const { managedModels } = useAiConfigStore.getState().config;
  // What the agent makes is made by the others.
  const needed = concernsAgent(scope) ? MADE : MADE.filter((capability) => capability === scope);
  const picked = needed.map((capability) => {
    const offered = models.filter((model) => model.capability === capability);
    const kept = offered.find(({ id }) => id === managedModels[capability]);
    return [capability, (kept ?? offered[0])?.id ?? ""];
  });
  return { ...managedModels, ...Object.fromEntries(picked) };
}

/** Lets the user's plan pay. Answers with what keeps it from doing so. */
export async function choosePlan(scope: Scope): Promise<MessageKey | undefined> {
  const taken = new Set<CredentialCapability>();
  sinceChosen = taken;
  try {
    const managedModels = await pickPlanModels(scope);
    if (!managedModels) return "config.credentialMode.catalogEmpty";
    if (!taken.has("agent")) await freeAgent(scope);
    useAiConfigStore.getState().updateConfig("managedModels", managedModels);
    const chosen = within(scope).filter((capability) => !taken.has(capability));
    write(chosen, "lumavane");
    return undefined;
  } catch {
    return "config.credentialMode.catalogUnavailable";
  }
}

/** What brings the user nearer to his plan, when it can't be chosen yet. */
export function approachPlan(): Promise<void> {
  const { account, signIn, refresh, openAccountPage } = useAccountStore.getState();
  switch (account.state) {
    case "signed-out":
    case "error":
      return signIn();
    case "ready":
      return openAccountPage();
    case "signing-in":
      return Promise.resolve();
    default:
      return refresh();
  }
}
