/*
 * Asks a channel's service for its models and returns their names. AutoDL is answered from a
 * built-in list, Gemini is read page by page, and other channels get one request in the OpenAI
 * manner. `readNames` does the asking, and `fetchImageModels` sorts the names and turns failures
 * into request errors with a common fallback text.
 */
import { AUTODL_WORKFLOWS } from "../../lib/models/autodl/workflows.ts";
import { type RouteProvider, resolveProviderId } from "../../lib/providers.ts";
import { geminiRoot } from "../../lib/service-urls.ts";
import type { Channel } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { defaultBaseUrl } from "../config/channels.ts";
import { isAutodlChannel } from "../config/model-routes.ts";
import { compatibleUrl, geminiHeaders } from "../protocols/service-urls.ts";
import { assertGeminiPayload, assertResponsesPayload, RequestError, toRequestError } from "../shared/errors.ts";
import { bearer, sendRequest } from "../shared/http.ts";
import { record, textOf } from "../shared/json.ts";

type ModelSource = Pick<Channel, "baseUrl" | "apiKey" | "apiFormat" | "provider">;
interface ListOptions {
  signal?: AbortSignal;
}

export const buildModelsUrl = (provider: RouteProvider, baseUrl: string): string =>
  compatibleUrl(provider, baseUrl, "/models");

/** A home page answered with 200 is no list of models. */
function namesOf(list: unknown, read: (entry: Record<string, unknown>) => unknown): string[] {
  if (!Array.isArray(list)) throw new RequestError(translate("apiErrors.modelReadFailed"));
  // An entry without a name is dropped and doesn't fail the list. Duplicates stay.
  return list.map((entry) => textOf(read(record(entry)))).filter(Boolean);
}

async function readNames(channel: ModelSource, signal: AbortSignal | undefined): Promise<string[]> {
  const { apiKey, apiFormat, baseUrl } = channel;
  if (apiFormat === "gemini") {
    const url = `${geminiRoot(baseUrl.trim() || defaultBaseUrl("gemini"))}/models`;
    const names: string[] = [];
    let pageToken: string | undefined;
    // The first page is asked for without a token, and an answer without a next token ends the
    // loop. The prefix is cut only at the start of a name: "models/z" becomes "z".
    do {
      const params = pageToken ? { pageToken } : undefined;
      const answer = await sendRequest({ method: "get", url, params, headers: geminiHeaders(apiKey), signal });
      // Checked on each page before its names are taken. One bad page fails the whole list, and
      // the names gathered so far are lost with it.
      assertGeminiPayload(answer);
      names.push(...namesOf(record(answer).models, ({ name }) => textOf(name).replace(/^models\//, "")));
      pageToken = textOf(record(answer).nextPageToken);
    } while (pageToken);
    return names;
  }
  const url = buildModelsUrl(resolveProviderId(channel.provider, baseUrl, apiFormat), baseUrl);
  const answer = await sendRequest({ method: "get", url, headers: bearer(apiKey), signal });
  assertResponsesPayload(answer);
  return namesOf(record(answer).data, ({ id }) => id);
}

/** The names of the models that a service offers, in the order of the alphabet. */
export async function fetchImageModels(channel: ModelSource, { signal }: ListOptions = {}): Promise<string[]> {
  // Needs neither a key nor a request, and keeps the order of the workflows.
  if (isAutodlChannel(channel)) return AUTODL_WORKFLOWS.map(({ id }) => id);
  try {
    // The `await` has to stay inside the `try`, or a rejected read would pass by the `catch` and
    // reach the caller unconverted.
    return (await readNames(channel, signal)).sort((a, b) => a.localeCompare(b));
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.modelReadFailed"), signal);
  }
}

export const fetchChannelModels = (
  { baseUrl, apiKey, apiFormat, provider }: Channel,
  options?: ListOptions,
): Promise<string[]> => fetchImageModels({ baseUrl, apiKey, apiFormat, provider }, options);
