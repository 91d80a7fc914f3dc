/*
 * Holds the English wording for a page that failed, a part that did not load, and an app already
 * open in another tab.
 */
import type { Texts } from "../texts.ts";
import type { pageError as zh } from "../zh-CN/page-error.ts";

/**
 * `elsewhereDescription` promises that the tab opens by itself, so it fits only where the tab
 * waits for the other one to close.
 */
export const pageError: Texts<typeof zh> = {
  title: "Something went wrong on this page",
  description: "Everything already saved is safe. Reload to continue.",
  reload: "Reload",
  notLoaded: "This part couldn't be loaded. Check your connection and try again, or reload the page",
  elsewhereTitle: "Lumavane is open in another tab",
  elsewhereDescription: "Continue there. This tab opens by itself once you close that one.",
};
