/*
 * Holds the English wording for an address that leads to no page.
 */
import type { Texts } from "../texts.ts";
import type { notFound as zh } from "../zh-CN/not-found.ts";

export const notFound: Texts<typeof zh> = {
  title: "Page not found",
  description: "There is no page at this address. It may have moved or been merged into another section.",
  home: "Back to home",
};
