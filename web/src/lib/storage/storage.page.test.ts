import { expect, test, vi } from "vitest";
import { AskingTabs } from "./asking-tabs.ts";
import { Database, type KeyValueStore } from "./database.ts";
import { guardedDatabaseStorage, guardedLocalStorage, unreadableKey } from "./guarded-storage.ts";
import { PAGE_STORES, pageStore } from "./page-database.ts";
import { isOurTurn } from "./writing-turn.ts";

test("stores opened at the same time all keep their values, the known ones and those made later", async () => {
  const late = new Database("probe", ["first"]);
  const read = ["first", "second", "third"].map(async (name) => {
    const store = late.store<Blob>(name);
    await store.set("k", new Blob([name]));
    return (await store.get("k"))?.text();
  });
  expect(await Promise.all(read)).toEqual(["first", "second", "third"]);
  await Promise.all(PAGE_STORES.map((name) => pageStore<string>(name).set("k", name)));
  expect(await Promise.all(PAGE_STORES.map((name) => pageStore<string>(name).get("k")))).toEqual([...PAGE_STORES]);
});

test("a value is kept although the browser closes the database without a word about it", async () => {
  const store = new Database("closed").store<string>("texts");
  await store.set("a", "1");
  const begin = IDBDatabase.prototype.transaction;
  vi.spyOn(IDBDatabase.prototype, "transaction").mockImplementationOnce(function (this: IDBDatabase, ...given) {
    const transaction = begin.apply(this, given);
    // As on a full disk: nobody hears how it ends.
    transaction.addEventListener = () => {};
    setTimeout(() => this.dispatchEvent(new Event("close")));
    return transaction;
  });
  await store.set("a", "2");
  expect(await store.get("a")).toBe("2");
});

const silent = { onError: () => {} };

test("an unreadable text is kept under a second key before the store writes again", async () => {
  localStorage.setItem("s", "{");
  const local = guardedLocalStorage(silent);
  expect(local.getItem("s")).toBeNull();
  local.setItem("s", { state: 1 });
  expect([localStorage.getItem("s"), localStorage.getItem(unreadableKey("s"))]).toEqual(['{"state":1}', "{"]);

  const texts = new Database("guarded").store<string>("texts");
  await texts.set("s", "{");
  const kept = guardedDatabaseStorage(texts, silent);
  expect(await kept.getItem("s")).toBeNull();
  await kept.setItem("s", { state: 1 });
  expect([await texts.get("s"), await texts.get(unreadableKey("s"))]).toEqual(['{"state":1}', "{"]);
});

test("after a failed read nothing is written", async () => {
  const written: string[] = [];
  let failing = true;
  const texts: KeyValueStore<string> = {
    get: async () => {
      if (failing) throw new Error("disk");
      return undefined;
    },
    set: async (_, text) => void written.push(text),
    remove: async () => {},
    keys: async () => [],
  };
  const storage = guardedDatabaseStorage<number>(texts, silent);
  await storage.getItem("s");
  await storage.setItem("s", { state: 1 });
  expect(written).toEqual([]);
  failing = false;
  await storage.getItem("s");
  await storage.setItem("s", { state: 2 });
  expect(written).toEqual(['{"state":2}']);
});

test("a second tab may not work as long as this one does", async () => {
  expect(await isOurTurn).toBe(true);
  const frame = document.body.appendChild(document.createElement("iframe"));
  const module = JSON.stringify(new URL("./writing-turn.ts", import.meta.url).href);
  const second = frame.contentWindow as Window & typeof globalThis;
  expect(await second.eval(`import(${module}).then((turn) => turn.isOurTurn)`)).toBe(false);
  frame.remove();
});

test("tabs that have no locks ask one another", async () => {
  const name = "tabs";
  const [first, second] = [new AskingTabs(name), new AskingTabs(name)];
  const answers = await Promise.all([first.take(), second.take()]);
  expect(answers.filter(Boolean)).toHaveLength(1);
  expect(await new AskingTabs(name).take()).toBe(false);
});
