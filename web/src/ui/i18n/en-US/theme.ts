/*
 * Holds the English label of the theme button.
 */
import type { Texts } from "../texts.ts";
import type { theme as zh } from "../zh-CN/theme.ts";

export const theme: Texts<typeof zh> = { toggle: "Toggle theme" };
