/*
 * Holds the English wording that names reference images inside a prompt.
 */
import type { Texts } from "../texts.ts";
import type { imageReferences as zh } from "../zh-CN/image-references.ts";

/**
 * With `labels` "Image 1, Image 2" the prefix lists both, then a blank line sets off the prompt.
 * Values are filled in one pass, so braces or "[s]" in the user's prompt stay as typed.
 */
export const imageReferences: Texts<typeof zh> = {
  label: "Image {{index}}",
  separator: ", ",
  promptPrefix:
    "Reference image labels: {{labels}}. Use these labels to interpret image references in the prompt.\n\n{{prompt}}",
};
