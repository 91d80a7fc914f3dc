/*
 * Builds the scenes that offer example prompts, and a short mixed selection for when none is
 * chosen. Scenes carry message keys instead of texts, so one list serves every language. The
 * defaults reuse example objects of three scenes, and with them their ids.
 */
import { Box, Clapperboard, Image, type LucideIcon, Package, Share2, Video } from "lucide-react";
import type { MessageKey } from "../i18n/runtime.ts";

type SceneId = "model" | "product" | "poster" | "social" | "video" | "story";
export interface Inspiration {
  id: string;
  /**
   * A plain string, unlike labelKey: the compiler doesn't notice when a prompt has no text.
   */
  promptKey: string;
}
export interface InspirationScene {
  id: SceneId;
  icon: LucideIcon;
  labelKey: MessageKey;
  examples: readonly Inspiration[];
}

/**
 * Gives each scene three examples counted from 0: "model" gets the ids model-0 to model-2 and
 * prompt keys that end in model.0 to model.2.
 */
const scene = (id: SceneId, icon: LucideIcon): InspirationScene => ({
  id,
  icon,
  labelKey: `composer.inspiration.scenes.${id}`,
  examples: [0, 1, 2].map((n) => ({ id: `${id}-${n}`, promptKey: `composer.inspiration.prompts.${id}.${n}` })),
});

const model = scene("model", Box);
const poster = scene("poster", Image);
const video = scene("video", Video);
export const INSPIRATION_SCENES: readonly InspirationScene[] = [
  model,
  scene("product", Package),
  poster,
  scene("social", Share2),
  video,
  scene("story", Clapperboard),
];

/** Shown while no scene is chosen. */
export const DEFAULT_INSPIRATIONS: readonly Inspiration[] = [
  model.examples[0],
  poster.examples[0],
  video.examples[1],
].filter((example) => example !== undefined);
