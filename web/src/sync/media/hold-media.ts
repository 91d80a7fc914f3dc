import { registerStorageReferences } from "../../project/media/storage-references.ts";
import type { Medium } from "../travel.ts";

/** Keeps media from the clean-up as long as nothing but the sync that fetches them knows of them. */
export function holdMedia(name: string): { add(media: readonly Medium[]): void; end(): void } {
  const held = new Set<string>();
  const end = registerStorageReferences(`sync:${name}`, () => [...held].map((storageKey) => ({ storageKey })));
  return {
    add(media) {
      for (const { key } of media) held.add(key);
    },
    end,
  };
}
