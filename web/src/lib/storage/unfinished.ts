import { settings } from "./settings.ts";

const KEY = "lumavane:unfinished_forms";

type Texts = Record<string, string>;

function readAll(): Record<string, Texts> {
  try {
    return { ...JSON.parse(settings.getItem(KEY) ?? "{}") };
  } catch {
    return {};
  }
}

/** What somebody was writing in a form when it went away unasked: by the mouse's "back", or with the window. */
export const readUnfinished = (form: string): Texts => readAll()[form] ?? {};

/** Keeps these texts until the form opens again; none when it is done with. */
export function keepUnfinished(form: string, texts?: Texts): void {
  const all = readAll();
  if (texts ?? all[form]) settings.setItem(KEY, JSON.stringify({ ...all, [form]: texts }));
}
