/**
 * Chinese texts of the home page; the description marks two phrases with tags named canvas and
 * content.
 */
export const home = {
  promptError: "读取提示词失败",
  description: "在<canvas>无限画布</canvas>上，把想法变成<content>图片、视频、声音与文字</content>。",
  start: "开始创作",
  openCanvas: "打开画布",
  showcaseTitle: "作品灵感",
  showcaseDescription: "看看别人怎么写提示词，直接拿来用",
  viewPrompts: "查看提示词",
};
