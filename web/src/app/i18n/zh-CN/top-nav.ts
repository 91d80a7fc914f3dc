/**
 * Holds the zh-CN labels for the top navigation; paired actions such as openAgent and closeAgent
 * have a text for each direction.
 */
export const topNav = {
  openMenu: "Open menu",
  menu: "Menu",
  navigation: "Navigation",
  openAgent: "Open agent",
  closeAgent: "收起 Agent",
  plugins: "Plugins",
  docs: "Docs",
  switchLanguage: "Switch language",
  shortcuts: "Shortcuts",
  lightTheme: "Switch to light theme",
  darkTheme: "Switch to dark theme",
};
