/*
 * Renders the fields in which the user picks the agent's model and the default model of each
 * capability. Two stores feed them: the configuration holds the user's own model references, and
 * the source store holds selections that stand above them. Picking a subscribed model writes to
 * the source store; picking an own one first clears the selection there and then writes the
 * configuration. Where usesPlan holds, PlanModelField replaces the picker and writes the managed
 * fields instead, though for the agent an existing selection comes before the plan.
 */
import { type ReactNode, useEffect } from "react";
import { ModelPicker } from "../../../canvas/models/model-picker.tsx";
import { useAiConfigStore, useLocalAiConfig } from "../../../generation/config/ai-config-store.ts";
import { usesPlan } from "../../../generation/config/model-config.ts";
import { useAiSourceStore } from "../../../generation/sources/ai-source-store.ts";
import { loadChatGpt, useChatGptStore } from "../../../generation/sources/chatgpt-store.ts";
import type { AiConfig, CredentialCapability, ModelRef } from "../../../types/ai-config.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { notify } from "../../../ui/controls/notify.tsx";
import { OptionSelect } from "../../../ui/controls/select.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { DEFAULT_MODEL_PREFERENCES } from "../../../ui/shared/settings-tables.ts";
import { PlanModelField } from "./plan-model-field.tsx";

