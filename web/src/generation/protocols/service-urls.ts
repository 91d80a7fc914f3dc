import { buildV1Url } from "../config/model-config.ts";
import type { RouteProvider } from "../config/route-rules.ts";

const trimBase = (baseUrl: string) => baseUrl.trim().replace(/\/+$/, "");

/**
 * The address of a path on a service that speaks the common format. Each service has its own idea of where its
 * version stands, and users paste all of them.
 */
export function compatibleUrl(provider: RouteProvider, baseUrl: string, path: string): string {
  const base = trimBase(baseUrl);
  if (provider === "deepseek") return `${base.replace(/\/v1$/i, "")}${path}`;
  if (provider === "zhipu" || provider === "moonshot" || provider === "openrouter") return `${base}${path}`;
  return buildV1Url(base, path);
}

/** Its own paths carry the version, so one in the base is dropped. */
export const minimaxUrl = (baseUrl: string, path: string): string =>
  `${trimBase(baseUrl).replace(/\/v1$/i, "")}${path}`;

const modelPath = (model: string, method: string) =>
  `/models/${encodeURIComponent(model.replace(/^models\//, ""))}:${method}`;

/** Text, pictures and the list of models keep a version that the user has given. */
export function geminiRoot(baseUrl: string): string {
  const base = trimBase(baseUrl);
  return /\/v1(?:beta)?$/i.test(base) ? base : `${base}/v1beta`;
}
export const geminiContentUrl = (baseUrl: string, model: string, method: string): string =>
  `${geminiRoot(baseUrl)}${modelPath(model, method)}`;

/** Speech and films exist in the newer version alone. */
export const geminiApiBase = (baseUrl: string): string => trimBase(baseUrl).replace(/\/v1(?:beta)?$/i, "");
export const geminiModelUrl = (baseUrl: string, model: string, method: string): string =>
  `${geminiApiBase(baseUrl)}/v1beta${modelPath(model, method)}`;

export const geminiHeaders = (apiKey: string): Record<string, string> => ({
  "Content-Type": "application/json",
  "x-goog-api-key": apiKey,
});
