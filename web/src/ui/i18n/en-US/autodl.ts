/*
 * Holds the English labels for the AutoDL connection and its built-in ComfyUI workflows.
 */
import type { Texts } from "../texts.ts";
import type { autodl as zh } from "../zh-CN/autodl.ts";

/**
 * Some workflow names differ only in their suffix, such as `frames` and `b99Frames` with "(B99)",
 * or in a length such as "15s". Those parts are what lets a user tell them apart. With `count` 11
 * the tab reads "Built-in workflows (11)".
 */
export const autodl: Texts<typeof zh> = {
  protocol: "ComfyUI asynchronous workflow protocol",
  tokenHint: "Enter the ComfyUI group token from your AutoDL console",
  catalogHint: "Choose the built-in video workflows to use.",
  builtinTab: "Built-in workflows ({{count}})",
  workflows: {
    b99Frames: "H3 first/last frame video (B99)",
    b99Text: "H3 text to video (B99)",
    b99Images12: "H3 multi-image video · 12s",
    motionRetargeting: "Motion retargeting",
    imagesAudio15: "H3 images and audio to video · 15s",
    images15: "H3 multi-image video · 15s",
    imagesAudio: "H3 images and audio to video",
    lipSync: "H3 audio lip sync",
    images: "H3 image reference video",
    text: "H3 text to video",
    frames: "H3 first/last frame video",
  },
};
