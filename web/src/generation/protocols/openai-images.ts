/*
 * Asks for pictures in the OpenAI format, with JSON when there are no references and with a form
 * when there are. The settings are worked out first, either for a plan or from the user's quality,
 * size and background. References are then compressed, read as files and put into the form. Both
 * kinds of request go out through sendAmended and sendCommon.
 */
import type { AiConfig } from "../../types/ai-config.ts";
import type { ReferenceImage } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { usesPlan } from "../config/model-config.ts";
import { compressReferenceFiles } from "../references/compress-references.ts";
import { referenceFile } from "../references/reference-files.ts";
import { toRequestError } from "../shared/errors.ts";
import { sendAmended } from "../shared/send-amended.ts";
import { sendCommon } from "../shared/send-common.ts";
import { assertAiSourceAvailable } from "../sources/ai-source-store.ts";
import { chooseManagedModel } from "../sources/managed-catalog.ts";
import { type ImageResult, readImageResponse } from "./image-results.ts";
import { normalizeImageBackground, normalizeImageQuality, normalizeImageSize } from "./image-sizes.ts";

export interface ImageRequest {
  prompt: string;
  references: readonly ReferenceImage[];
  count: number;
  mask?: ReferenceImage;
  signal?: AbortSignal;
}

/** The plan has prices for shapes and sizes, which one text names. */
async function planSettings(config: AiConfig): Promise<Record<string, string>> {
  const { resolveManagedSpecSize } = await import("../managed/specs.ts");
  const background = normalizeImageBackground(config.background);
  const size = resolveManagedSpecSize(config, chooseManagedModel(config, "image", config.model)?.spec);
  // Spreading undefined adds nothing, so a background other than transparent is not sent.
  return { size, ...(background && { background }) };
}

/**
 * Answers with a promise only for a plan, so the caller awaits the result in both cases.
 */
function imageSettings(config: AiConfig): Record<string, string> | Promise<Record<string, string>> {
  if (usesPlan(config, "image")) return planSettings(config);
  const quality = normalizeImageQuality(config.quality);
  // The quality sets the area when the size is a ratio: 16:9 with medium gives 2720x1536. A size
  // that breaks the rules throws here, before a reference is read.
  const size = normalizeImageSize(quality, config.size);
  const background = normalizeImageBackground(config.background);
  return { ...(quality && { quality }), ...(size && { size }), ...(background && { background }) };
}

async function editForm(fields: Record<string, string>, { references, mask, signal }: ImageRequest): Promise<FormData> {
  // Promise.all keeps the order of the references whichever is read first, so the pictures go out
  // in the order given.
  const files = await Promise.all(references.map((reference) => referenceFile(reference, signal)));
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  // append, unlike set, keeps earlier entries, so several pictures can share the field name.
  for (const file of files) form.append("image", file);
  if (mask) form.append("mask", await referenceFile(mask, signal));
  return form;
}

async function send(config: AiConfig, request: ImageRequest): Promise<unknown> {
  const { prompt, references, count, mask, signal } = request;
  const { model } = config;
  const settings = await imageSettings(config);
  const response_format = "b64_json";
  // Sends the data that sendAmended hands in, not `whole` itself, so that an amended body is the
  // one that goes out.
  const order = (path: `/${string}`, whole: FormData | Record<string, unknown>) =>
    sendAmended(config, whole, (data) => sendCommon(config, "image", { path, data, signal }));
  if (references.length === 0) {
    return order("/images/generations", { model, prompt, n: count, ...settings, response_format });
  }
  const sent = await compressReferenceFiles(config, references, { signal, preserveOriginal: Boolean(mask) });
  // Form fields are text, so the count becomes a string here, while the JSON body above keeps the
  // number.
  const fields = { model, prompt, n: String(count), response_format, ...settings };
  return order("/images/edits", await editForm(fields, { ...request, references: sent }));
}

/** New pictures, or pictures made from references, through the image interface of the common format. */
export async function requestOpenAIImages(config: AiConfig, request: ImageRequest): Promise<ImageResult[]> {
  try {
    // Skipped for a plan; otherwise this comes first, before settings are made or files are read.
    if (!usesPlan(config, "image")) await assertAiSourceAvailable("image");
    return readImageResponse(await send(config, request), config.baseUrl);
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.requestFailed"), request.signal);
  }
}
