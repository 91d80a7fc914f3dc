/**
 * Holds the zh-CN labels for the main sections, one flat key for each.
 */
export const navigation = {
  canvas: "Canvas",
  image: "Image",
  video: "Video",
  assets: "Assets",
  config: "Config",
};
