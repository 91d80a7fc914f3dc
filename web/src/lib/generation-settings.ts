import type { AiConfig } from "../types/ai-config.ts";
import type { NodeField, NodeMetadata } from "../types/canvas.ts";

interface Names {
  inConfig: keyof AiConfig;
  /** What adapters and models' own scripts call it. */
  inRequest: string;
}
type Settings = Partial<Record<NodeField, Names>>;

/** The settings of a film, by the names that nodes, storyboards and the agent's tools have for them. */
export const FILM_SETTINGS = {
  size: { inConfig: "size", inRequest: "ratio" },
  seconds: { inConfig: "videoSeconds", inRequest: "seconds" },
  vquality: { inConfig: "vquality", inRequest: "resolution" },
  generateAudio: { inConfig: "videoGenerateAudio", inRequest: "generateAudio" },
  watermark: { inConfig: "videoWatermark", inRequest: "watermark" },
} as const satisfies Settings;

/** The same for speech. */
export const SPEECH_SETTINGS = {
  audioVoice: { inConfig: "audioVoice", inRequest: "voice" },
  audioSpeed: { inConfig: "audioSpeed", inRequest: "speed" },
  audioFormat: { inConfig: "audioFormat", inRequest: "format" },
  audioInstructions: { inConfig: "audioInstructions", inRequest: "instructions" },
} as const satisfies Settings;

export const settingsOnNode = (config: AiConfig, settings: Settings): NodeMetadata =>
  Object.fromEntries(Object.entries(settings).map(([name, { inConfig }]) => [name, config[inConfig]]));

export const settingsInRequest = (config: AiConfig, settings: Settings): Record<string, unknown> =>
  Object.fromEntries(Object.values(settings).map(({ inConfig, inRequest }) => [inRequest, config[inConfig]]));
