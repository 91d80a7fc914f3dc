/*
 * Holds the English questions asked before connection settings from an opened link are taken over.
 */
import type { Texts } from "../texts.ts";
import type { directImport as keys } from "../zh-CN/direct-import.ts";

/**
 * `baseUrl` speaks of "the one below", so the new endpoint has to be displayed under it. `keyOnly`
 * stands by itself, while `keyIncluded` says "also" and reads as an addition to `baseUrl`.
 */
export const directImport: Texts<typeof keys> = {
  title: "Import connection settings?",
  baseUrl:
    "The link you opened changes the first provider's API endpoint to the one below. All its requests will go there. Continue only if you trust the source.",
  keyOnly: "The link you opened sets a new API key for the first provider.",
  keyIncluded: "The link also brings a new API key.",
  confirm: "Import",
};
