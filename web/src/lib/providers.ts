import { type ApiFormat, PROVIDER_IDS, type ProviderId } from "../types/ai-config.ts";
import { publishedHosts } from "./services.ts";

/** "openai" and "gemini" are never stored with a channel: its address and format tell them. */
export type RouteProvider = ProviderId | "openai" | "gemini";

export const isProviderId = (value: unknown): value is ProviderId =>
  (PROVIDER_IDS as readonly unknown[]).includes(value);

const HOSTED = [
  "minimax-cn",
  "minimax-global",
  "deepseek",
  "moonshot",
  "zhipu",
  "openai",
  "fal",
  "openrouter",
  "gemini",
  "hiapi",
  "autodl",
] as const;
export const PROVIDER_HOSTS: ReadonlyMap<string, RouteProvider> = new Map(
  HOSTED.flatMap((provider) => publishedHosts(provider).map((host) => [host, provider] as const)),
);

export function resolveProviderId(
  provider: RouteProvider | undefined,
  baseUrl: string,
  apiFormat: ApiFormat,
): RouteProvider {
  if (provider && provider !== "custom") return provider;
  const host = URL.parse(baseUrl.trim())?.hostname.toLowerCase();
  return PROVIDER_HOSTS.get(host ?? "") ?? (apiFormat === "gemini" ? "gemini" : "custom");
}

/** Those that know conversations only in the older of the two common forms. */
export const CHAT_PROVIDERS: readonly RouteProvider[] = [
  "minimax-cn",
  "minimax-global",
  "deepseek",
  "moonshot",
  "zhipu",
  "hiapi",
  "openrouter",
];
