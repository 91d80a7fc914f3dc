/*
 * Holds the en-US wording for the uncategorized canvases, keyed like the zh-CN table that types
 * it.
 */
import type { Texts } from "../texts.ts";
import type { uncategorized as zh } from "../zh-CN/uncategorized.ts";

export const uncategorized: Texts<typeof zh> = {
  title: "Uncategorized",
  subtitle: "Subtitle",
  emptyTitle: "Empty title",
  emptyDescription: "Empty description",
};
