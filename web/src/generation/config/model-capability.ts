import type { RouteProvider } from "../../lib/providers.ts";
import type { ApiFormat, ModelCapability } from "../../types/ai-config.ts";
import { resolveModelRoute } from "./model-routes.ts";

/** What is known of a model's channel when its abilities are guessed. */
export interface ModelContext {
  provider?: RouteProvider;
  baseUrl?: string;
  apiFormat?: ApiFormat;
}

/** Taken for a writer, such a model would become the one that writes everything. */
const SPEAKS = /(?:tts|speech)(?![a-z])/i;

export function inferModelCapability(name: string, channel: ModelContext = {}): ModelCapability {
  const { modality } = resolveModelRoute({
    provider: channel.provider,
    baseUrl: channel.baseUrl ?? "",
    apiFormat: channel.apiFormat ?? "openai",
    model: name,
  });
  if (modality === "speech" || modality === "music") return "audio";
  if (modality === "image" || modality === "video") return modality;
  return SPEAKS.test(name) ? "audio" : "text";
}

const SEES_IMAGES = [
  /^gpt-(?:4o|4\.1|5(?:[.-]|$))/,
  /^claude-(?:3|sonnet|opus|haiku)/,
  /(?:^|[-_/])(?:vision|vl|4v)(?:$|[-_/])/,
  /^kimi-k2\.5(?:[-_]|$)/,
  /^minimax-m3(?:[-_.]|$)/,
];

/** True, or nothing when the name doesn't tell. */
export function guessSupportsImageInput(name: string, channel: ModelContext = {}): true | undefined {
  const lower = name.trim().toLowerCase();
  return channel.apiFormat === "gemini" || SEES_IMAGES.some((pattern) => pattern.test(lower)) || undefined;
}
