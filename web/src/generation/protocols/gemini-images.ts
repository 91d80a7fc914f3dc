/*
 * Makes pictures with Gemini by sending one request per picture, all at the same time and with the
 * same prompt and references. The source is checked and the references are compressed and read
 * once, before the first request. If a service doesn't know the current field for the picture's
 * shape, the request is repeated with the older field, and the address is remembered so that later
 * requests use it at once.
 */
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { compressReferenceFiles } from "../references/compress-references.ts";
import { readReferenceImage } from "../references/reference-files.ts";
import { assertGeminiPayload, extractProviderMessage, isAbort, RequestError } from "../shared/errors.ts";
import { sendRequest } from "../shared/http.ts";
import { record, textOf } from "../shared/json.ts";
import { assertAiSourceAvailable } from "../sources/ai-source-store.ts";
import {
  buildGeminiRequest,
  geminiImagePart,
  geminiParts,
  inlineMedia,
  refusalOf,
  rejected,
} from "./gemini-content.ts";
import { geminiImageConfig } from "./gemini-image-config.ts";
import { type ImageResult, imageResult } from "./image-results.ts";
import type { ImageRequest } from "./openai-images.ts";
import { geminiContentUrl, geminiHeaders } from "./service-urls.ts";

const LONGEST_REASON = 300;

/**
 * Inline bytes become a data URL and win over a file address in the same part; a part with neither
 * adds nothing.
 */
const picturesIn = (parts: Record<string, unknown>[]): string[] =>
  parts.flatMap((part) => {
    const inline = inlineMedia(part);
    const uri = textOf(record(part.fileData).fileUri);
    return inline ? [`data:${inline.mimeType || "image/png"};base64,${inline.data}`] : uri || [];
  });

function readImages(answer: unknown): string[] {
  assertGeminiPayload(answer);
  const parts = geminiParts(answer);
  // Some models show the drafts that they have thought of before the picture.
  const spoken = parts.filter(({ thought }) => thought !== true);
  // Pictures outside the thoughts come first. Those among the thoughts are taken only when there
  // are no others.
  const images = [picturesIn(spoken), picturesIn(parts)].find((found) => found.length > 0);
  if (images) return images;
  // The model often says in words why it draws nothing.
  const words = spoken.map((part) => textOf(part.text));
  // The model's own words are cut to the limit. Only if it said nothing does the reason for ending
  // stand in, and without that a general message.
  const reason = words.join(" ").trim().slice(0, LONGEST_REASON) || refusalOf(answer);
  throw reason ? rejected(reason) : new RequestError(translate("apiErrors.geminiNoImage"));
}

/** Where the shape of a picture has its former name, as with gateways that follow the service late. */
const formerNames = new Set<string>();

/** A refusal names the word that isn't known there, and costs nothing. */
function refusesFormat(error: unknown): boolean {
  // The status alone isn't enough, because a 400 can have other causes that a second request with
  // the older field wouldn't cure.
  const { status, data } = record(record(error).response);
  return status === 400 && /unknown name "?responseFormat/i.test(extractProviderMessage(data));
}

/** Each picture is a request of its own. Those that were made, and paid for, are kept when others fail. */
export async function requestGeminiImages(
  config: AiConfig,
  { prompt, references, count, signal }: Omit<ImageRequest, "mask">,
): Promise<ImageResult[]> {
  await assertAiSourceAvailable("image");
  const sent = await compressReferenceFiles(config, references, { signal });
  const images = await Promise.all(sent.map((reference) => readReferenceImage(reference, signal)));
  const url = geminiContentUrl(config.baseUrl, config.model, "generateContent");
  const send = (settings: object | undefined) => {
    const generationConfig = { responseModalities: ["TEXT", "IMAGE"], ...settings };
    // The builder is called without messages for its system instruction and generation config. Its
    // empty contents are then replaced by the prompt and the pictures, so this order of the spread
    // matters.
    const data = {
      ...buildGeminiRequest(config, [], { generationConfig }),
      contents: [{ role: "user", parts: [{ text: prompt }, ...images.map(geminiImagePart)] }],
    };
    return sendRequest({ method: "post", url, headers: geminiHeaders(config.apiKey), data, signal });
  };
  const settings = geminiImageConfig(config);
  // The same ratio and size under the older name. Without settings there is nothing to rename, and
  // a refusal is then passed on as it is.
  const former = settings && { imageConfig: settings.responseFormat.image };
  const ask = async () => {
    if (former && formerNames.has(url)) return readImages(await send(former));
    try {
      return readImages(await send(settings));
    } catch (error) {
      if (!former || !refusesFormat(error)) throw error;
      // Requests that run side by side may each meet the refusal before the address is noted, so
      // each one repeats itself.
      formerNames.add(url);
      return readImages(await send(former));
    }
  };
  // Settling instead of failing at the first error lets the remaining requests finish, so their
  // pictures can still be collected.
  const answers = await Promise.allSettled(Array.from({ length: count }, ask));
  const made = answers.flatMap((answer) => (answer.status === "fulfilled" ? answer.value : []));
  const failed = answers.find((answer) => answer.status === "rejected");
  // With at least one picture made, an ordinary failure is dropped and the caller gets fewer
  // pictures than asked for. If the first failure in the list is an abort, it is thrown even then.
  if (failed && (made.length === 0 || isAbort(failed.reason))) throw failed.reason;
  return made.map(imageResult);
}
