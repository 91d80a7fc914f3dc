export const pageError = {
  title: "这个页面出了问题",
  description: "已保存的内容不受影响。重新加载后可以继续。",
  reload: "重新加载",
  elsewhereTitle: "Lumavane 已在另一个标签页中打开",
  elsewhereDescription: "请在那里继续。关闭那个标签页后，这里会自动打开。",
};
