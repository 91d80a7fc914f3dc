/*
 * Counts the inputs that flow into a node and sums them up for display. Both functions work on the
 * flattened inputs. The counts cover each kind, whereas the summary groups just the media kinds
 * listed for the given mode.
 */
import { livingUrl } from "../../project/media/object-urls.ts";
import type { GenerationMode } from "../../types/canvas.ts";
import type { ReferenceInput } from "./reference-input.ts";
import { flattenInputs } from "./upstream-inputs.ts";

type MediaKind = "image" | "video" | "audio";
export type InputCounts = Record<MediaKind | "text", number>;

/** The references that each kind of generation is told to have. */
export const UPSTREAM_KINDS_BY_MODE: Readonly<Record<GenerationMode, readonly MediaKind[]>> = {
  image: ["image"],
  text: [],
  video: ["image", "video"],
  audio: ["audio"],
};

export function countUpstreamInputs(inputs: readonly ReferenceInput[]): InputCounts {
  const counts: InputCounts = { text: 0, image: 0, video: 0, audio: 0 };
  for (const input of flattenInputs(inputs)) {
    // A stack counts once per picture: three pictures add 3. An image input with an empty list
    // still adds 1.
    counts[input.type] += input.type === "image" ? Math.max(1, input.images.length) : 1;
  }
  return counts;
}

export interface InputSummary {
  /** The first connected text. */
  textPreview: string;
  groups: { kind: MediaKind; items: { nodeId: string; title: string; previewUrl?: string }[] }[];
}

/**
 * Groups follow the order of the mode's kinds, and a kind without inputs keeps an empty group.
 * Text mode has no groups. Only an image input can get a preview, from its first picture.
 */
export function summarizeUpstreamInputs(inputs: readonly ReferenceInput[], mode: GenerationMode): InputSummary {
  const all = flattenInputs(inputs);
  const text = all.find((input) => input.type === "text");
  return {
    textPreview: text?.text ?? "",
    groups: UPSTREAM_KINDS_BY_MODE[mode].map((kind) => ({
      kind,
      items: all
        .filter((input) => input.type === kind)
        .map((input) => ({
          nodeId: input.nodeId,
          title: input.title,
          previewUrl: (input.type === "image" && livingUrl(input.images[0]?.dataUrl ?? "")) || undefined,
        })),
    })),
  };
}
