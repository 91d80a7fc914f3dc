import purify from "dompurify";
import { marked } from "marked";

/** HTML that runs nothing, whatever the text holds. */
export const toHtml = (text: string): string => purify.sanitize(marked.parse(text, { async: false }));
