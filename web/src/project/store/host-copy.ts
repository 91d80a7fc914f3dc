import { newestWrite } from "../../lib/newest-write.ts";
import type { KeyValueStore } from "../../lib/storage/database.ts";

/** The browser deletes the page's whole database when one byte of it is damaged. The host keeps copies in files. */
type TextCopies = NonNullable<Window["lumavane"]>["textCopies"];

export interface CopiedText {
  /** The host's name for it. */
  name: string;
  /** What the page would store now. */
  current(): string;
  /** The same as bytes, where putting it together would hold up the page. */
  bytes?(): Promise<Uint8Array | undefined>;
  /** A short text of which not even a minute may be lost. */
  atOnce?: boolean;
}

const PAUSE_MS = 60_000;

export interface HostCopy {
  /** Nothing when there is none. Fails while the host can't be asked. */
  read(): Promise<string | undefined>;
  /** The text is being stored anew: the copy follows, at most once a minute or at once. */
  changed(): void;
  /** The page goes: the copy follows at once. */
  leave(): void;
}

export function createHostCopy(text: CopiedText, host: TextCopies | undefined): HostCopy | undefined {
  if (!host) return undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isBehind = false;
  const encode = () => new TextEncoder().encode(text.current());
  const send = newestWrite(async () => {
    const bytes = (await text.bytes?.()) ?? encode();
    isBehind = false;
    await host.keep(text.name, bytes);
  });

  function follow(): void {
    stopWaiting();
    send().catch((error) => {
      console.error("[copies]", text.name, error);
      followLater();
    });
  }
  function followLater(): void {
    isBehind = true;
    timer ??= setTimeout(follow, PAUSE_MS);
  }
  function stopWaiting(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  return {
    async read() {
      const bytes = await host.read(text.name);
      return bytes ? new TextDecoder().decode(bytes) : undefined;
    },
    changed() {
      isBehind = true;
      if (text.atOnce) follow();
      else followLater();
    },
    leave() {
      if (!isBehind) return;
      isBehind = false;
      stopWaiting();
      host.keep(text.name, encode()).catch(followLater);
    },
  };
}

/** The texts with one that is followed by a copy, and taken back from there when the database doesn't know it. */
export function withHostCopy(
  texts: KeyValueStore<string>,
  key: string,
  copy: HostCopy | undefined,
  onRestored: () => void,
): KeyValueStore<string> {
  if (!copy) return texts;
  return {
    ...texts,
    async get(wanted) {
      const text = await texts.get(wanted);
      if (wanted !== key || text !== undefined) return text;
      const kept = await copy.read();
      if (kept === undefined) return undefined;
      await texts.set(key, kept);
      onRestored();
      return kept;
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
  const copy = createHostCopy({ name, current: () => last, atOnce }, globalThis.window?.lumavane?.textCopies);
  globalThis.addEventListener?.("beforeunload", () => copy?.leave());
  const remembering: KeyValueStore<string> = {
    ...texts,
    set(changed, text) {
      if (changed === key) last = text;
      return texts.set(changed, text);
    },
  };
  return withHostCopy(remembering, key, copy, () => {});
}
