import type { AutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import type { MessageKey } from "../../ui/i18n/runtime.ts";
import type { InputCounts } from "../generation/input-summary.ts";
import { SETTINGS_KEYS } from "../node-settings/settings-keys.ts";

/** The inputs that are enough for a run without a prompt. */
const SUFFICIENT: Readonly<Record<GenerationMode, readonly (keyof InputCounts)[]>> = {
  image: ["text", "image", "video", "audio"],
  video: ["text", "image", "video", "audio"],
  text: ["text"],
  audio: ["text"],
};
const MISSING_SLOT = {
  image: "canvas.configNode.missingSlotImage",
  video: "canvas.configNode.missingSlotVideo",
  audio: "canvas.configNode.missingSlotAudio",
} as const;

/** The first place that must be filled and isn't. Inputs fill all places of their kind, the optional ones too. */
function missingSlot({ media }: AutodlWorkflow, counts: InputCounts) {
  const places = { image: 0, video: 0, audio: 0 };
  return media.find(({ kind, required }) => {
    const place = places[kind]++;
    return required && counts[kind] <= place;
  });
}

export interface RunInput {
  mode: GenerationMode;
  prompt: string;
  counts: InputCounts;
  /** Makes the films of the node, when its model is one. */
  workflow?: AutodlWorkflow;
}

/** Why a configuration node can't run yet; nothing when it can. */
export function missingForRun({ mode, prompt, counts, workflow }: RunInput): MessageKey | null {
  const slot = workflow && missingSlot(workflow, counts);
  const canRun =
    workflow && !workflow.prompt ? !slot : prompt.trim() !== "" || SUFFICIENT[mode].some((kind) => counts[kind] > 0);
  if (canRun) return null;
  return slot ? MISSING_SLOT[slot.kind] : `canvas.configNode.missingReason.${mode}`;
}

const GENERAL_KEYS: Partial<Record<string, keyof AiConfig>> = { seconds: "videoSeconds" };

/** Whether the node's own settings make a difference; one that repeats the general value doesn't. */
export const differsFromGeneral = (
  mode: GenerationMode,
  metadata: NodeMetadata,
  config: AiConfig,
  general: AiConfig,
): boolean =>
  SETTINGS_KEYS[mode].some((own) => {
    const key = GENERAL_KEYS[own] ?? (own as keyof AiConfig);
    return metadata[own] !== undefined && config[key] !== general[key];
  });
