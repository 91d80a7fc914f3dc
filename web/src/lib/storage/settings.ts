import { createHostCopy, type TextCopies } from "./text-copy.ts";

/** Like the browser's local storage, for the few texts that a user would miss: his keys, his language, his choices. */
export interface Settings extends Pick<Storage, "getItem" | "setItem" | "removeItem"> {
  /** Settles when the host has a copy of them as they are now. */
  kept(): Promise<void>;
}

/** A text, or none, with a number that grows with each change. */
interface Entry {
  number: number;
  text: string | null;
}

/** The browser keeps the number beside the text, and writes or loses both together. */
const NUMBER = ":number";

const isEntry = (value: unknown): value is Entry => {
  const { number, text } = (value ?? {}) as Partial<Entry>;
  return Number.isSafeInteger(number) && (text === null || typeof text === "string");
};

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/**
 * The browser writes its local storage up to a minute late, and loses all of it on a full disk or by a damaged file. The
 * host has a copy within milliseconds, and gives it to the page before it starts: of the two, the newer text counts.
 */
export function openSettings(storage: Storage, host: TextCopies, kept: string | undefined): Settings {
  const found = kept === undefined ? {} : parse(kept);
  const entries = new Map(Object.entries(found ?? {}).filter((entry): entry is [string, Entry] => isEntry(entry[1])));
  const copy = createHostCopy(
    { name: "settings", current: () => JSON.stringify(Object.fromEntries(entries)), atOnce: true },
    host,
  );
  // Nobody can read it now, but the next change would write over it.
  if (!found) void host.keep("settings-damaged", new TextEncoder().encode(kept)).catch(() => {});

  const numberOf = (key: string) => Number(storage.getItem(key + NUMBER)) || 0;

  const store = (key: string, { number, text }: Entry) => {
    try {
      if (text === null) storage.removeItem(key);
      else storage.setItem(key, text);
      storage.setItem(key + NUMBER, String(number));
    } catch (error) {
      // Without room there, the copy alone knows the text, and has the higher number.
      console.error("[storage]", key, error);
    }
  };

  const change = (key: string, text: string | null) => {
    const entry = { number: Math.max(numberOf(key), (entries.get(key)?.number ?? 0) + 1), text };
    entries.set(key, entry);
    copy?.changed();
    store(key, entry);
  };

  /** Whether the browser has lost its text, or holds an older or a damaged one. */
  const isBehind = (key: string, own: string | null, { number, text }: Entry) =>
    own === null || numberOf(key) < number || (parse(own) === undefined && parse(text ?? "") !== undefined);

  const read = (key: string): string | null => {
    const own = storage.getItem(key);
    const entry = entries.get(key);
    if (own === (entry?.text ?? null)) {
      if (entry) entry.number = Math.max(entry.number, numberOf(key));
      return own;
    }
    if (entry && isBehind(key, own, entry)) {
      store(key, entry);
      return entry.text;
    }
    // From before there were copies, from when none could be written, or from before the page was loaded anew.
    change(key, own);
    return own;
  };

  // The next change writes the whole copy: nothing newer may be missing in it.
  for (const key of Object.keys(storage)) if (key.endsWith(NUMBER)) read(key.slice(0, -NUMBER.length));

  return {
    getItem: read,
    setItem(key, text) {
      if (text !== entries.get(key)?.text || text !== storage.getItem(key)) change(key, text);
    },
    removeItem: (key) => change(key, null),
    kept: async () => copy?.kept(),
  };
}

const { lumavane } = globalThis as Partial<Pick<Window, "lumavane">>;
const browser = (): Storage | undefined => globalThis.localStorage;

export const settings: Settings = lumavane
  ? openSettings(localStorage, lumavane.textCopies, lumavane.keptSettings)
  : {
      getItem: (key) => browser()?.getItem(key) ?? null,
      setItem: (key, text) => browser()?.setItem(key, text),
      removeItem: (key) => browser()?.removeItem(key),
      kept: async () => {},
    };
