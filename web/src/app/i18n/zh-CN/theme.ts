/**
 * Holds the zh-CN label for the theme toggle, as a group of its own.
 */
export const theme = {
  toggle: "Toggle theme",
};
