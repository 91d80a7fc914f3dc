/**
 * Holds the zh-CN home texts; the type of this object also sets the keys of the en-US table.
 */
export const home = {
  promptError: "Prompt error",
  description: "Description",
  start: "Start",
  openCanvas: "Open canvas",
  showcaseTitle: "Showcase title",
  showcaseDescription: "Showcase description",
  viewPrompts: "View prompts",
};
