import type { KeyValueStore } from "../../lib/storage/database.ts";
import { createHostCopy, type HostCopy } from "../../lib/storage/text-copy.ts";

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
