import { SPEECH_SETTINGS } from "../../lib/generation-settings.ts";
import type { GenerationMode, NodeField, NodeMetadata } from "../../types/canvas.ts";

/** The settings of each kind of generation that a node can have of its own. */
export const SETTINGS_KEYS = {
  image: ["quality", "size", "background", "count"],
  video: ["vquality", "size", "seconds"],
  audio: Object.keys(SPEECH_SETTINGS) as (keyof typeof SPEECH_SETTINGS)[],
  text: ["reasoningEffort", "textCount"],
} as const satisfies Record<GenerationMode, readonly NodeField[]>;

export const nodeOverridesAny = (metadata: NodeMetadata, mode: GenerationMode): boolean =>
  SETTINGS_KEYS[mode].some((key) => metadata[key] !== undefined);

/** Takes a node's own settings away, so that the general ones hold again. */
export const clearOverridesPatch = (mode: GenerationMode): NodeMetadata =>
  Object.fromEntries(SETTINGS_KEYS[mode].map((key) => [key, undefined]));
