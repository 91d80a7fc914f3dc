import { randomId } from "../../lib/ids.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { extractProviderMessage, isGoodCode, missingIn, RequestError } from "../shared/errors.ts";
import { record, textOf as text } from "../shared/json.ts";

export interface ImageResult {
  id: string;
  /** A data URL, or the address that the service gave. */
  dataUrl: string;
}
export const imageResult = (dataUrl: string): ImageResult => ({ id: randomId(), dataUrl });

/** One picture of an answer. Some services send a whole data URL, or name a place on the same host. */
function readPicture(value: unknown, baseUrl: string): string[] {
  const { b64_json, url } = record(value);
  const encoded = text(b64_json);
  if (encoded) return [encoded.startsWith("data:") ? encoded : `data:image/png;base64,${encoded}`];
  const address = text(url) || text(value);
  const full = address.startsWith("/") ? (URL.parse(address, baseUrl)?.href ?? "") : address;
  return /^(?:https?|data):/i.test(full) ? [full] : [];
}

/** Reads the pictures out of an answer of the common format. What is there is paid for, whatever else is said. */
export function readImageResponse(answer: unknown, baseUrl = ""): ImageResult[] {
  const body = record(answer);
  const images = [body.data, body.images, body.results]
    .flatMap((found) => (Array.isArray(found) ? found : [found]))
    .flatMap((value) => readPicture(value, baseUrl));
  if (images.length > 0) return images.map(imageResult);
  if (typeof body.code === "number" && !isGoodCode(body.code)) {
    throw new RequestError(extractProviderMessage(body) || translate("apiErrors.requestFailed"));
  }
  const fields = Object.keys(body).filter((key) => !["code", "msg", "error"].includes(key));
  if (fields.length === 0) throw missingIn(body, translate("apiErrors.noImageReturned"));
  throw missingIn(body, translate("apiErrors.unknownImageResponse", { fields: fields.join(", ") }));
}
