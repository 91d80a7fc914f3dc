/*
 * Holds the English wording of the top bar.
 */
import type { Texts } from "../texts.ts";
import type { topNav as zh } from "../zh-CN/top-nav.ts";

/**
 * The paired texts, for the Agent and for the theme, name what a click will do, not the present
 * state.
 */
export const topNav: Texts<typeof zh> = {
  openMenu: "Open menu",
  menu: "Menu",
  navigation: "Navigation",
  openAgent: "Open Agent",
  closeAgent: "Close Agent",
  plugins: "Plugins",
  docs: "Docs",
  switchLanguage: "Switch language",
  shortcuts: "Shortcuts",
  lightTheme: "Switch to light theme",
  darkTheme: "Switch to dark theme",
};
