import { hasTranslation, translateKey } from "../../ui/i18n/runtime.ts";

/** The word for a level such as "high"; a level that only its model knows stands for itself. */
export function levelLabel(level: string): string {
  const key = `settingsPanels.common.${level}`;
  return /^\w+$/.test(level) && hasTranslation(key) ? translateKey(key) : level;
}
