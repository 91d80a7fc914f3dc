/*
 * Checks which message `missingForRun` gives for a mode, a prompt and a number of inputs, with and
 * without a workflow.
 */
import { expect, test } from "vitest";
import { type AutodlWorkflow, getAutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import type { GenerationMode } from "../../types/canvas.ts";
import type { InputCounts } from "../generation/input-summary.ts";
import { missingForRun } from "./run-rules.ts";

const LIP_SYNC = getAutodlWorkflow("minimax_h3_image_audio_to_video");
const FRAMES = getAutodlWorkflow("minimax_h3_lightx2v");
/**
 * Takes no prompt, like `LIP_SYNC`, but has the places of `FRAMES`. So one picture isn't enough
 * here, while `FRAMES` itself runs with a prompt alone.
 */
const TWO_PICTURES = { ...LIP_SYNC, media: FRAMES?.media } as AutodlWorkflow;

test.each<[GenerationMode, string, Partial<InputCounts>, string | null, AutodlWorkflow?]>([
  ["image", " ", {}, "missingReason.image"],
  ["image", "", { image: 1 }, null],
  ["text", "", { image: 1 }, "missingReason.text"],
  ["text", "", { text: 1 }, null],
  ["audio", "", { audio: 1 }, "missingReason.audio"],
  ["audio", "say it", {}, null],
  ["video", "", {}, "missingSlotImage", LIP_SYNC],
  ["video", "a prompt", { image: 1 }, "missingSlotAudio", LIP_SYNC],
  ["video", "", { image: 1, audio: 1 }, null, LIP_SYNC],
  ["video", "", { image: 1 }, "missingSlotImage", TWO_PICTURES],
  ["video", "", { image: 2 }, null, TWO_PICTURES],
  ["video", "a prompt", {}, null, FRAMES],
])("%s with prompt %j and %j misses %s", (mode, prompt, counts, missing, workflow) => {
  // A row names only the counts that matter to it; the others are zero.
  const all = { text: 0, image: 0, video: 0, audio: 0, ...counts };
  // `null` passes through `&&` unchanged, so a row that can run expects exactly `null`.
  expect(missingForRun({ mode, prompt, counts: all, workflow })).toBe(missing && `canvas.configNode.${missing}`);
});
