/*
 * Holds the en-US wording for the image workbench: the prompt, its reference images, the checks
 * before a run and the result. The zh-CN table sets the keys through its type, so a key that is
 * new here has to be added there too.
 */
import type { Texts } from "../texts.ts";
import type { imageWorkbench as zh } from "../zh-CN/image-workbench.ts";

export const imageWorkbench: Texts<typeof zh> = {
  title: "Title",
  promptPlaceholder: "Prompt placeholder",
  references: "References",
  removeReference: "Remove reference",
  dropReferences: "Drop references",
  noReferences: "No references",
  clipboardEmpty: "Clipboard empty",
  clipboardAdded: "Clipboard added",
  promptRequired: "Prompt required",
  configIncomplete: "Config incomplete",
  invalidParams: "Invalid params",
  busy: "Busy",
  generated: "Generated",
  addedReference: "Added reference",
  resultTitle: "Result title",
  source: "Source",
  unsupportedAsset: "Unsupported asset",
  missingResult: "Missing result",
  empty: "Empty",
  resultAlt: "Result alt",
  addReference: "Add reference",
};
