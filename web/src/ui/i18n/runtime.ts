import { useSyncExternalStore } from "react";
import { settings } from "../../lib/storage/settings.ts";
import { type Dictionary, zhCN } from "./zh-CN/index.ts";

type Leaves<T> = {
  [K in keyof T & (string | number)]: T[K] extends string | readonly string[] ? `${K}` : `${K}.${Leaves<T[K]>}`;
}[keyof T & (string | number)];
export type MessageKey = Leaves<Dictionary>;
export type Language = "zh-CN" | "en-US";
export type MessageParams = { defaultValue?: string } & Record<string, string | number>;

export const LOCALE_STORAGE_KEY = "lumavane:locale";
const FALLBACK: Language = "zh-CN";
/** Chinese comes with the page, since it fills every gap; English is loaded once it is spoken. */
const dictionaries: Partial<Record<Language, object>> = { "zh-CN": zhCN };
const listeners = new Set<() => void>();

const isLanguage = (value: unknown): value is Language => value === "zh-CN" || value === "en-US";
const readStored = () => settings.getItem(LOCALE_STORAGE_KEY) ?? FALLBACK;
let current: Language = (() => {
  const stored = readStored();
  return isLanguage(stored) ? stored : FALLBACK;
})();

const tell = () => {
  for (const listener of listeners) listener();
};

export async function loadLanguage(language = current): Promise<void> {
  if (dictionaries[language]) return;
  dictionaries[language] = (await import("./en-US/index.ts")).enUS;
  // Whatever was put into words until then, at the start of the page, is in Chinese.
  if (language === current) tell();
}

function lookup(language: Language, key: string): string | undefined {
  let node: unknown = dictionaries[language];
  for (const part of key.split(".")) {
    if (typeof node !== "object" || node === null || !Object.hasOwn(node, part)) return undefined;
    node = (node as Record<string, unknown>)[part];
  }
  return typeof node === "string" ? node : undefined;
}

export const hasTranslation = (key: string) => (lookup(current, key) ?? lookup(FALLBACK, key)) !== undefined;

/** Whether a stored text is what the program itself says for a key, in any language that was spoken. */
export const isTextOf = (key: MessageKey, text: string) =>
  (Object.keys(dictionaries) as Language[]).some((language) => lookup(language, key) === text);

/**
 * English texts put the ending that one thing doesn't have in brackets, after its number: "{{count}} image[s]". Where the
 * number stands beside the text, it is the count.
 */
const forNumbers = (text: string, params: MessageParams): string =>
  text.replace(/(\{\{(\w+)\}\}[^{[]*)?\[(e?s)\]/g, (_, before = "", name = "count", ending = "") =>
    Number(params[name]) === 1 ? before : before + ending,
  );

/** The text of a key that is put together at run time; an unknown key is shown as it is. */
export function translateKey(key: string, params?: MessageParams): string {
  const text = lookup(current, key) ?? lookup(FALLBACK, key) ?? params?.defaultValue ?? key;
  if (!params) return text;
  return forNumbers(text, params).replace(/\{\{\s*([\w.-]+)\s*\}\}/g, (whole, name: string) =>
    Object.hasOwn(params, name) ? String(params[name]) : whole,
  );
}

export const translate: (key: MessageKey, params?: MessageParams) => string = translateKey;

export const currentLanguage = () => current;

export function setUiLanguage(language: Language): void {
  settings.setItem(LOCALE_STORAGE_KEY, language);
  const speak = () => {
    current = language;
    tell();
  };
  if (dictionaries[language]) speak();
  else void loadLanguage(language).then(() => readStored() === language && speak());
}

export const onLanguageChange = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

export function useTranslation() {
  const language = useSyncExternalStore(onLanguageChange, currentLanguage, currentLanguage);
  return { t: translate, language };
}
