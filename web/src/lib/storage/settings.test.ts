/*
 * Checks that the newer text wins when the browser's storage or the host's copy has lost or missed
 * something. A played user holds both, and each start opens the settings anew on what is there at
 * that moment. Saving "old" and then "new" leaves number 2 in both places; a case then spoils one
 * side, and the next read must find the right text and mend the other side.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openSettings } from "./settings.ts";

/** Its texts are its own fields, as with the browser's. */
class PlayedStorage {
  /**
   * openSettings lists the keys with Object.keys, which sees these fields but not the methods, as
   * those are on the prototype.
   */
  [key: string]: unknown;
  getItem(key: string) {
    return this[key] ?? null;
  }
  setItem(key: string, text: string) {
    this[key] = text;
  }
  removeItem(key: string) {
    delete this[key];
  }
}

const KEYS = "keys";
const NUMBER = `${KEYS}:number`;

/** A user's browser and data folder; each start opens them anew. */
function setUp() {
  const copies = new Map<string, string>();
  const user = {
    browser: new PlayedStorage(),
    copies,
    host: {
      keep: vi.fn(async (name: string, bytes: Uint8Array) => void copies.set(name, new TextDecoder().decode(bytes))),
      read: async () => null,
    },
    start: (kept = copies.get("settings")) => openSettings(user.browser as unknown as Storage, user.host, kept),
    async save(text: string, key = KEYS) {
      const settings = user.start();
      settings.setItem(key, text);
      await settings.kept();
    },
    async read() {
      const settings = user.start();
      const text = settings.getItem(KEYS);
      await settings.kept();
      return text;
    },
  };
  return user;
}

beforeEach(() => void vi.spyOn(console, "error").mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

type User = ReturnType<typeof setUp>;
const older = (text: string, number?: string) => Object.assign(new PlayedStorage(), { [KEYS]: text, [NUMBER]: number });

test.each<[string, string, (user: User) => unknown]>([
  ["the browser lost everything", "new", (user) => Object.assign(user, { browser: new PlayedStorage() })],
  ["it lost the text alone", "new", ({ browser }) => browser.removeItem(KEYS)],
  ["it lost the number alone", "new", (user) => Object.assign(user, { browser: older("old") })],
  ["it died before it wrote", "new", (user) => Object.assign(user, { browser: older("old", "1") })],
  [
    "its text is damaged",
    '{"a":1}',
    async ({ browser, save }) => {
      await save('{"a":1}');
      // Number 3 still stands beside it, so only the failed parse gives the damage away. "new"
      // would not do here, since it isn't JSON either.
      browser[KEYS] = '{"a":';
    },
  ],
  ["a program without copies wrote last", "newer", ({ browser }) => browser.setItem(KEYS, "newer")],
  [
    "the copy could not be written",
    "newer",
    async ({ host, start }) => {
      // One write fails: the browser then has number 3 and the copy still 2. kept() would ask for
      // a further write, hence the wait for the error.
      host.keep.mockRejectedValueOnce(new Error("ENOSPC"));
      start().setItem(KEYS, "newer");
      await vi.waitFor(() => expect(console.error).toHaveBeenCalled());
    },
  ],
  [
    "the browser had no room",
    "newer",
    async ({ browser, save }) => {
      // The throw comes before the number is stored, so the browser stays at 2 while the copy has
      // 3.
      vi.spyOn(browser, "setItem").mockImplementationOnce(() => {
        throw new Error("QuotaExceededError");
      });
      await save("newer");
    },
  ],
  ["the copy is gone", "new", ({ copies }) => copies.clear()],
  ["the copy is damaged", "new", ({ copies }) => copies.set("settings", "{")],
])("the newest text is there, and in both places, after %s", async (_, expected, happens) => {
  const user = setUp();
  await user.save("old");
  await user.save("new");
  await happens(user);
  expect(await user.read()).toBe(expected);
  user.browser = new PlayedStorage();
  expect(await user.read(), "by the copy").toBe(expected);
  user.copies.clear();
  expect(await user.read(), "by the browser").toBe(expected);
});

test("a page that is loaded anew writes nothing older over the copy that it began with", async () => {
  const user = setUp();
  await user.save("old");
  const began = user.copies.get("settings");
  await user.save("new");
  await user.save("light", "theme");
  // Opening reads the browser's numbered texts first, so the entries from the old copy catch up
  // before the next change writes them all.
  const settings = user.start(began);
  settings.setItem("language", "en-US");
  await settings.kept();
  user.browser = new PlayedStorage();
  expect(["theme", "language", KEYS].map(user.start().getItem)).toEqual(["light", "en-US", "new"]);

  await user.save("old");
  const again = user.start(began);
  again.setItem("language", "zh-CN");
  await again.kept();
  // Both sides said "old" at that start, and the entry's number had to rise from 1 to the
  // browser's 3; otherwise this "new" with 2 would count as newer.
  user.browser = older("new", "2");
  expect(await user.read(), "changed to and fro").toBe("old");
});

test("a damaged copy is put aside, and what was removed stays removed", async () => {
  const user = setUp();
  user.copies.set("settings", "{");
  await user.save("mine");
  expect(user.copies.get("settings-damaged")).toBe("{");

  const settings = user.start();
  settings.removeItem(KEYS);
  await settings.kept();
  // The removal is kept as an entry with number 2 and no text, so this "mine" with 1 is behind.
  user.browser = older("mine", "1");
  expect(await user.read()).toBeNull();
});
