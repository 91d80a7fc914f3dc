import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { requestImageQuestion } from "../../generation/entry/request-text.ts";
import type { ChatMessage } from "../../generation/protocols/messages.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { agentModelRef, loadAgentModel } from "./agent-model.ts";

/** Asks the agent's own model one question, beside any conversation. */
export async function requestAgentText(messages: readonly ChatMessage[], signal?: AbortSignal): Promise<string> {
  const { config: chosen, missing } = await loadAgentModel();
  if (missing) throw new Error(translate(missing));
  // Only the host can ask a subscription, and the user's own key doesn't pay in its place.
  if (chosen && "source" in chosen) throw new Error(`agent_title_source_unsupported_${chosen.source}`);
  const { config } = useAiConfigStore.getState();
  // Of the user's own models the whole reference: two providers may have models of one name.
  const model = chosen?.credentialMode === "lumavane" ? chosen.model : agentModelRef(config);
  const text = await requestImageQuestion({ ...config, model }, messages, () => {}, { signal, capability: "agent" });
  if (text === translate("apiErrors.noContent")) throw new Error("agent_text_empty_response");
  return text;
}
