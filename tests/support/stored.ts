/*
 * Reads and replaces stored texts directly in the page's IndexedDB, without going through the
 * app's store. The function given to `evaluate` runs in the browser, so it can use only what is
 * passed to it.
 */
import type { Page } from "playwright";
import type { Project } from "../../web/src/types/canvas.ts";

export const CANVAS_STORE = "lumavane:canvas_store";

/** What the page has stored under this key; another text can take its place. */
export const storedText = (page: Page, key = CANVAS_STORE, replacement?: string) =>
  page.evaluate(
    async ([name, text]) => {
      const database = await new Promise<IDBDatabase>((resolve) => {
        const opening = indexedDB.open("lumavane");
        opening.onsuccess = () => resolve(opening.result);
      });
      const transaction = database.transaction("app_state", text === undefined ? "readonly" : "readwrite", {
        durability: "strict",
      });
      const texts = transaction.objectStore("app_state");
      // Requested before the `put`, so a replacement still gives back the text that was there
      // before.
      const reading = texts.get(name);
      if (text !== undefined) texts.put(text, name);
      // Only a completed transaction is sure to be stored, and "strict" asks for it to be on disk
      // by then.
      await new Promise((resolve) => {
        transaction.oncomplete = resolve;
      });
      database.close();
      return reading.result as string | undefined;
    },
    [key, replacement] as const,
  );

export const storedProjects = async (page: Page): Promise<Project[]> => {
  const text = await storedText(page);
  return text ? JSON.parse(text).state.projects : [];
};
