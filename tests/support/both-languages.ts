import { loadLanguage } from "../../web/src/ui/i18n/runtime.ts";

/** Tests change the language in the middle of a step; the page loads English when it is first spoken. */
await loadLanguage("en-US");
