/*
 * Sends a conversation to a text model and returns the whole answer. `requestImageQuestion`
 * chooses between the user's plan and his own credentials; with the latter, `askModel` goes by the
 * model's script, the Gemini format, or the newer interface with chat completions as its fallback.
 * Failures of every path meet in one `toRequestError`, and an empty answer counts as a failure.
 * `olderForm` is shared by all calls and lasts as long as the module, so a fallback that worked
 * spares later questions the first attempt.
 */
import { CHAT_PROVIDERS, resolveProviderId } from "../../lib/providers.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import {
  getChannelModel,
  getModelScript,
  resolveChannelForModel,
  resolveModelConfig,
  usesPlan,
} from "../config/model-config.ts";
import { streamChatCompletions } from "../protocols/chat-completions.ts";
import { buildGeminiRequest, streamGeminiContent } from "../protocols/gemini-content.ts";
import { type ChatMessage, type OnDelta, withSystemMessage } from "../protocols/messages.ts";
import { streamResponses, toResponsesInput } from "../protocols/responses.ts";
import { runGenerateScript } from "../scripts/run-model-script.ts";
import { RequestError, toRequestError } from "../shared/errors.ts";
import { list } from "../shared/json.ts";
import { assertAiSourceAvailable } from "../sources/ai-source-store.ts";

export interface TextRequestOptions {
  signal?: AbortSignal;
  /** Whose choice of credential counts: the titles of the agent's sessions follow the agent. */
  capability?: "text" | "agent";
}

/** The service has no such interface, or doesn't know the model. */
const isMissing = (error: unknown): boolean =>
  error instanceof RequestError && (error.status === 404 || error.status === 405);

/** Addresses that turned out to know conversations only in the older form. */
const olderForm = new Set<string>();

async function askModel(
  config: AiConfig,
  messages: readonly ChatMessage[],
  onDelta: OnDelta,
  signal: AbortSignal | undefined,
): Promise<string> {
  const ref = config.model || config.textModel;
  const model = resolveModelConfig(config, ref);
  const script = getModelScript(config, ref);
  const conversation = withSystemMessage(model.systemPrompt, messages);
  if (script) {
    const request = { capability: "text", script, config: model, messages: conversation, signal, onDelta } as const;
    // A script that returns null or undefined ends as an empty string, which the caller turns into
    // the "no content" error.
    return String((await runGenerateScript(request)) ?? "").trim();
  }
  if (model.apiFormat === "gemini") {
    return (await streamGeminiContent(model, buildGeminiRequest(model, messages), onDelta, { signal })).content;
  }
  const provider = resolveProviderId(resolveChannelForModel(config, ref).provider, model.baseUrl, model.apiFormat);
  const askInOlderForm = () => {
    const { catalog } = getChannelModel(config, ref) ?? {};
    // Without a catalog entry of version 1 the model counts as unable to read images.
    const supportsImageInput = catalog?.version === 1 && list(catalog.inputModalities).includes("image");
    return streamChatCompletions(model, provider, conversation, onDelta, signal, { supportsImageInput });
  };
  if (CHAT_PROVIDERS.includes(provider) || olderForm.has(model.baseUrl)) return askInOlderForm();
  const { reasoningEffort } = model;
  const body = {
    model: model.model,
    input: toResponsesInput(conversation),
    reasoning: reasoningEffort === "auto" ? undefined : { effort: reasoningEffort },
  };
  try {
    return (await streamResponses(model, body, onDelta, { signal })).content;
  } catch (error) {
    // Only a 404 or 405 earns a second attempt; after a 500, say, the question isn't asked twice.
    if (!isMissing(error)) throw error;
    const text = await askInOlderForm().catch((failure: unknown) => {
      // When both forms are missing, the first error is told. A 404 followed by a 401 reports the
      // 401.
      throw isMissing(failure) ? error : failure;
    });
    // Remembered only after the older form has answered, so a failed fallback doesn't mark the
    // address.
    olderForm.add(model.baseUrl);
    return text;
  }
}

async function askPlan(config: AiConfig, messages: readonly ChatMessage[], onDelta: OnDelta, signal?: AbortSignal) {
  const { askManagedText } = await import("../managed/text.ts");
  const text = await askManagedText(config, withSystemMessage(config.systemPrompt, messages), signal);
  // The plan's answer comes in one piece, so `onDelta` is called once, or not at all when it is
  // empty.
  if (text) onDelta(text);
  return text;
}

/** Asks the chosen text model. `onDelta` hears the whole text so far after each piece of the answer. */
export async function requestImageQuestion(
  config: AiConfig,
  messages: readonly ChatMessage[],
  onDelta: OnDelta,
  { signal, capability = "text" }: TextRequestOptions = {},
): Promise<string> {
  try {
    const isPlanned = usesPlan(config, capability);
    if (!isPlanned) await assertAiSourceAvailable("text");
    const text = await (isPlanned ? askPlan : askModel)(config, messages, onDelta, signal);
    if (!text) throw new RequestError(translate("apiErrors.noContent"));
    return text;
  } catch (error) {
    // The signal goes along so that a stopped request can be told from a failed one.
    throw toRequestError(error, translate("apiErrors.requestFailed"), signal);
  }
}
