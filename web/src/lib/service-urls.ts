import type { RouteProvider } from "./providers.ts";

const trimBase = (baseUrl: string) => baseUrl.trim().replace(/\/+$/, "");

/**
 * Where the paths of a service begin that speaks the common format. Each service has its own idea of where its version
 * stands, and users paste all of them.
 */
export function compatibleRoot(provider: RouteProvider, baseUrl: string): string {
  const base = trimBase(baseUrl);
  if (provider === "deepseek") return base.replace(/\/v1$/i, "");
  if (provider === "zhipu" || provider === "moonshot" || provider === "openrouter") return base;
  // Some are at their second or third version: none has another one below.
  return /\/v\d+$/i.test(base) ? base : `${base}/v1`;
}

/** Text, pictures and the list of models keep a version that the user has given. */
export function geminiRoot(baseUrl: string): string {
  const base = trimBase(baseUrl);
  return /\/v1(?:beta)?$/i.test(base) ? base : `${base}/v1beta`;
}
