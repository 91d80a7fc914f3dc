/**
 * Chinese label for the control that switches the theme.
 */
export const theme = { toggle: "切换主题" };
