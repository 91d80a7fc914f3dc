/*
 * Checks the storage count against real IndexedDB databases, which makeDatabase fills first, and
 * the formatting helpers on plain numbers.
 */
import { expect, test } from "vitest";
import { formatStorageBytes, quotaShare, scanDatabase } from "./storage-usage.ts";

async function makeDatabase(name: string, stores: Record<string, unknown[]>): Promise<void> {
  const request = indexedDB.open(name, 3);
  // Stores can be created only during an upgrade, which runs because the database is new.
  // Generated keys let any value be added without one.
  request.onupgradeneeded = () => {
    for (const store of Object.keys(stores)) request.result.createObjectStore(store, { autoIncrement: true });
  };
  const database = await new Promise<IDBDatabase>((resolve) => {
    request.onsuccess = () => resolve(request.result);
  });
  for (const [store, values] of Object.entries(stores)) {
    const transaction = database.transaction(store, "readwrite");
    for (const value of values) transaction.objectStore(store).add(value);
    // Waiting for each transaction to complete ensures that the records are stored before the
    // scan.
    await new Promise((resolve) => {
      transaction.oncomplete = resolve;
    });
  }
  database.close();
}

// Files come to 5000 + 100 + 10 = 5110, as a view counts its own 100 bytes and not its buffer's
// 200. Texts come to 6 bytes of UTF-8 plus 10 of JSON.
test("a store counts the bytes of what it holds, and the largest comes first", async () => {
  await makeDatabase("usage", {
    texts: ["中文", { a: "é" }],
    files: [new Blob(["x".repeat(5000)]), new Uint8Array(200).subarray(0, 100), new ArrayBuffer(10)],
    nothing: [],
  });
  expect(await scanDatabase("usage")).toEqual({
    name: "usage",
    version: 3,
    bytes: 5126,
    stores: [
      { name: "files", records: 3, bytes: 5110 },
      { name: "texts", records: 2, bytes: 16 },
      { name: "nothing", records: 0, bytes: 0 },
    ],
  });
  // IndexedDB refuses a transaction over no stores, so this case needs its own path.
  await makeDatabase("empty", {});
  expect(await scanDatabase("empty")).toEqual({ name: "empty", version: 3, bytes: 0, stores: [] });
});

test("sizes and shares read as numbers do", () => {
  const sizes = [0, 1023, 1024, 1024 ** 2, 1.5 * 1024 ** 3];
  expect(sizes.map(formatStorageBytes)).toEqual(["0 B", "1023 B", "1.0 KB", "1.0 MB", "1.50 GB"]);
  expect([quotaShare({ usage: 5, quota: 0 }), quotaShare({ usage: 9, quota: 3 })]).toEqual([0, 100]);
});
