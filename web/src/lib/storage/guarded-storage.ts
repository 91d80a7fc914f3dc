import type { PersistStorage, StorageValue } from "zustand/middleware";
import type { KeyValueStore } from "./database.ts";
import { settings } from "./settings.ts";

/** Where a text that could not be read is kept, so that nothing is lost when the store writes again. */
export const unreadableKey = (key: string): string => `${key}:unreadable`;

export interface GuardOptions<S> {
  /** Turns stored text into the envelope; throws when the text can't be used. */
  parse?: (text: string) => StorageValue<S>;
  onError?: (key: string, error: unknown) => void;
}

const report = (key: string, error: unknown) => console.error("[storage]", key, error);

function parseEnvelope<S>(text: string): StorageValue<S> {
  const value: unknown = JSON.parse(text);
  if (typeof value !== "object" || value === null || !("state" in value)) throw new Error("invalid_stored_state");
  return value as StorageValue<S>;
}

/**
 * A persisted store over the page's settings. After a failed read nothing is written, so that an empty
 * state never replaces a full one; a text that can't be read is kept under a second key first.
 */
export function guardedLocalStorage<S>(options: GuardOptions<S> = {}): PersistStorage<S, void> {
  const { parse = parseEnvelope<S>, onError = report } = options;
  const blocked = new Set<string>();
  return {
    getItem(name) {
      let text: string | null;
      try {
        text = settings.getItem(name);
        blocked.delete(name);
      } catch (error) {
        blocked.add(name);
        onError(name, error);
        return null;
      }
      if (text === null) return null;
      try {
        return parse(text);
      } catch (error) {
        onError(name, error);
        try {
          localStorage.setItem(unreadableKey(name), text);
        } catch (failure) {
          blocked.add(name);
          onError(name, failure);
        }
        return null;
      }
    },
    setItem(name, value) {
      if (blocked.has(name)) return;
      try {
        settings.setItem(name, JSON.stringify(value));
      } catch (error) {
        onError(name, error);
      }
    },
    removeItem: (name) => settings.removeItem(name),
  };
}

/** The same guard over texts in the page's database. */
export function guardedDatabaseStorage<S>(
  texts: KeyValueStore<string>,
  options: GuardOptions<S> = {},
): PersistStorage<S, Promise<void>> {
  const { parse = parseEnvelope<S>, onError = report } = options;
  // Nothing is written before a read has told what is there.
  const readable = new Set<string>();
  return {
    async getItem(name) {
      readable.delete(name);
      let text: string | undefined;
      try {
        text = await texts.get(name);
      } catch (error) {
        onError(name, error);
        return null;
      }
      if (text === undefined) {
        readable.add(name);
        return null;
      }
      try {
        const value = parse(text);
        readable.add(name);
        return value;
      } catch (error) {
        onError(name, error);
        try {
          await texts.set(unreadableKey(name), text);
          readable.add(name);
        } catch (failure) {
          onError(name, failure);
        }
        return null;
      }
    },
    async setItem(name, value) {
      if (!readable.has(name)) return;
      try {
        await texts.set(name, JSON.stringify(value));
      } catch (error) {
        onError(name, error);
      }
    },
    removeItem: (name) => texts.remove(name),
  };
}
