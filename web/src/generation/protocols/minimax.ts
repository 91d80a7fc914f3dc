/*
 * Sends requests to MiniMax and turns its answers into data or errors. postMinimax builds the
 * address, posts, and lets an answer through only after assertMinimaxAnswer has looked inside it.
 * hexToBlob stands apart and turns sound written as text into a file.
 */
import type { AiConfig } from "../../types/ai-config.ts";
import { RequestError, toldFailure } from "../shared/errors.ts";
import { bearer, JSON_TYPE, sendRequest } from "../shared/http.ts";
import { record, textOf } from "../shared/json.ts";
import { minimaxUrl } from "./service-urls.ts";

export const MINIMAX_PATHS = {
  image: "/v1/image_generation",
  speech: "/v1/t2a_v2",
  music: "/v1/music_generation",
  file: "/v1/files/retrieve",
  video: {
    v1: { submit: "/v1/video_generation", query: "/v1/query/video_generation" },
    v2: { submit: "/v2/video_generation", query: "/v2/query/video_generation" },
  },
} as const;

/** The service answers 200 and tells inside whether it worked; nothing when it did. */
export function minimaxFailure(answer: unknown): string | undefined {
  const { status_code: code, status_msg: message } = record(record(answer).base_resp);
  // A code of 0 or none falls through to toldFailure, so a failure told in another form still
  // counts. A code without a message yields a text that names the code.
  return code ? textOf(message) || `MiniMax request failed (${code})` : toldFailure(answer) || undefined;
}

export function assertMinimaxAnswer(answer: unknown): Record<string, unknown> {
  const failure = minimaxFailure(answer);
  if (failure) throw new RequestError(failure);
  return record(answer);
}

export const minimaxHeaders = (apiKey: string): Record<string, string> => ({ ...bearer(apiKey), ...JSON_TYPE });

/** Posts a request and answers with the `data` of what comes back. */
export async function postMinimax(
  { baseUrl, apiKey }: AiConfig,
  path: string,
  data: unknown,
  signal?: AbortSignal,
): Promise<Record<string, unknown>> {
  const url = minimaxUrl(baseUrl, path);
  const answer = await sendRequest({ method: "post", url, headers: minimaxHeaders(apiKey), data, signal });
  return record(assertMinimaxAnswer(answer).data);
}

/** Sound comes as text, two digits a byte. */
export function hexToBlob(hex: string, mimeType: string, message: string): Blob {
  // Checked up front because parseInt can give NaN for a bad pair, which the byte array would
  // store as 0.
  if (!hex || hex.length % 2 !== 0 || /[^\da-f]/i.test(hex)) throw new RequestError(message);
  const bytes = new Uint8Array(hex.length / 2);
  for (let index = 0; index < bytes.length; index += 1) {
    // "ff10" gives two bytes, 255 and 16.
    bytes[index] = Number.parseInt(hex.slice(index * 2, index * 2 + 2), 16);
  }
  return new Blob([bytes], { type: mimeType });
}
