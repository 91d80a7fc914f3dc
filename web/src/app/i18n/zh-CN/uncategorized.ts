/**
 * Holds the zh-CN uncategorized texts, whose type also shapes the en-US table.
 */
export const uncategorized = {
  title: "Uncategorized",
  subtitle: "Subtitle",
  emptyTitle: "Empty title",
  emptyDescription: "Empty description",
};
