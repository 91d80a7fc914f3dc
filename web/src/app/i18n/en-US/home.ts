/*
 * Holds the en-US wording for the home page and its showcase, with the same flat keys as the zh-CN
 * table that types it.
 */
import type { Texts } from "../texts.ts";
import type { home as zh } from "../zh-CN/home.ts";

export const home: Texts<typeof zh> = {
  promptError: "Prompt error",
  description: "Description",
  start: "Start",
  openCanvas: "Open canvas",
  showcaseTitle: "Showcase title",
  showcaseDescription: "Showcase description",
  viewPrompts: "View prompts",
};
