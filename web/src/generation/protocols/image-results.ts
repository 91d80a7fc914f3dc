import { randomId } from "../../lib/ids.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { extractProviderMessage, missingIn, RequestError } from "../shared/errors.ts";
import { list, record } from "../shared/json.ts";

export interface ImageResult {
  id: string;
  /** A data URL, or the address that the service gave. */
  dataUrl: string;
}
export const imageResult = (dataUrl: string): ImageResult => ({ id: randomId(), dataUrl });

const filled = (value: unknown): value is string => typeof value === "string" && value !== "";

/** Reads the pictures out of an answer of the common format. */
export function readImageResponse(answer: unknown): ImageResult[] {
  const body = record(answer);
  if (typeof body.code === "number" && body.code !== 0) {
    throw new RequestError(extractProviderMessage(body) || translate("apiErrors.requestFailed"));
  }
  const images = list(body.data ?? body.images ?? body.results)
    .map(record)
    .flatMap(({ b64_json, url }) => {
      // Some gateways send a whole data URL there.
      if (filled(b64_json)) return [b64_json.startsWith("data:") ? b64_json : `data:image/png;base64,${b64_json}`];
      return filled(url) ? [url] : [];
    });
  if (images.length > 0) return images.map(imageResult);
  const fields = Object.keys(body).filter((key) => !["code", "msg", "error"].includes(key));
  if (fields.length === 0) throw missingIn(body, translate("apiErrors.noImageReturned"));
  throw missingIn(body, translate("apiErrors.unknownImageResponse", { fields: fields.join(", ") }));
}
