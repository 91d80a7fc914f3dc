/**
 * Chinese labels of the top bar; the agent and the theme have one text for each direction.
 */
export const topNav = {
  openMenu: "打开菜单",
  menu: "菜单",
  navigation: "导航",
  openAgent: "打开 Agent",
  closeAgent: "收起 Agent",
  plugins: "插件",
  docs: "文档",
  switchLanguage: "切换语言",
  shortcuts: "快捷键",
  lightTheme: "切换到浅色主题",
  darkTheme: "切换到深色主题",
};
