import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { KeyValueStore } from "../../lib/storage/database.ts";
import { createHostCopy } from "../../lib/storage/text-copy.ts";
import { withHostCopy } from "./host-copy.ts";

/** A page's texts and the host's copies, each start with a new page. */
function setUp() {
  const stored = new Map<string, string>();
  const copies = new Map<string, Uint8Array>();
  const host = {
    keep: vi.fn(async (name: string, bytes: Uint8Array) => void copies.set(name, bytes)),
    read: vi.fn(async (name: string) => copies.get(name) ?? null),
  };
  const disk: KeyValueStore<string> = {
    get: async (key) => stored.get(key),
    set: async (key, text) => void stored.set(key, text),
    remove: async (key) => void stored.delete(key),
    keys: async () => [...stored.keys()],
  };
  function start() {
    const copy = createHostCopy({ name: "works", current: () => stored.get("list") ?? "" }, host);
    const onRestored = vi.fn();
    return { texts: withHostCopy(disk, "list", copy, onRestored), copy, onRestored };
  }
  return { stored, copies, host, start };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("the copy follows once a minute and as the page goes, and comes back when the database is empty", async () => {
  const { stored, host, start } = setUp();
  const first = start();
  expect(await first.texts.get("list")).toBeUndefined();
  for (const text of ["一", "二", "三"]) await first.texts.set("list", text);
  await first.texts.set("other", "other");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(host.keep).toHaveBeenCalledOnce();
  first.copy?.leave();
  expect(host.keep, "nothing new").toHaveBeenCalledOnce();
  await first.texts.set("list", "四");
  first.copy?.leave();

  stored.clear();
  const second = start();
  expect([await second.texts.get("list"), await second.texts.get("other")]).toEqual(["四", undefined]);
  expect([stored.get("list"), second.onRestored.mock.calls.length]).toEqual(["四", 1]);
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
  expect([host.keep.mock.calls.length, new TextDecoder().decode(copies.get("tasks"))]).toEqual([2, "done"]);
});
