/**
 * Holds the zh-CN texts that NotFoundPage reads as title, description and link label.
 */
export const notFound = {
  title: "Page not found",
  description: "There is no page at this address. It may have moved or been merged into another section.",
  home: "Back to home",
};
