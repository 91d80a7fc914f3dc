/*
 * Decides which adapter runs a model and how sure that choice is. The provider is settled first,
 * then the rule table is asked, then the capability the user gave, and last a plain text fallback.
 * The first step that answers wins, and the confidence tells which kind of step it was. A model
 * that no step can place still gets a route, with a null adapter, so callers have to look at the
 * adapter.
 */
import { type RouteProvider, resolveProviderId } from "../../lib/providers.ts";
import type { ApiFormat, Channel, ModelCapability } from "../../types/ai-config.ts";
import {
  COMPATIBLE_TEXT,
  direct,
  GEMINI_TEXT,
  MODEL_ROUTE_RULES,
  type RouteResult,
  type RouteRule,
  task,
} from "./route-rules.ts";

export interface ModelRoute extends RouteResult {
  provider: RouteProvider;
  model: string;
  adapterVersion: 1;
  /**
   * A listed name is exact, a pattern gives family and the text fallback compatible. Unknown
   * covers both a guess from the user's word and an unsupported model; the adapter tells them
   * apart.
   */
  confidence: "exact" | "family" | "compatible" | "unknown";
  /**
   * Heuristic marks only a route guessed from the user's capability.
   */
  source: "builtin" | "heuristic";
}

/**
 * Goes through the resolver instead of comparing the field, so the address and format have their
 * say; a missing format counts as openai.
 */
export const isAutodlChannel = (
  channel: Pick<Channel, "provider" | "baseUrl"> & Partial<Pick<Channel, "apiFormat">>,
): boolean => resolveProviderId(channel.provider, channel.baseUrl, channel.apiFormat ?? "openai") === "autodl";

/** All exact lists of a provider come before its patterns. */
export function matchModelRouteRule(
  provider: RouteProvider,
  model: string,
): { rule: RouteRule; confidence: "exact" | "family" } | undefined {
  const rules = MODEL_ROUTE_RULES.filter((rule) => rule.provider === provider);
  // Ids of fal and autodl are compared as written. For the others the name is lowered, so their
  // lists have to be in lower case: MiniMax-M2.7 finds minimax-m2.7.
  const name = provider === "fal" || provider === "autodl" ? model : model.toLowerCase();
  const exact = rules.find((rule) => rule.models?.includes(name));
  if (exact) return { rule: exact, confidence: "exact" };
  // The pattern gets the name as written and needs its own i flag. It must not carry g, since test
  // would then remember a position between calls.
  const family = rules.find((rule) => rule.pattern?.test(model));
  return family && { rule: family, confidence: "family" };
}

/**
 * Matches whole words between hyphens, underscores, dots or the ends: my-image-model fits, imagery
 * does not.
 */
const MEDIA_NAME = /(?:^|[-_.])(?:image|video|audio|speech|tts|music|hailuo|cogvideox?)(?:$|[-_.])/i;
export const isMediaModelName = (model: string): boolean => MEDIA_NAME.test(model);

const textFor = (apiFormat: ApiFormat) => (apiFormat === "gemini" ? GEMINI_TEXT : COMPATIBLE_TEXT);

type MediaRoutes = Partial<Record<Exclude<ModelCapability, "text">, RouteResult>>;
const MINIMAX_MEDIA: MediaRoutes = {
  image: direct("image", "minimax.image"),
  video: task("video", "minimax.video"),
  audio: direct("speech", "minimax.speech"),
};
/**
 * A provider or capability that is absent here gives no guess, and the route becomes unsupported:
 * zhipu has no audio.
 */
const MEDIA_ROUTES: Partial<Record<RouteProvider, MediaRoutes>> = {
  "minimax-cn": MINIMAX_MEDIA,
  "minimax-global": MINIMAX_MEDIA,
  zhipu: { image: task("image", "zhipu.image"), video: task("video", "zhipu.video") },
  openai: {
    image: direct("image", "openai.image"),
    video: task("video", "openai.video"),
    audio: direct("speech", "openai.speech"),
  },
  gemini: {
    image: direct("image", "gemini.image"),
    video: task("video", "gemini.video"),
    audio: direct("speech", "gemini.speech"),
  },
  hiapi: {
    image: task("image", "hiapi.image"),
    video: task("video", "hiapi.video"),
    audio: task("speech", "hiapi.speech"),
  },
};

/** What a model that no rule knows most likely is, when its owner has said what it makes. */
export function heuristicRoute(
  provider: RouteProvider,
  capability: ModelCapability,
  apiFormat: ApiFormat,
): RouteResult | undefined {
  if (capability !== "text") return MEDIA_ROUTES[provider]?.[capability];
  if (provider === "gemini") return GEMINI_TEXT;
  if (provider === "hiapi" || provider === "openrouter") return COMPATIBLE_TEXT;
  const speaksText = ["minimax-cn", "minimax-global", "deepseek", "moonshot", "custom"].includes(provider);
  return speaksText ? textFor(apiFormat) : undefined;
}

export interface RouteQuery {
  provider?: RouteProvider;
  baseUrl: string;
  apiFormat: ApiFormat;
  model: string;
  /**
   * Only a hint: it is read after the rules have failed and can't overrule them.
   */
  userCapability?: ModelCapability;
}

/** What a model makes, how it runs and which adapter serves it. */
export function resolveModelRoute({ apiFormat, model, userCapability, ...query }: RouteQuery): ModelRoute {
  const provider = resolveProviderId(query.provider, query.baseUrl, apiFormat);
  const route = (
    result: RouteResult,
    confidence: ModelRoute["confidence"],
    source: ModelRoute["source"] = "builtin",
  ): ModelRoute => ({ provider, model, ...result, adapterVersion: 1, confidence, source });
  const unsupported = () => route({ modality: "unknown", execution: "unsupported", adapterId: null }, "unknown");

  // The route keeps custom as its provider even when an OpenAI rule supplies the adapter.
  const borrowsRules = provider === "custom" && apiFormat === "openai";
  const match =
    matchModelRouteRule(provider, model) ?? (borrowsRules ? matchModelRouteRule("openai", model) : undefined);
  if (match) return route(match.rule.result, match.confidence);
  // These two run listed ids only, so this has to come before any guess.
  if (provider === "fal" || provider === "autodl") return unsupported();
  if (userCapability) {
    const guess = heuristicRoute(provider, userCapability, apiFormat);
    return guess ? route(guess, "unknown", "heuristic") : unsupported();
  }
  // Here a name that nobody explained is not taken for text: custom with llama is unsupported,
  // while deepseek-next goes on to the fallback.
  if (provider === "openrouter" || isMediaModelName(model) || borrowsRules) return unsupported();
  return route(textFor(apiFormat), "compatible");
}
