/**
 * Chinese labels for the main areas, from the canvas to the settings.
 */
export const navigation = { canvas: "画布", image: "生图", video: "视频", assets: "我的素材", config: "设置" };
