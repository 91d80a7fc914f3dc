/*
 * Holds the English wording for the view of canvases that belong to no project.
 */
import type { Texts } from "../texts.ts";
import type { uncategorized as zh } from "../zh-CN/uncategorized.ts";

export const uncategorized: Texts<typeof zh> = {
  title: "Uncategorized",
  subtitle: "Canvases that don't belong to a project yet",
  emptyTitle: "No uncategorized canvases",
  emptyDescription: "Canvases without a project appear here.",
};
