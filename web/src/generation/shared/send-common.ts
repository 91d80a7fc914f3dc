import type { AiConfig, ModelCapability } from "../../types/ai-config.ts";
import { buildV1Url, usesPlan } from "../config/model-config.ts";
import { bearer, JSON_TYPE, sendRequest } from "./http.ts";

interface CommonRequest {
  /** Behind the version of the interface. */
  path: `/${string}`;
  data: object;
  responseType?: "blob";
  signal?: AbortSignal;
}

/** Posts to an interface of the common format: that of the user's own channel, or that of his plan. */
export async function sendCommon(
  config: AiConfig,
  capability: Exclude<ModelCapability, "text">,
  { path, data, responseType, signal }: CommonRequest,
): Promise<unknown> {
  if (usesPlan(config, capability)) {
    const { askManaged, downloadManaged } = await import("../managed/client.ts");
    const request = { path: `/v1${path}`, body: data, timeoutClass: capability, signal };
    return responseType === "blob" ? downloadManaged(request) : askManaged(request);
  }
  return sendRequest({
    method: "post",
    url: buildV1Url(config.baseUrl, path),
    // A form brings its own type, with the mark between its parts.
    headers: { ...bearer(config.apiKey), ...(!(data instanceof FormData) && JSON_TYPE) },
    data,
    responseType,
    signal,
  });
}
