/*
 * Names each language in its own script, so that its speakers can recognise it whichever language
 * is active.
 */
import type { Texts } from "../texts.ts";
import type { locale as zh } from "../zh-CN/locale.ts";

export const locale: Texts<typeof zh> = {
  zhCN: "简体中文",
  enUS: "English",
};
