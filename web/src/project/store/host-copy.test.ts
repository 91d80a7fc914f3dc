/*
 * Checks that a text in the page's database survives through the copies that the host keeps. Two
 * maps play database and host, and each start() builds a new store over the same maps, as a
 * reloaded page would. Writes reach the database first and the host later; a read that finds the
 * database empty, broken or behind falls back to the copy. The clock is a fake one, so waiting
 * times pass only where a test advances them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { KeyValueStore } from "../../lib/storage/database.ts";
import { createHostCopy } from "../../lib/storage/text-copy.ts";
import { copiedByHost, onDatabaseAside, onDatabaseLocked, withHostCopy } from "./host-copy.ts";

/** A page's texts and the host's copies, each start with a new page. */
function setUp() {
  const stored = new Map<string, string>();
  const copies = new Map<string, Uint8Array>();
  const host = {
    keep: vi.fn(async (name: string, bytes: Uint8Array) => void copies.set(name, bytes)),
    read: vi.fn(async (name: string) => copies.get(name) ?? null),
    setDatabaseAside: vi.fn(async (isOpen: boolean) => {
      // False stands for a database that doesn't open: all its texts go. True means that it opens
      // but has lost a value, so the others stay.
      if (!isOpen) stored.clear();
      damage.opening = undefined;
      return "/aside";
    }),
  };
  /** What opening the database fails with, and the texts of which it can't give the value. */
  const damage: { opening?: Error; lost: Set<string> } = { lost: new Set() };
  // Asked on every access, so a failure that a test sets later also hits stores that already
  // exist.
  const open = () => {
    if (damage.opening) throw damage.opening;
    return stored;
  };
  const disk: KeyValueStore<string> = {
    async get(key) {
      if (damage.lost.has(key)) throw new DOMException("Failed to read large value", "UnknownError");
      return open().get(key);
    },
    async set(key, text) {
      open().set(key, text);
      // Writing a lost text again makes it readable, which is how a restored copy heals it.
      damage.lost.delete(key);
    },
    async remove(key) {
      open().delete(key);
      damage.lost.delete(key);
    },
    keys: async () => [...open().keys()],
  };
  function start() {
    const copy = createHostCopy({ name: "works", current: () => stored.get("list") ?? "" }, host);
    const onRestored = vi.fn();
    return { texts: withHostCopy(disk, "list", copy, onRestored, host), copy, onRestored };
  }
  return { stored, copies, damage, disk, host, start };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the copy follows once a minute and as the page goes, and comes back when the database is empty", async () => {
  const { stored, host, start } = setUp();
  const first = start();
  expect(await first.texts.get("list")).toBeUndefined();
  for (const text of ["一", "二", "三"]) await first.texts.set("list", text);
  await first.texts.set("other", "other");
  // Three changes within the minute make a single copy.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(host.keep).toHaveBeenCalledOnce();
  first.copy?.leave();
  expect(host.keep, "nothing new").toHaveBeenCalledOnce();
  // No time passes before leave(), so only leaving can bring this text to the host.
  await first.texts.set("list", "四");
  first.copy?.leave();

  stored.clear();
  const second = start();
  expect([await second.texts.get("list"), await second.texts.get("other")]).toEqual(["四", undefined]);
  expect([stored.get("list"), second.onRestored.mock.calls.length]).toEqual(["四", 1]);
  // An empty text is a value; only undefined means that the text is gone and the copy has to step
  // in.
  stored.set("list", "");
  expect(await start().texts.get("list"), "empty, but not lost").toBe("");
});

test("while the host can't be asked, nothing passes for an empty list; a copy that failed follows later", async () => {
  const { host, start } = setUp();
  const { texts } = start();
  host.read.mockRejectedValueOnce(new Error("host_connection_lost"));
  await expect(texts.get("list")).rejects.toThrow();
  vi.spyOn(console, "error").mockImplementation(() => {});
  host.keep.mockRejectedValueOnce(new Error("host_connection_lost"));
  await texts.set("list", "a");
  // Two rounds of a minute: the first attempt fails, the second one gets through.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(host.keep).toHaveBeenCalledTimes(2);
});

test("a text that follows at once is never overtaken by an older one, and the last one is there", async () => {
  const { copies, host } = setUp();
  let text = "";
  const copy = createHostCopy({ name: "tasks", current: () => text, atOnce: true }, host);
  const change = (next: string) => {
    text = next;
    copy?.changed();
  };
  let end = () => {};
  // The first copy hangs until end() is called, so the next two changes arrive while it is still
  // on its way.
  host.keep.mockImplementationOnce(async (name, bytes) => {
    await new Promise<void>((resolve) => {
      end = resolve;
    });
    copies.set(name, bytes);
  });
  change("ordered");
  await vi.advanceTimersByTimeAsync(0);
  change("under way");
  change("done");
  const kept = copy?.kept();
  end();
  await kept;
  // Two calls for three changes: "under way" was replaced before the host was free again, so only
  // "ordered" and "done" were sent.
  expect([host.keep.mock.calls.length, new TextDecoder().decode(copies.get("tasks"))]).toEqual([2, "done"]);
});

