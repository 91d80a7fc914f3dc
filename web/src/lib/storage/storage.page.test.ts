/*
 * Runs the storage code against the page's own IndexedDB, local storage and broadcast channels. A
 * second tab is played by a frame, whose window loads the modules anew, or by further AskingTabs
 * and bare channels of the same name. Failures that can't be had on demand come from a spy or a
 * hand-made store.
 */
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
    // All three ask at once. In a new database "first" comes with version 1, and each of the
    // others closes the connection and opens the next version, so a call under way may have to be
    // made again.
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
    // The event comes while set waits for a transaction that never reports its end. terminated
    // then aborts with an InvalidStateError, on which #run starts again, and the spy lets that
    // second transaction through.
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
  // A read that finds nothing counts too; without it the name stays barred, although the disk
  // works again.
  await storage.getItem("s");
  await storage.setItem("s", { state: 2 });
  expect(written).toEqual(['{"state":2}']);
});

/**
 * Absolute, since it is not imported from this file, and quoted by JSON.stringify, since it
 * becomes part of the source given to eval.
 */
const moduleUrl = (file: string) => JSON.stringify(new URL(file, import.meta.url).href);

test("a second tab may not work as long as this one does", async () => {
  expect(await isOurTurn).toBe(true);
  const frame = document.body.appendChild(document.createElement("iframe"));
  const second = frame.contentWindow as Window & typeof globalThis;
  expect(await second.eval(`import(${moduleUrl("./writing-turn.ts")}).then((turn) => turn.isOurTurn)`)).toBe(false);
  frame.remove();
});

test("tabs that have no locks ask one another", async () => {
  const name = "tabs";
  const [first, second] = [new AskingTabs(name), new AskingTabs(name)];
  // If they began at 1000.2 and 1000.7, only the first answers the other's question: a tab that is
  // still asking keeps silent to one that began earlier. So the second waits, and the first,
  // unanswered, works.
  const answers = await Promise.all([first.take(), second.take()]);
  expect(answers.filter(Boolean)).toHaveLength(1);
  expect(await new AskingTabs(name).take()).toBe(false);
});

const SECOND = 1000;

test.each([
  { case: "an answer that comes too late", answer: true, isLoadedAnew: true },
  { case: "one that comes too late while something would be lost", answer: true, isBusy: true, isLoadedAnew: false },
  { case: "a question of a moment ago", askedBefore: 2 * SECOND, isLoadedAnew: false },
  { case: "a question from before it fell asleep", askedBefore: 3600 * SECOND, isLoadedAnew: true },
])(
  "a tab at work hears $case: it loads anew, $isLoadedAnew",
  async ({ answer, isBusy, askedBefore = 0, isLoadedAnew }) => {
    const name = crypto.randomUUID();
    const heard: { from?: number; to?: number }[] = [];
    const other = new BroadcastChannel(name);
    other.onmessage = ({ data }) => heard.push(data);
    const frame = document.body.appendChild(document.createElement("iframe"));
    const page = frame.contentWindow as Window & typeof globalThis;
    // Loaded in the frame, so that dispatchEvent and location are the frame's and a reload leaves
    // the test page alone.
    const { AskingTabs: Tabs } = await page.eval(`import(${moduleUrl("./asking-tabs.ts")})`);
    expect(await new Tabs(name).take()).toBe(true);

    if (isBusy) page.addEventListener("beforeunload", (event) => event.preventDefault());
    const loaded = vi.fn();
    frame.addEventListener("load", loaded);
    // The tab's own question, heard during take, tells the number by which it is known. Questions
    // may be up to 10 seconds old: one of 2 seconds gets an answer, one of 3600 a reload.
    other.postMessage(answer ? { to: heard[0]?.from } : { from: 1, asked: Date.now() - askedBefore });
    await new Promise((resolve) => setTimeout(resolve, SECOND));
    expect(loaded).toHaveBeenCalledTimes(isLoadedAnew ? 1 : 0);
    // Whoever asks hears of a tab that goes on.
    expect(heard.some(({ to }) => to === 1)).toBe(!answer && !isLoadedAnew);
    other.close();
    frame.remove();
  },
);

test("a tab of the site as it was before an update is heard", async () => {
  const old = new BroadcastChannel("old");
  old.onmessage = () => old.postMessage("here");
  // The bare "here" names nobody, so whoever asks takes it as meant for itself. Once it is heard
  // in the first 250 ms, the second half is not waited for.
  expect(await new AskingTabs("old").take()).toBe(false);
  old.close();
});
