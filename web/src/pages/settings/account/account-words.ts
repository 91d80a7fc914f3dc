/*
 * Turns an error code into translated text, with one general message for codes that have no
 * translation.
 */
import { hasTranslation, translateKey } from "../../../ui/i18n/runtime.ts";

export const accountErrorText = (code: string): string => {
  const key = `config.account.errors.${code}`;
  return translateKey(hasTranslation(key) ? key : "config.account.errors.unknown");
};
