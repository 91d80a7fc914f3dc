/**
 * Holds the zh-CN texts that ErrorPage reads as title, description and reload button.
 */
export const pageError = {
  title: "这个页面出了问题",
  description: "已保存的内容不受影响。重新加载后可以继续。",
  reload: "重新加载",
};
