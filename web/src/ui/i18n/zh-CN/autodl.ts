/**
 * Chinese texts for the AutoDL settings: what to enter and choose, names for the built-in
 * workflows, and a tab title with a {{count}} placeholder for their number.
 */
export const autodl = {
  protocol: "ComfyUI 异步工作流协议",
  tokenHint: "填写 AutoDL 控制台中的 ComfyUI 组 Token",
  catalogHint: "选择要使用的内置视频工作流。",
  builtinTab: "内置工作流（{{count}}）",
  workflows: {
    b99Frames: "H3 首尾帧生视频（B99）",
    b99Text: "H3 文生视频（B99）",
    b99Images12: "H3 多图生视频 · 12 秒",
    motionRetargeting: "动作迁移",
    imagesAudio15: "H3 图片与音频生视频 · 15 秒",
    images15: "H3 多图生视频 · 15 秒",
    imagesAudio: "H3 图片与音频生视频",
    lipSync: "H3 音频对口型",
    images: "H3 参考图生视频",
    text: "H3 文生视频",
    frames: "H3 首尾帧生视频",
  },
};
