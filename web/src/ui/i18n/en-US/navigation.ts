/*
 * Holds the English labels of the main sections.
 */
import type { Texts } from "../texts.ts";
import type { navigation as zh } from "../zh-CN/navigation.ts";

/**
 * Keys and words differ in places: `config` reads "Settings" and `image` reads "Images".
 */
export const navigation: Texts<typeof zh> = {
  canvas: "Canvas",
  image: "Images",
  video: "Video",
  assets: "My assets",
  config: "Settings",
};
