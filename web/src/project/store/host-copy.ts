import { DATABASE_LOCKED } from "../../lib/desktop/text-copies.ts";
import type { KeyValueStore } from "../../lib/storage/database.ts";
import { unreadableKey } from "../../lib/storage/guarded-storage.ts";
import { createHostCopy, type HostCopy } from "../../lib/storage/text-copy.ts";
import { copiesOf, numberOf, numberOfCopy, withNumber } from "./copy-numbers.ts";

const isJson = (text: string): boolean => {
  try {
    return typeof JSON.parse(text) === "object";
  } catch {
    return false;
  }
};

export interface CopiedTexts extends KeyValueStore<string> {
  /** Puts the copy in the place of a text that is damaged, and gives it. Nothing when there is none. */
  restore?(): Promise<string | undefined>;
}

/** What fails for a shorter time may pass: a slow disk, a browser that has only just started. */
const PATIENCE_MS = 10_000;
const RETRY_MS = 1_000;

type DatabaseKeeper = Pick<NonNullable<Window["lumavane"]>["textCopies"], "setDatabaseAside">;

const asideListeners = new Set<(folder: string) => void>();
/** Tells where the host keeps a database that couldn't be read any more. The page has another one by then. */
export function onDatabaseAside(listener: (folder: string) => void): () => void {
  asideListeners.add(listener);
  return () => void asideListeners.delete(listener);
}

const lockedListeners = new Set<(folder: string) => void>();
/** Tells the folder that the host would have to change for that, and may not. It is tried again with each reading. */
export function onDatabaseLocked(listener: (folder: string) => void): () => void {
  lockedListeners.add(listener);
  return () => void lockedListeners.delete(listener);
}

function tellLocked(error: unknown): never {
  const { message } = error as Error;
  if (message.startsWith(DATABASE_LOCKED)) {
    for (const tell of lockedListeners) tell(message.slice(DATABASE_LOCKED.length));
  }
  throw error;
}

/**
 * The texts with one that is followed by a copy, and taken back from there when the database doesn't know it, can't be
 * read for long, or has gone back to an older state, as after a power cut.
 */
export function withHostCopy(
  texts: KeyValueStore<string>,
  key: string,
  copy: HostCopy | undefined,
  onRestored: () => void,
  host: DatabaseKeeper | undefined = globalThis.window?.lumavane?.textCopies,
): CopiedTexts {
  if (!copy) return texts;
  const failingSince = new Map<string, number>();

  async function restore(older = ""): Promise<string | undefined> {
    const kept = await copy?.read();
    if (kept === undefined || (older && (numberOf(kept) ?? 0) <= (numberOf(older) ?? 0))) return undefined;
    await texts.set(key, kept);
    onRestored();
    return kept;
  }

  /** The text is lost to the page, but not to the user. */
  async function giveUp(wanted: string, keeper: DatabaseKeeper): Promise<void> {
    const isOpen = await texts.keys().then(
      () => true,
      () => false,
    );
    const folder = await keeper.setDatabaseAside(isOpen).catch(tellLocked);
    await texts.remove(wanted);
    for (const tell of asideListeners) tell(folder);
  }

  async function read(wanted: string): Promise<string | undefined> {
    try {
      const text = await texts.get(wanted);
      failingSince.delete(wanted);
      return text;
    } catch (error) {
      const now = performance.now();
      const since = failingSince.get(wanted) ?? now;
      failingSince.set(wanted, since);
      // On a full disk it is as sound as before, and without a copy nothing could take its place.
      const isFull = error instanceof DOMException && error.name === "QuotaExceededError";
      if (!host || isFull || now - since < PATIENCE_MS || !isJson((await copy?.read()) ?? "")) throw error;
      await giveUp(wanted, host);
      failingSince.delete(wanted);
      return undefined;
    }
  }

  return {
    ...texts,
    restore,
    async get(wanted) {
      const text = await read(wanted);
      if (wanted !== key) return text;
      // A value whose file was lost in a power cut may be no text.
      if (typeof text !== "string") return (await restore()) ?? text;
      return (numberOf(text) ?? Infinity) < numberOfCopy(key) ? ((await restore(text)) ?? text) : text;
    },
    set(changed, text) {
      if (changed === key) copy.changed();
      return texts.set(changed, text);
    },
  };
}

/** For a short list that its store writes with each change: one more word where the store gets its texts. */
export function copiedByHost(
  texts: KeyValueStore<string>,
  key: string,
  name: string,
  { atOnce = false } = {},
): KeyValueStore<string> {
  let last = "";
  let number = 0;
  const copy = createHostCopy({ name, current: () => last, atOnce }, copiesOf(key));
  globalThis.addEventListener?.("beforeunload", () => copy?.leave());
  const remembering: KeyValueStore<string> = {
    ...texts,
    set(changed, text) {
      if (changed !== key) return texts.set(changed, text);
      number = Math.max(number, numberOfCopy(key)) + 1;
      last = withNumber(text, number);
      return texts.set(key, last);
    },
  };
  if (!copy) return texts;
  const copied = withHostCopy(remembering, key, copy, () => {});

  /** Most stores ask only once. The projects, which may be the only ones with a copy, ask less often than this. */
  async function read(retries = (2 * PATIENCE_MS) / RETRY_MS): Promise<string | undefined> {
    try {
      return await copied.get(key);
    } catch (error) {
      if (retries === 0) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    return read(retries - 1);
  }

  return {
    ...copied,
    async get(wanted) {
      if (wanted !== key) return texts.get(wanted);
      const text = await read();
      number = Math.max(number, numberOf(text ?? "") ?? 0);
      if (text === undefined || isJson(text)) return text;
      await texts.set(unreadableKey(key), text);
      return (await copied.restore?.()) ?? text;
    },
  };
}
