/**
 * Chinese texts for a broken page, a part that can't be loaded, and a second tab.
 */
export const pageError = {
  title: "这个页面出了问题",
  description: "已保存的内容不受影响。重新加载后可以继续。",
  reload: "重新加载",
  notLoaded: "这部分内容无法加载，请检查网络后重试，或重新加载页面",
  elsewhereTitle: "Lumavane 已在另一个标签页中打开",
  elsewhereDescription: "请在那里继续。关闭那个标签页后，这里会自动打开。",
};
