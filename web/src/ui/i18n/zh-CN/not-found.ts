/**
 * Chinese texts for an address without a page, with a way home.
 */
export const notFound = {
  title: "页面不存在",
  description: "这个地址没有对应的页面，它可能已被移动，或已并入其他栏目。",
  home: "返回首页",
};
