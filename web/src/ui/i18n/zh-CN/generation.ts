/**
 * Chinese phrases for the wait while an image is created, kept as a list.
 */
export const generation = {
  pending: ["正在创建图片", "马上就好了", "再等等", "正在整理细节"],
};
