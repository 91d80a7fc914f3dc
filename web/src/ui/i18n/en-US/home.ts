/*
 * Holds the English wording of the home page.
 */
import type { Texts } from "../texts.ts";
import type { home as zh } from "../zh-CN/home.ts";

/**
 * The `<content>` and `<canvas>` marks are plain characters to `translateKey`, so whoever displays
 * the description has to turn them into elements. The dictionary test compares only `{{…}}`
 * placeholders and would not notice a lost mark.
 */
export const home: Texts<typeof zh> = {
  promptError: "Failed to load prompts",
  description:
    "Turn ideas into <content>images, video, sound, and words</content> on an <canvas>unbounded canvas</canvas>.",
  start: "Start creating",
  openCanvas: "Open canvas",
  showcaseTitle: "Showcase",
  showcaseDescription: "See how others write their prompts and make them your own",
  viewPrompts: "View prompts",
};
