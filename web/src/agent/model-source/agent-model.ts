/*
 * Works out which model the agent runs on, or a message key saying why there is none.
 * readAgentModel decides from the states handed to it, in a fixed order: the source chosen for the
 * agent, then the plan, then the user's own channels. useAgentModel feeds it from store
 * subscriptions and so follows changes, while loadAgentModel first waits for what the choice
 * depends on and then takes one snapshot through currentAgentModel. An empty result means that
 * something is still unread, so it must not be shown as an error.
 */
import { useEffect, useMemo } from "react";
import { type ConfigTab, useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import {
  getChannelModel,
  getModelProvider,
  resolveCapabilityModel,
  resolveChannelForModel,
  resolveModelConfig,
  usesPlan,
} from "../../generation/config/model-config.ts";
import { type AccountStore, useAccountStore } from "../../generation/sources/account-store.ts";
import { type AiSourceState, useAiSourceStore } from "../../generation/sources/ai-source-store.ts";
import { type ChatGptState, loadChatGpt, useChatGptStore } from "../../generation/sources/chatgpt-store.ts";
import {
  type ManagedCatalogSnapshot,
  managedModelsOf,
  useManagedCatalog,
} from "../../generation/sources/managed-catalog.ts";
import { loadManagedModels, useManagedModels } from "../../generation/sources/managed-models.ts";
import type { AgentModelConfig } from "../../lib/desktop/agent.ts";
import type { AiConfig, ChannelModel, ProviderId } from "../../types/ai-config.ts";
import type { MessageKey } from "../../ui/i18n/runtime.ts";

/** What drives the agent, or why nothing does; neither while the choice of sources is still being read. */
export interface AgentModelChoice {
  config?: AgentModelConfig;
  missing?: MessageKey;
}

const SIGNED_OUT = "config.credentialMode.accountRequired";

/** What the user is told to do about it. */
export const missingModelHint = (missing: MessageKey): MessageKey =>
  missing === "agent.pi.notConfigured" ? "agent.pi.configureHint" : missing;

/** Where in the settings he can do it. */
export const missingModelTab = (missing: MessageKey): ConfigTab => (missing === SIGNED_OUT ? "account" : "channels");

const isCatalogued = (model: ChannelModel) => model.catalog?.version === 1;

/**
 * Outside openrouter a model passes even with no entry at all, except that fal is refused
 * outright. For openrouter the catalog must prove it: an entry of version 1 whose supportsTools is
 * undefined gives false, and so does a deprecated one.
 */
const canUseTools = (provider: ProviderId, model: ChannelModel | undefined): boolean => {
  if (provider === "fal") return false;
  if (provider !== "openrouter") return true;
  const { supportsTools, providerStatus } = model?.catalog ?? {};
  return !!model && isCatalogued(model) && supportsTools === true && providerStatus !== "deprecated";
};

/**
 * For openrouter the entry's own supportsImageInput is ignored and only the catalog counts:
 * modalities of ["text", "image"] give true, ["text"] or no list gives false.
 */
const seesImages = (provider: ProviderId, model: ChannelModel | undefined): boolean => {
  if (provider !== "openrouter") return model?.supportsImageInput ?? false;
  const modalities = model && isCatalogued(model) ? model.catalog?.inputModalities : undefined;
  return Array.isArray(modalities) && modalities.includes("image");
};

/**
 * Without a status the matter is undecided, not missing. Being signed in is not enough: the chosen
 * id must be among the models offered now, or the user gets the message instead of a config.
 */
function chatGptModel(model: string, { status, models }: ChatGptState): AgentModelChoice {
  if (!status) return {};
  const isOffered = status.state === "signed-in" && models.some(({ id }) => id === model);
  return isOffered ? { config: { source: "chatgpt", model } } : { missing: "aiSources.sourceNotReady" };
}

/** The plan's model that the agent uses. */
export const planAgentModel = ({ managedAgentModel }: AiConfig, catalog: ManagedCatalogSnapshot | null) => {
  // An id that is unset or no longer in the catalog falls back to the first text model. With no
  // text models the result is undefined, which planModel turns into a message.
  const models = managedModelsOf(catalog, "text");
  return models.find(({ id }) => id === managedAgentModel) ?? models[0];
};

function planModel(config: AiConfig, catalog: ManagedCatalogSnapshot | null): AgentModelChoice {
  if (!catalog) return {};
  const model = planAgentModel(config, catalog)?.id;
  if (model) {
    return { config: { credentialMode: "lumavane", model, apiFormat: "openai", agentApiMode: "chat_completions" } };
  }
  return { missing: catalog.status === "error" ? "config.managed.fetchFailed" : "config.managed.agentMissingText" };
}

/** The model of the user's own channels that the agent uses, with its channel. */
export const agentModelRef = (config: AiConfig) => resolveCapabilityModel(config, config.agentModel, "text");

export function readAgentModel(
  config: AiConfig,
  sources: Pick<AiSourceState, "status" | "applying" | "error" | "preferences">,
  chatgpt: ChatGptState,
  catalog: ManagedCatalogSnapshot | null = null,
  isSignedOut = false,
): AgentModelChoice {
  if (sources.status === "loading") return {};
  const isReady = sources.status === "ready" && !sources.applying && !sources.error;
  if (!isReady) return { missing: "aiSources.sourceNotReady" };
  const { agent } = sources.preferences.selections;
  // A chosen source is binding: when it can't serve, the answer is a message and not a quiet
  // change to the plan or to the user's own key.
  if (agent)
    return agent.source === "chatgpt" ? chatGptModel(agent.modelId, chatgpt) : { missing: "aiSources.sourceNotReady" };
  if (usesPlan(config, "agent")) return isSignedOut ? { missing: SIGNED_OUT } : planModel(config, catalog);

  const ref = agentModelRef(config);
  const entry = getChannelModel(config, ref);
  const channel = resolveChannelForModel(config, ref);
  if (!canUseTools(channel.provider, entry)) {
    return {
      missing: channel.provider === "openrouter" ? "config.catalog.agentRequiresTools" : "agent.pi.notConfigured",
    };
  }
  const { model, baseUrl, apiKey, apiFormat } = resolveModelConfig(config, ref);
  // A value of blanks counts as not filled in: "  " trims to "", which is falsy.
  if (![model, baseUrl, apiKey].every((value) => value.trim())) return { missing: "agent.pi.notConfigured" };
  const provider = getModelProvider(config, ref);
  return {
    config: {
      credentialMode: "byok",
      model,
      baseUrl,
      apiKey,
      apiFormat,
      agentApiMode: config.agentApiMode,
      supportsImageInput: seesImages(channel.provider, entry),
      supportsReasoning: entry?.supportsReasoning ?? false,
      ...(provider && { provider }),
    },
  };
}

/**
 * False until the store is initialized, so nobody is told to sign in before his state is known. A
 * sign-in under way still counts as no account.
 */
const lacksAccount = ({ initialized, account }: Pick<AccountStore, "initialized" | "account">): boolean =>
  initialized && (account.state === "signed-out" || account.state === "signing-in");

export const currentAgentModel = (): AgentModelChoice =>
  readAgentModel(
    useAiConfigStore.getState().config,
    useAiSourceStore.getState(),
    useChatGptStore.getState(),
    useManagedCatalog.getState().snapshot,
    lacksAccount(useAccountStore.getState()),
  );

const chosenSource = () => useAiSourceStore.getState().preferences.selections.agent;

/** The user may be asked to unlock the key store for a source, and choose another one instead. */
function settledOrReplaced(loading: Promise<void>): Promise<void> {
  const chosen = chosenSource();
  return new Promise((resolve) => {
    const end = () => {
      unfollow();
      resolve();
    };
    const unfollow = useAiSourceStore.subscribe(() => chosenSource() !== chosen && end());
    // Success and failure end the wait alike, so the promise doesn't reject. If a replacement
    // ended it first, this later call of end changes nothing, as a promise settles once.
    loading.then(end, end);
  });
}

/** The same once the choice of sources has been read. */
export async function loadAgentModel(): Promise<AgentModelChoice> {
  // Why it can't be read is told by the choice itself.
  await useAiSourceStore
    .getState()
    .hydrate()
    .catch(() => undefined);
  const agent = chosenSource();
  if (agent?.source === "chatgpt") {
    await settledOrReplaced(loadChatGpt());
    // What was loaded may not concern the new choice, so everything starts again from it.
    if (chosenSource() !== agent) return loadAgentModel();
  }
  // The models are asked for in any case, but waited for only when no text model is known. A
  // failure is swallowed because planModel judges by the snapshot.
  if (!agent && usesPlan(useAiConfigStore.getState().config, "agent")) {
    const loaded = loadManagedModels().catch(() => undefined);
    // What is known already holds until then.
    if (!managedModelsOf(useManagedCatalog.getState().snapshot, "text").length) await loaded;
  }
  return currentAgentModel();
}

export function useAgentModel(): AgentModelChoice {
  const config = useAiConfigStore((state) => state.config);
  const sources = useAiSourceStore();
  const chatgpt = useChatGptStore();
  const isAsked = sources.preferences.selections.agent?.source === "chatgpt";
  // Depends on the boolean alone, so picking another ChatGPT model doesn't start a second load.
  useEffect(() => {
    if (isAsked) loadChatGpt().catch(() => undefined);
  }, [isAsked]);
  const catalog = useManagedModels(usesPlan(config, "agent"));
  const isSignedOut = useAccountStore(lacksAccount);
  // readAgentModel builds a new object on each call; the memo keeps the same one between renders
  // while no input changes.
  return useMemo(
    () => readAgentModel(config, sources, chatgpt, catalog, isSignedOut),
    [config, sources, chatgpt, catalog, isSignedOut],
  );
}
