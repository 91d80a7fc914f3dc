/*
 * Holds the en-US wording for the composer: its input, its error messages, the creation ideas and
 * the project picker. The zh-CN table gives the shape through a type import, so that a key is
 * added or removed in both languages at once. Scenes and prompts are parallel groups that are
 * joined by their keys.
 */
import type { Texts } from "../texts.ts";
import type { composer as zh } from "../zh-CN/composer.ts";

/**
 * The six scene keys (model, product, poster, social, video, story) come back under prompts, where
 * each has entries 0, 1 and 2. A new scene therefore needs a label and its prompts. The numeric
 * keys make objects and not arrays, so they have no length or map. In project.current, {{name}} is
 * a placeholder and must keep its spelling.
 */
export const composer: Texts<typeof zh> = {
  title: "Title",
  subtitle: "Subtitle",
  placeholder: "What would you like to create? Describe the subject, style, and purpose…",
  startCanvas: "Start with Canvas",
  configBlocked: "No model is configured yet, so generation can't start.",
  openSettings: "Open settings",
  errors: {
    projectMissing: "The selected project no longer exists. Choose another project.",
    notReady: "Project data is not ready. Complete recovery before trying again.",
    fileRead: "Could not read the attachments. Add the files again.",
    attachmentRegistration: "Attachment registration",
    submit: "Could not start creating. Your input has been kept.",
    create: "Could not open a blank canvas. Your input has been kept.",
  },
  inspiration: {
    label: "Creation ideas",
    scenes: {
      model: "3D product visuals",
      product: "Product images",
      poster: "Posters",
      social: "Social visuals",
      video: "Short videos",
      story: "Storyboards",
    },
    prompts: {
      model: {
        0: "Using the imported 3D model, create a pale stone scene with soft daylight.",
        1: "1",
        2: "2",
      },
      product: {
        0: "0",
        1: "1",
        2: "2",
      },
      poster: {
        0: "0",
        1: "1",
        2: "2",
      },
      social: {
        0: "0",
        1: "1",
        2: "2",
      },
      video: {
        0: "0",
        1: "1",
        2: "2",
      },
      story: {
        0: "0",
        1: "1",
        2: "2",
      },
    },
  },
  project: {
    label: "Project",
    select: "Select work project",
    current: "Current project: {{name}}",
    search: "Search projects…",
    create: "New project",
    none: "No project",
    empty: "No matching projects",
    close: "Close",
  },
};
