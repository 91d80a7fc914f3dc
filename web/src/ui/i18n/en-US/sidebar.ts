/*
 * Holds the English wording of the sidebar: the project tree, the settings entries and the user
 * menu.
 */
import type { Texts } from "../texts.ts";
import type { sidebar as zh } from "../zh-CN/sidebar.ts";

/**
 * `settings` and `user` overlap but are worded for different controls. `settings.language`
 * includes the current language, as in "Language: English", while `user.language` is a bare label.
 * Likewise `settings.lightTheme` names an action and `user.themeLight` a choice.
 */
export const sidebar: Texts<typeof zh> = {
  navLabel: "Main navigation",
  collapse: "Collapse sidebar",
  start: "Start Creating",
  skills: "Skills",
  projects: "All projects",
  treeHeading: "Projects",
  uncategorized: "Uncategorized",
  addCanvas: "New canvas",
  moveToProject: "Move to project",
  rowActions: "More actions",
  settings: {
    label: "Settings",
    config: "Models & API",
    updates: "Version & updates",
    lightTheme: "Switch to light theme",
    darkTheme: "Switch to dark theme",
    language: "Language: {{language}}",
    docs: "Help & docs",
  },
  user: {
    signIn: "Sign in",
    account: "Account",
    updates: "Version & updates",
    guideTitle: "Sign in to Lumavane",
    guideDescription: "Use Lumavane plan models and credits after signing in",
    signInHint: "You'll sign in in your system browser and return automatically.",
    theme: "Theme",
    themeLight: "Light",
    themeDark: "Dark",
    language: "Language",
    settings: "Settings",
  },
};
