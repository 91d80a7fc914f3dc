/** Page tests of one browser share its storage and its pointer: each file begins without what the one before has left. */
import { commands } from "vitest/browser";

const deleteDatabase = (name: string) =>
  new Promise<void>((done) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = request.onerror = () => done();
  });

for (const { name } of await indexedDB.databases()) if (name) await deleteDatabase(name);
localStorage.clear();
sessionStorage.clear();
await commands.movePointerOut();
