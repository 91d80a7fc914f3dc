/**
 * Chinese texts for the canvases that belong to no project.
 */
export const uncategorized = {
  title: "未分类",
  subtitle: "还没有归入任何项目的画布",
  emptyTitle: "没有未分类的画布",
  emptyDescription: "不属于任何项目的画布会显示在这里。",
};
