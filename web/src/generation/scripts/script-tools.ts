/*
 * Gives a model script its tools for talking to a service: two HTTP clients, a sleep and a polling
 * loop. Factories bind the configuration or the abort signal beforehand, so a script passes little
 * more than paths, bodies and callbacks. Both clients resolve addresses through resolveScriptUrl
 * and send through sendAny, while the poll waits with abortableSleep between its attempts.
 */
import type { AxiosRequestConfig } from "axios";
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { buildV1Url } from "../config/model-config.ts";
import { bearer, JSON_TYPE, sendAny } from "../shared/http.ts";

const aborted = () => new DOMException("Aborted", "AbortError");

/** Whole addresses stay as they are, paths are joined to the channel's address. */
export function resolveScriptUrl(config: AiConfig, url: string): string {
  if (/^https?:/i.test(url)) return url;
  return buildV1Url(config.baseUrl, url.startsWith("/") ? url : `/${url}`);
}

type ScriptOptions = Pick<AxiosRequestConfig, "params" | "headers" | "responseType">;

/** The client that knows the channel's address and key. */
export function createScriptHttp(config: AiConfig, signal?: AbortSignal) {
  const send = (method: "get" | "post", path: string, data: unknown, options: ScriptOptions = {}) => {
    // A form must go out without a content type from here, since the browser has to write the
    // multipart boundary into that header itself. A missing or null body needs none.
    const typed = method === "post" && data !== undefined && data !== null && !(data instanceof FormData);
    // The order of the header spreads matters: a script's own headers come last and replace the
    // JSON type or the authorization when spelled the same.
    return sendAny({
      method,
      url: resolveScriptUrl(config, path),
      data,
      params: options.params,
      headers: { ...(typed ? JSON_TYPE : {}), ...bearer(config.apiKey), ...options.headers },
      responseType: options.responseType ?? "json",
      signal,
    });
  };
  return {
    url: (path: string) => resolveScriptUrl(config, path),
    get: (path: string, options?: ScriptOptions) => send("get", path, undefined, options),
    post: (path: string, body?: unknown, options?: ScriptOptions) => send("post", path, body, options),
  };
}

/** The plain client: it adds nothing but the channel's address to a path. */
export const createScriptRequest =
  (config: AiConfig, signal?: AbortSignal) =>
  (request: AxiosRequestConfig): Promise<unknown> =>
    sendAny({ ...request, url: resolveScriptUrl(config, request.url ?? ""), signal });

export const abortableSleep = (ms: number, signal?: AbortSignal): Promise<void> =>
  new Promise((resolve, reject) => {
    // A signal that is already aborted fires no further event, so without this check the sleep
    // would run its full time.
    if (signal?.aborted) return reject(aborted());
    const stop = () => {
      clearTimeout(timer);
      reject(aborted());
    };
    const timer = setTimeout(() => {
      // One signal can outlive many sleeps; without this, each finished round of a poll would
      // leave a listener on it.
      signal?.removeEventListener("abort", stop);
      resolve();
    }, ms);
    signal?.addEventListener("abort", stop, { once: true });
  });

interface PollOptions {
  intervalMs?: number;
  timeoutMs?: number;
}

/** Asks again until something other than nothing or false comes out. */
export const createScriptPoll =
  (signal?: AbortSignal) =>
  async (
    fetchOnce: () => unknown,
    extract: (answer: unknown) => unknown,
    { intervalMs = 2_500, timeoutMs = 300_000 }: PollOptions = {},
  ): Promise<unknown> => {
    // This clock only moves forward, so setting the system time neither shortens nor stretches the
    // wait.
    const deadline = performance.now() + timeoutMs;
    while (true) {
      if (signal?.aborted) throw aborted();
      const found = await extract(await fetchOnce());
      // Zero and an empty text count as found and end the loop.
      if (found !== undefined && found !== null && found !== false) return found;
      // Checked after an attempt, so even a timeout of 0 asks once. With the defaults and instant
      // answers, 300,000 / 2,500 gives about 121 attempts, the first at 0 ms.
      if (performance.now() >= deadline) throw new Error(translate("modelPlugin.pollTimeout"));
      await abortableSleep(intervalMs, signal);
    }
  };
