/**
 * Title of the program and its description in Chinese.
 */
export const meta = {
  title: "lumavane",
  description: "一个lumavane创作工具",
};
