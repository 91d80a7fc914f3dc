/*
 * Holds the page's title and description in English.
 */
import type { Texts } from "../texts.ts";
import type { meta as zh } from "../zh-CN/meta.ts";

export const meta: Texts<typeof zh> = {
  title: "lumavane",
  description: "A lumavane creation tool",
};
