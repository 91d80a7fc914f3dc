/*
 * Holds the English wording of the image studio: its prompt and reference inputs, the notices
 * while generating, and the results.
 */
import type { Texts } from "../texts.ts";
import type { imageWorkbench as zh } from "../zh-CN/image-workbench.ts";

/**
 * In `generated` the bracketed ending depends on the number before it: 1 gives "Generated 1
 * image", 3 gives "Generated 3 images". `index` is displayed as passed, with nothing added, so
 * counting from one is up to the caller.
 */
export const imageWorkbench: Texts<typeof zh> = {
  title: "Image Studio",
  promptPlaceholder: "Describe the image you want to generate",
  references: "Reference images",
  removeReference: "Remove reference image",
  dropReferences: "Drop or paste reference images",
  noReferences: "No reference images",
  clipboardEmpty: "No image in the clipboard",
  clipboardAdded: "Added image from clipboard",
  promptRequired: "Enter a prompt",
  configIncomplete: "The image model is not fully configured",
  invalidParams: "The generation parameters are invalid",
  busy: "Generation in progress. Please wait",
  generated: "Generated {{count}} image[s]",
  addedReference: "Added as a reference image",
  resultTitle: "Result {{index}}",
  source: "Image Studio",
  unsupportedAsset: "Only image assets are supported",
  missingResult: "This result is missing",
  empty: "Generated images appear here",
  resultAlt: "Generated image {{index}}",
  addReference: "Add as reference",
};
