/*
 * Turns whatever a model script gave back into pictures or a film that the app can use. Both
 * exported functions accept several shapes of answer, take the first usable field in a fixed order
 * of preference, and throw a RequestError with translated words when nothing usable is left.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import { RequestError } from "../shared/errors.ts";
import { record } from "../shared/json.ts";

const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === "string" && value !== "") ?? "";

function imageOf(item: unknown): string {
  if (typeof item === "string") return item;
  const { dataUrl, url, b64_json } = record(item);
  const encoded = firstText(b64_json);
  // An address wins over inline data. Bare base64 gets a PNG header whatever its bytes are, and an
  // item with neither gives an empty text, which the caller filters out.
  return firstText(dataUrl, url) || (encoded && `data:image/png;base64,${encoded}`);
}

/** The pictures in a script's answer, as addresses or data URLs. */
export function normalizePluginImages(answer: unknown): string[] {
  const images = (Array.isArray(answer) ? answer : [answer]).map(imageOf).filter(Boolean);
  if (images.length === 0) throw new RequestError(translate("modelPlugin.noImages"));
  return images;
}

export type VideoResult = { blob: Blob; mimeType?: string } | { url: string; mimeType?: string };

/** The film in a script's answer. */
export function normalizeScriptVideo(answer: unknown): VideoResult {
  if (answer instanceof Blob) return { blob: answer };
  const { blob, url, video_url, result_url } = record(answer);
  if (blob instanceof Blob) return { blob };
  // A script may return the bare address: a text has no fields to read, so it must be tried
  // itself.
  const address = firstText(answer, url, video_url, result_url);
  if (!address) throw new RequestError(translate("apiErrors.scriptNoVideo"));
  return { url: address, mimeType: "video/mp4" };
}
