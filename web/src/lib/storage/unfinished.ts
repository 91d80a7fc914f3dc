import { settings } from "./settings.ts";

/** A text that is being written, and the one that it is to take the place of. */
export interface Unfinished {
  saved: string;
  edited: string;
}
type Form = Readonly<Record<string, Unfinished>>;

const KEY = "lumavane:unfinished_forms";
/** The oldest go: forms of what was deleted never open again. */
const KEPT = 20;
/** The host has all settings written with each change, which would be felt at every letter. */
const PAUSE_MS = 500;

let forms: Map<string, Form> | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

function readAll(): Map<string, Form> {
  try {
    return new Map(JSON.parse(settings.getItem(KEY) ?? "[]"));
  } catch {
    return new Map();
  }
}

function write(): void {
  if (timer === undefined) return;
  clearTimeout(timer);
  timer = undefined;
  settings.setItem(KEY, JSON.stringify([...(forms ?? [])]));
}
globalThis.addEventListener?.("beforeunload", write);

/** What somebody was writing in a form when it went away unasked: by the mouse's "back", or with the window. */
export function readUnfinished(form: string): Form {
  forms ??= readAll();
  return forms.get(form) ?? {};
}

/** Keeps these texts until the form opens again; none when it is done with. */
export function keepUnfinished(form: string, texts: Form = {}): void {
  forms ??= readAll();
  const isKnown = forms.delete(form);
  const isEmpty = Object.keys(texts).length === 0;
  if (isEmpty && !isKnown) return;
  if (!isEmpty) forms.set(form, texts);
  for (const oldest of [...forms.keys()].slice(0, -KEPT)) forms.delete(oldest);
  // Not anew with each letter: who types without a pause would lose all of it in a crash.
  timer ??= setTimeout(write, PAUSE_MS);
}

/** What was added below a text; nothing when it was changed itself. */
export function addedBelow(text: string, now: string): string | undefined {
  if (!now.startsWith(text)) return undefined;
  const added = now.slice(text.length);
  return text === "" || text.endsWith("\n") || added.startsWith("\n") ? added : undefined;
}

/** What is being written, when another text may have taken the place of the saved one: then both are there. */
export function withNewer({ saved, edited }: Unfinished, now: string, gap = "\n"): string {
  if (now === saved || now === edited) return edited;
  if (edited === saved) return now;
  const join = (first: string, second: string) => [first.trimEnd(), second.trimStart()].filter(Boolean).join(gap);
  const [own, others] = [addedBelow(saved, edited), addedBelow(saved, now)];
  if (others !== undefined) return join(edited, others);
  return join(now, own ?? edited);
}