/** As the kit's field, for controls that a label must not press. */
const SettingsField = ({ label, hint, children }: { label: string; hint?: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a layout of its own
  <div role="group" aria-label={label} className="flex min-w-0 flex-col gap-1.5">
    <span className="font-medium text-[13px]">{label}</span>
    {children}
    {hint && <span className="text-muted-foreground text-xs leading-relaxed">{hint}</span>}
  </div>
);

/**
 * The pickers stay disabled until the source store has been read, and while an import replaces it:
 * chooseOwnModel decides by the selections it finds there.
 */
const useCanChoose = () => useAiSourceStore(({ status, applying }) => status === "ready" && !applying);

/** Takes a capability back from a subscription before its own model is kept. */
async function chooseOwnModel(
  capability: CredentialCapability,
  key: keyof AiConfig & `${string}Model`,
  ref: ModelRef,
  failed: string,
) {
  // The selection goes first and is awaited. If select rejects, updateConfig isn't reached, so the
  // configuration keeps its former model and the user gets the message.
  try {
    // Read at the time of the call, so that the decision rests on the present selections and not
    // on those of an earlier render.
    const { preferences, select } = useAiSourceStore.getState();
    // A selection left in place would go on hiding the model just chosen, since the fields show it
    // before the configuration's own.
    if (preferences.selections[capability]) await select(capability, null);
    useAiConfigStore.getState().updateConfig(key, ref);
  } catch {
    notify("error", failed);
  }
}

/** The models of the user's ChatGPT subscription, to stand above those of his own keys. */
function useSubscribedModels() {
  const { t } = useTranslation();
  const models = useChatGptStore((state) => state.models);
  useEffect(() => {
    // Without an answer there are none to choose from; the account's own tab says why.
    loadChatGpt().catch(() => {});
  }, []);
  // The value only marks a place in the present list: the third model gets chatgpt-option-2. It
  // must not be stored, as another list may put another model there; modelId is what goes into a
  // selection.
  return models.map(({ id, name }, index) => ({
    modelId: id,
    value: `chatgpt-option-${index}`,
    label: `${t("aiSources.chatgpt")} · ${name}`,
  }));
}

/**
 * The values are what agentApiMode stores; the labels are names of APIs and so aren't translated.
 */
const AGENT_APIS = [
  { value: "responses", label: "Responses API" },
  { value: "chat_completions", label: "Chat Completions" },
] as const;

/**
 * Shows the plan's field, or the picker with subscribed and own models. The API mode appears only
 * with neither a selection nor the plan, when the user's own model is in use.
 */
export function AgentModelField({ onManageProviders }: { onManageProviders: () => void }) {
  const { t } = useTranslation();
  const config = useLocalAiConfig();
  const canChoose = useCanChoose();
  const selection = useAiSourceStore((state) => state.preferences.selections.agent);
  // Decides alone only while there is no selection; with one, the picker is shown even under a
  // plan, so that the selection can be seen and taken back.
  const managed = usesPlan(config, "agent");
  const source = t(selection?.source === "chatgpt" ? "aiSources.chatgpt" : "aiSources.platform");
  const subscribed = useSubscribedModels();
  // Falsy both without a ChatGPT selection and when the selected model isn't in the list, for
  // example before the list has arrived. The picker then shows a label made of the source and the
  // stored model id, marked as unavailable.
  const selected = selection?.source === "chatgpt" && subscribed.find(({ modelId }) => modelId === selection.modelId);
  // A value found among the subscribed options becomes a selection; every other value is taken for
  // a reference to an own model. The button below relies on this: it passes the configured
  // agentModel, which clears the selection and keeps that model.
  const choose = (value: string) => {
    const failed = t("aiSources.preferencesFailed");
    const option = subscribed.find((one) => one.value === value);
    if (!option) return void chooseOwnModel("agent", "agentModel", value, failed);
    const { select } = useAiSourceStore.getState();
    select("agent", { source: "chatgpt", modelId: option.modelId }).catch(() => notify("error", failed));
  };
  return (
    <div className="grid gap-4 sm:grid-cols-2">
      <SettingsField label={t("config.preferences.agentModel")}>
        {managed && !selection ? (
          <PlanModelField
            config={config}
            capability="text"
            isAgent
            value={config.managedAgentModel}
            onChange={(id) => useAiConfigStore.getState().updateConfig("managedAgentModel", id)}
          />
        ) : (
          <ModelPicker
            config={config}
            capability="text"
            purpose="agent"
            fullWidth
            extraOptions={subscribed}
            value={selection ? (selected ? selected.value : "managed-unavailable") : config.agentModel}
            currentLabel={
              selection &&
              (selected ? selected.label : `${source} · ${selection.modelId} (${t("aiSources.unavailable")})`)
            }
            disabled={!canChoose}
            onChange={choose}
            onMissingConfig={onManageProviders}
          />
        )}
        {selection && (
          <Button variant="link" size="sm" className="self-start px-0" onClick={() => choose(config.agentModel)}>
            {t("aiSources.useByok")}
          </Button>
        )}
      </SettingsField>
      {!selection && !managed && (
        <SettingsField label={t("config.preferences.agentApi")} hint={t("config.preferences.agentApiDescription")}>
          <OptionSelect
            value={config.agentApiMode}
            options={AGENT_APIS}
            onChange={(next) => useAiConfigStore.getState().updateConfig("agentApiMode", next)}
            label={t("config.preferences.agentApi")}
            className="w-full"
          />
        </SettingsField>
      )}
    </div>
  );
}

/**
 * Draws one field for each row of DEFAULT_MODEL_PREFERENCES, whose modelKey names the
 * configuration field that the picker reads and writes. Under a plan the choice goes into
 * managedModels, copied with one capability replaced so that the others keep theirs.
 */
export function DefaultModelFields({ onManageProviders }: { onManageProviders: () => void }) {
  const { t } = useTranslation();
  const config = useLocalAiConfig();
  const canChoose = useCanChoose();
  const selections = useAiSourceStore((state) => state.preferences.selections);
  // Stands in the picker for a capability that has a selection. Picking a model there clears the
  // selection through chooseOwnModel.
  const taken = `${t("aiSources.platform")} · ${t("aiSources.unavailable")}`;
  return (
    <div className="grid gap-4 sm:grid-cols-2">
      {DEFAULT_MODEL_PREFERENCES.map(({ capability, modelKey, labelKey }) => (
        <SettingsField key={capability} label={t(labelKey)}>
          {usesPlan(config, capability) ? (
            <PlanModelField
              config={config}
              capability={capability}
              value={config.managedModels[capability]}
              onChange={(id) =>
                useAiConfigStore.getState().updateConfig("managedModels", { ...config.managedModels, [capability]: id })
              }
            />
          ) : (
            <ModelPicker
              config={config}
              capability={capability}
              fullWidth
              value={config[modelKey]}
              currentLabel={selections[capability] && taken}
              disabled={!canChoose}
              onChange={(ref) => void chooseOwnModel(capability, modelKey, ref, t("aiSources.preferencesFailed"))}
              onMissingConfig={onManageProviders}
            />
          )}
        </SettingsField>
      ))}
    </div>
  );
}
