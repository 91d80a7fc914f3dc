/**
 * Holds the zh-CN table for the autodl texts: hints, the tab of built-in workflows and a name for
 * each workflow key. The {{count}} in builtinTab is a placeholder that must survive any rewording.
 * The workflow keys are identifiers, so change the text and leave the key.
 */
export const autodl = {
  protocol: "ComfyUI asynchronous workflow protocol",
  tokenHint: "Token hint",
  catalogHint: "Catalog hint",
  builtinTab: "Built-in workflows ({{count}})",
  workflows: {
    b99Frames: "H3 first/last frame video (B99)",
    b99Text: "H3 text to video (B99)",
    b99Images12: "H3 multi-image video · 12s",
    motionRetargeting: "Motion retargeting",
    imagesAudio15: "H3 images and audio to video · 15s",
    images15: "H3 multi-image video · 15s",
    imagesAudio: "H3 images and audio to video",
    lipSync: "H3 audio lip sync",
    images: "H3 image reference video",
    text: "H3 text to video",
    frames: "H3 first/last frame video",
  },
};