test("a database that can't be read for ten seconds is set aside, and the copy takes its place", async () => {
  const { stored, copies, damage, host, start } = setUp();
  const told = vi.fn();
  const stop = onDatabaseAside(told);
  const { texts, onRestored } = start();
  // Reads once, then lets time pass. How long a failure has lasted shows only at the next read,
  // hence the closing calls with 0 seconds.
  const fails = async (seconds: number) => {
    await expect(texts.get("list")).rejects.toThrow();
    await vi.advanceTimersByTimeAsync(seconds * 1000);
  };
  stored.set("list", "newer").set("other", "other");
  damage.opening = new Error("Internal error");
  await fails(20);
  await fails(0);
  expect(host.setDatabaseAside, "without a copy").not.toHaveBeenCalled();

  copies.set("works", new TextEncoder().encode("[1]"));
  damage.opening = undefined;
  // A read that succeeds ends the count of failing time; the next failure starts at zero.
  expect(await texts.get("list")).toBe("newer");
  // Twenty seconds would be long enough, but a full disk is no reason to set the database aside.
  damage.opening = new DOMException("Encountered full disk", "QuotaExceededError");
  await fails(20);
  await fails(0);
  damage.opening = undefined;
  await texts.get("list");
  damage.opening = new Error("Internal error");
  // Failing reads at 0 and 9 seconds are still too early; the read at 10 seconds sets the database
  // aside and returns the copy.
  await fails(9);
  await fails(1);
  expect(host.setDatabaseAside, "a full disk, a short failure").not.toHaveBeenCalled();
  expect(await texts.get("list")).toBe("[1]");
  // "other" went with the old database, and the restored list has been written into the new one.
  expect([...stored]).toEqual([["list", "[1]"]]);

  // A single value is lost: the others stay.
  stored.set("other", "other");
  // The database opens this time, so the host is called with true and "other" survives.
  damage.lost.add("list");
  await fails(10);
  expect(await texts.get("list")).toBe("[1]");
  expect(stored.get("other")).toBe("other");
  expect(host.setDatabaseAside.mock.calls).toEqual([[false], [true]]);
  expect([told.mock.calls, onRestored.mock.calls.length]).toEqual([[["/aside"], ["/aside"]], 2]);
  stop();
});

test("who may not change the database's folder is told which one it is, and has his work back once he may", async () => {
  const { copies, damage, host, start } = setUp();
  const told = vi.fn();
  const stop = onDatabaseLocked(told);
  const { texts } = start();
  copies.set("works", new TextEncoder().encode("[1]"));
  damage.opening = new Error("Internal error");
  // The folder stands after the colon, and the listener gets just that part.
  host.setDatabaseAside.mockRejectedValueOnce(new Error("database_locked:/browser"));
  // The read at 10 seconds asks the host and is refused, which tells the listener once. The read
  // at 15 seconds asks again and succeeds.
  for (const seconds of [10, 5]) {
    await expect(texts.get("list")).rejects.toThrow();
    await vi.advanceTimersByTimeAsync(seconds * 1000);
  }
  expect(told.mock.calls).toEqual([["/browser"]]);
  expect(await texts.get("list")).toBe("[1]");
  stop();
});

test("a store that asks only once gets its short list too, whole or from the copy", async () => {
  const { stored, copies, damage, disk, host } = setUp();
  vi.stubGlobal("window", { lumavane: { textCopies: host } });
  copies.set("works", new TextEncoder().encode("[1]"));
  const texts = copiedByHost(disk, "list", "works");
  // A text that broke off is no readable list: the copy replaces it, and the broken text is kept
  // under its own key.
  stored.set("list", "[1, \0\0");
  expect(await texts.get("list")).toBe("[1]");
  expect(stored.get("list:unreadable")).toBe("[1, \0\0");

  damage.lost.add("list");
  // Not awaited yet: this store keeps trying within one read, and that needs the clock to move on.
  const read = texts.get("list");
  await vi.advanceTimersByTimeAsync(12_000);
  expect(await read).toBe("[1]");

  damage.opening = new Error("Internal error");
  // There is no copy under this name, so the read stays open until the database opens again and
  // then finds nothing.
  const none = copiedByHost(disk, "none yet", "none").get("none yet");
  await vi.advanceTimersByTimeAsync(15_000);
  damage.opening = undefined;
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await none, "once the projects have set the database aside").toBeUndefined();
});

test("a list that a damaged database holds in an older state gives way to its copy", async () => {
  const { stored, disk, host } = setUp();
  // The notes outlive each start(), like the browser's own storage; the number of the last copy
  // can be compared with the one in the database.
  const notes = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => notes.get(key) ?? null,
    setItem: (key: string, text: string) => notes.set(key, text),
  };
  vi.stubGlobal("localStorage", localStorage);
  vi.stubGlobal("window", { lumavane: { textCopies: host } });
  const start = () => copiedByHost(disk, "list", "works", { atOnce: true });
  // Looks at the state alone, because the stored text also carries its number.
  const idsIn = (text = "{}") => JSON.parse(text).state;

  const first = start();
  await first.set("list", '{"state":["a"]}');
  const older = stored.get("list") as string;
  await start().get("list");
  const second = start();
  await second.get("list");
  await second.set("list", '{"state":["a","b"]}');
  await vi.advanceTimersByTimeAsync(0);
  // The older text comes back with its lower number, so it is known to be behind the copy that
  // holds a and b.
  stored.set("list", older);
  expect(idsIn(await start().get("list"))).toEqual(["a", "b"]);

  // The host has missed the last change: the database knows better.
  const last = start();
  await last.get("list");
  host.keep.mockRejectedValue(new Error("host_connection_lost"));
  vi.spyOn(console, "error").mockImplementation(() => {});
  await last.set("list", '{"state":["c"]}');
  expect(idsIn(await start().get("list"))).toEqual(["c"]);
});
