/*
 * Holds the English phrases for an image that is still being created.
 */
import type { Texts } from "../texts.ts";
import type { generation as zh } from "../zh-CN/generation.ts";

/**
 * A list, whose entries the dictionary test compares by index 0 to 3, so the Chinese list needs
 * the same length.
 */
export const generation: Texts<typeof zh> = {
  pending: ["Creating image", "Almost there", "Just a little longer", "Refining details"],
};
