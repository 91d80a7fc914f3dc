/*
 * Holds the table that ties names of models to a modality, a way of running and an adapter, with
 * the types and small builders it is made of. A lookup first narrows the table to one provider,
 * then tries the lists of that provider and after them its patterns. Several lists are drawn from
 * the model catalogues, so a model added there is routed without a change here. The two text
 * results are also used outside the table, as fallbacks.
 */
import { AUTODL_WORKFLOWS } from "../../lib/models/autodl/workflows.ts";
import { imageProfileDescriptors } from "../../lib/models/fal/image-profiles.ts";
import { videoProfileDescriptors } from "../../lib/models/fal/video-profiles.ts";
import type { RouteProvider } from "../../lib/providers.ts";
import {
  HIAPI_IMAGE_FAMILY,
  HIAPI_IMAGE_MODELS,
  HIAPI_MUSIC_MODELS,
  HIAPI_SPEECH_MODELS,
  HIAPI_VIDEO_FAMILY,
  HIAPI_VIDEO_MODELS,
} from "./hiapi-models.ts";

/**
 * Finer than what a user can say of a model: his audio is split here into speech and music.
 */
export type RouteModality = "image" | "video" | "speech" | "music" | "text" | "unknown";
/**
 * In this table text is streamed, direct results come from the direct builder and remote_task
 * results from the task builder.
 */
export type RouteExecution = "direct" | "remote_task" | "stream" | "unsupported";

export interface RouteResult {
  modality: RouteModality;
  execution: RouteExecution;
  /**
   * Null goes with the unsupported execution.
   */
  adapterId: string | null;
}

/**
 * A rule may have a list, a pattern or both. With both, a listed name is an exact match and one
 * that only fits the pattern is a family match. A rule with neither would never be found.
 */
export interface RouteRule {
  provider: RouteProvider;
  /**
   * Has to be in lower case, except for fal and autodl, because the name is lowered before it is
   * looked up.
   */
  models?: readonly string[];
  /**
   * Tested against the name as the user wrote it, hence the i flag on the patterns here. Their
   * anchors keep a longer name that merely contains a known one from fitting.
   */
  pattern?: RegExp;
  result: RouteResult;
}

/**
 * One object shared by many rules. Copy it, as the resolver does with its spread, and don't change
 * it in place.
 */
export const COMPATIBLE_TEXT: RouteResult = {
  modality: "text",
  execution: "stream",
  adapterId: "openai-compatible.text",
};
export const GEMINI_TEXT: RouteResult = { modality: "text", execution: "stream", adapterId: "gemini.text" };

/**
 * Video is left out of the type, so a video model can't be declared direct by mistake.
 */
export const direct = (modality: "image" | "speech" | "music", adapterId: string): RouteResult => ({
  modality,
  execution: "direct",
  adapterId,
});
export const task = (modality: "image" | "video" | "speech" | "music", adapterId: string): RouteResult => ({
  modality,
  execution: "remote_task",
  adapterId,
});

/**
 * Both providers get the same rules under their own name. MiniMax-Hailuo-2.3-Fast fits the first
 * pattern, where the prefix may also be missing. MiniMax-H3 fits the second, which wants a digit
 * right after the h and so leaves Hailuo alone.
 */
const minimax = (provider: "minimax-cn" | "minimax-global"): RouteRule[] => [
  { provider, models: ["image-01", "image-01-live"], result: direct("image", "minimax.image") },
  { provider, pattern: /^(?:minimax-)?hailuo-[\w.-]+$/i, result: task("video", "minimax.video") },
  { provider, pattern: /^minimax-h\d+[\w.-]*$/i, result: task("video", "minimax.video") },
  { provider, pattern: /^speech-[\w.-]+$/i, result: direct("speech", "minimax.speech") },
  { provider, models: ["music-2.6"], result: direct("music", "minimax.music") },
  { provider, models: ["minimax-m2.7", "minimax-m2.7-highspeed"], result: COMPATIBLE_TEXT },
];

/**
 * The endpoint id is what the user's model name is compared with, letter for letter.
 */
const endpointId = (profile: { endpointId: string }) => profile.endpointId;

/** Their order decides between two that fit. */
export const MODEL_ROUTE_RULES: readonly RouteRule[] = [
  { provider: "fal", models: imageProfileDescriptors.map(endpointId), result: task("image", "fal.image") },
  { provider: "fal", models: videoProfileDescriptors.map(endpointId), result: task("video", "fal.video") },
  { provider: "autodl", models: AUTODL_WORKFLOWS.map(({ id }) => id), result: task("video", "autodl.video") },
  ...minimax("minimax-cn"),
  ...minimax("minimax-global"),
  { provider: "zhipu", models: ["glm-image"], result: task("image", "zhipu.image") },
  { provider: "zhipu", models: ["cogvideox-3"], result: task("video", "zhipu.video") },
  { provider: "zhipu", pattern: /^cogvideox(?:-[\w.-]+)?$/i, result: task("video", "zhipu.video") },
  { provider: "moonshot", models: ["kimi-k2.5"], result: COMPATIBLE_TEXT },
  {
    provider: "deepseek",
    models: ["deepseek-v4-flash", "deepseek-v4-pro", "deepseek-v4-flash-vision-exp"],
    result: COMPATIBLE_TEXT,
  },
  { provider: "openai", pattern: /^gpt-image-[\w.-]+$/i, result: direct("image", "openai.image") },
  { provider: "openai", pattern: /^dall-e-[\w.-]+$/i, result: direct("image", "openai.image") },
  { provider: "openai", pattern: /^gpt-[\w.-]+-tts$/i, result: direct("speech", "openai.speech") },
  { provider: "openai", pattern: /^sora-[\w.-]+$/i, result: task("video", "openai.video") },
  {
    provider: "gemini",
    pattern: /^(?:gemini-[\w.-]+-image|imagen-[\w.-]+)$/i,
    result: direct("image", "gemini.image"),
  },
  { provider: "gemini", pattern: /^gemini-[\w.-]+-tts$/i, result: direct("speech", "gemini.speech") },
  { provider: "gemini", pattern: /^veo-[\w.-]+$/i, result: task("video", "gemini.video") },
  {
    provider: "hiapi",
    models: HIAPI_IMAGE_MODELS,
    pattern: HIAPI_IMAGE_FAMILY,
    result: task("image", "hiapi.image"),
  },
  {
    provider: "hiapi",
    models: HIAPI_VIDEO_MODELS,
    pattern: HIAPI_VIDEO_FAMILY,
    result: task("video", "hiapi.video"),
  },
  { provider: "hiapi", models: HIAPI_SPEECH_MODELS, result: task("speech", "hiapi.speech") },
  {
    provider: "hiapi",
    models: HIAPI_MUSIC_MODELS,
    pattern: /^minimax-music-[\w.-]+$/i,
    result: task("music", "hiapi.music"),
  },
];
