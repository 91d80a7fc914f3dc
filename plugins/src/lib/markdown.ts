import createPurify from "dompurify";
import { marked } from "marked";

const purify = createPurify(window);
// A click must not take the whole program away.
purify.addHook("afterSanitizeAttributes", (element) => {
  if (!element.hasAttribute("href")) return;
  element.setAttribute("target", "_blank");
  element.setAttribute("rel", "noopener noreferrer");
});

/** HTML that runs nothing, and styles nothing outside of itself, whatever the text holds. */
export const toHtml = (text: string): string =>
  purify.sanitize(marked.parse(text, { async: false }), { FORBID_TAGS: ["style", "form"] });
