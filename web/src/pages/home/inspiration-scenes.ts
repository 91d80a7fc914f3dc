/*
 * Lists the scenes of suggestions for the home page with icons and translation keys, not texts, so
 * that the words are looked up in the language shown when they are drawn.
 */
import { Box, Clapperboard, Image, type LucideIcon, Package, Share2, Video } from "lucide-react";
import type { MessageKey } from "../../ui/i18n/runtime.ts";

type SceneId = "model" | "product" | "poster" | "social" | "video" | "story";
export interface InspirationScene {
  id: SceneId;
  icon: LucideIcon;
  label: MessageKey;
  prompts: readonly MessageKey[];
}

/**
 * Builds the keys from the id: "poster" gives the label composer.inspiration.scenes.poster and the
 * prompts composer.inspiration.prompts.poster.0 to 2. The const assertions keep the types literal,
 * so that they can be checked against MessageKey.
 */
const scene = (id: SceneId, icon: LucideIcon): InspirationScene => ({
  id,
  icon,
  label: `composer.inspiration.scenes.${id}`,
  prompts: ([0, 1, 2] as const).map((index) => `composer.inspiration.prompts.${id}.${index}` as const),
});

export const INSPIRATION_SCENES: readonly InspirationScene[] = [
  scene("model", Box),
  scene("product", Package),
  scene("poster", Image),
  scene("social", Share2),
  scene("video", Video),
  scene("story", Clapperboard),
];

/** Shown while no scene is chosen. */
export const MIXED_PROMPTS: readonly MessageKey[] = [
  "composer.inspiration.prompts.model.0",
  "composer.inspiration.prompts.poster.0",
  "composer.inspiration.prompts.video.1",
];
