import type { Texts } from "../texts.ts";
import type { pageError as zh } from "../zh-CN/page-error.ts";

export const pageError: Texts<typeof zh> = {
  title: "Something went wrong on this page",
  description: "What was saved is safe. Reload to go on.",
  reload: "Reload",
  elsewhereTitle: "Lumavane is open in another tab",
  elsewhereDescription: "Please go on there. When that tab is closed, this one opens by itself.",
};
