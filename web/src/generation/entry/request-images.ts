/*
 * Makes new pictures from a prompt, with or without references and a mask. `requestGeneration` and
 * `requestEdit` both end in `requestImages`, which prepares prompt and settings for either a
 * script or an adapter, calls `generateMedia` and reads the sources into image results. Reading
 * the references belongs to `requestEdit` and is finished before anything is sent. Failures of
 * both leave as request errors with the same fallback text.
 */
import type { AiConfig, ModelRef } from "../../types/ai-config.ts";
import type { ReferenceImage } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { clampCount, withSystemPrompt } from "../adapters/context.ts";
import type { GenerationParams } from "../adapters/contract.ts";
import { getModelScript, usesPlan } from "../config/model-config.ts";
import { type ImageResult, imageResult } from "../protocols/image-results.ts";
import { normalizeImageBackground, normalizeImageQuality, normalizeImageSize } from "../protocols/image-sizes.ts";
import { readReferenceImage } from "../references/reference-files.ts";
import { RequestError, toRequestError } from "../shared/errors.ts";
import { generateMedia } from "./generate-media.ts";

interface ImageOptions {
  signal?: AbortSignal;
}

/** Tells the model by which names the prompt speaks of its pictures. */
export function prefixReferenceLabels(prompt: string, references: readonly unknown[]): string {
  // Labels count from 1 in the order of the references, so two of them give the labels for 1 and 2
  // before the trimmed prompt. Without references the trimmed prompt stands alone.
  const text = prompt.trim();
  if (references.length === 0) return text;
  const labels = references
    .map((_, index) => translate("imageReferences.label", { index: index + 1 }))
    .join(translate("imageReferences.separator"));
  return translate("imageReferences.promptPrefix", { labels, prompt: text });
}

/** A script is handed values that a service would take; an adapter reads the settings as they are. */
function imageParams(config: AiConfig, scripted: boolean): GenerationParams {
  const count = clampCount(config.count);
  if (!scripted) return { size: config.size, quality: config.quality, count };
  // Quality is normalized first because the size depends on it. An empty background is left out
  // altogether, so a script doesn't find the key.
  const quality = normalizeImageQuality(config.quality);
  const background = normalizeImageBackground(config.background);
  return { size: normalizeImageSize(quality, config.size), quality, count, ...(background && { background }) };
}

async function requestImages(
  config: AiConfig,
  prompt: string,
  images: string[],
  mask: string,
  signal: AbortSignal | undefined,
  imageNames?: readonly string[],
): Promise<ImageResult[]> {
  const model: ModelRef = config.model || config.imageModel;
  // Has to agree with the choice in `generateMedia`: on a plan the script isn't run, so its kind
  // of prompt and settings must not be prepared.
  const scripted = !usesPlan(config, "image") && Boolean(getModelScript(config, model));
  // Only a script gets the system prompt already joined to the prompt; an adapter receives the
  // bare prompt next to the config. The mask key is added only when there is a mask, since
  // `generateMedia` looks for it in `params` to decide whether the references keep their original
  // form.
  const result = await generateMedia({
    config: { ...config, model },
    modality: "image",
    prompt: scripted ? withSystemPrompt(config, prompt) : prompt,
    images,
    imageNames,
    params: { ...imageParams(config, scripted), ...(mask && { mask }) },
    signal,
  });
  if (result.kind !== "image") throw new RequestError(translate("apiErrors.noImageReturned"));
  return result.sources.map(imageResult);
}

/** New pictures from a prompt. */
export async function requestGeneration(
  config: AiConfig,
  prompt: string,
  { signal }: ImageOptions = {},
): Promise<ImageResult[]> {
  try {
    return await requestImages(config, prompt, [], "", signal);
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.requestFailed"), signal);
  }
}

/** New pictures from a prompt and references; a mask tells which part of the first one may change. */
export async function requestEdit(
  config: AiConfig,
  prompt: string,
  references: readonly ReferenceImage[],
  mask?: ReferenceImage,
  { signal }: ImageOptions = {},
): Promise<ImageResult[]> {
  try {
    // `Promise.all` keeps the order of the references, on which the labels in the prompt and the
    // names below rely. One unreadable reference rejects the whole edit before a request goes out.
    const images = await Promise.all(references.map((reference) => readReferenceImage(reference, signal)));
    const maskImage = mask ? await readReferenceImage(mask, signal) : "";
    const names = references.map(({ name }) => name);
    return await requestImages(config, prefixReferenceLabels(prompt, references), images, maskImage, signal, names);
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.requestFailed"), signal);
  }
}
