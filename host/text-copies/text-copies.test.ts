/*
 * Runs the text copies against a fake shell and a real temporary folder, asking through the page's
 * own channel. Calling start again on the same folder plays the next start of the program, so what
 * one run wrote is what the next must find. Each test gets a folder of its own, removed
 * afterwards.
 */
import { mkdir, mkdtemp, readdir, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createHostContext } from "../context.ts";
import { createFakeShell } from "../shell/fake.ts";
import { startTextCopies } from "./start.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "lumavane-copies-"));
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * The window comes after startTextCopies, whose handlers are on the door by then. The result joins
 * the page's ask with settings and stop.
 */
async function start() {
  const shell = createFakeShell({ userDataDir: folder });
  const host = createHostContext(shell, { env: {}, platform: "linux" }, folder);
  const copies = await startTextCopies(host);
  host.windows.createWindow();
  const ask = shell.windows[0]?.page.invoke;
  if (!ask) throw new Error("no window");
  return { ask, ...copies };
}

test("the last copy of each text is there at the next start, whole, also when it came as the program ended", async () => {
  // Two million equal bytes: a file cut short or mixed from two writes would not equal any of
  // them.
  const bytes = (fill: number) => new Uint8Array(2_000_000).fill(fill);

  const { ask, stop } = await start();
  expect(await ask("text-copies:read", "projects")).toBeNull();
  // Nobody waits for these. They share the queue of one name, so the copy with 3 must be the one
  // that stays.
  for (const fill of [1, 2, 3]) void ask("text-copies:keep", "projects", bytes(fill));
  void ask("text-copies:keep", "characters", bytes(9));
  // Lets the calls reach their handlers. stop removes these first and then waits only for writes
  // that have already begun.
  await new Promise((resolve) => setImmediate(resolve));
  await stop();

  const next = await start();
  expect(Buffer.from((await next.ask("text-copies:read", "projects")) as Uint8Array).equals(bytes(3))).toBe(true);
  // The exact list also proves that no staged file was left behind.
  expect((await readdir(join(folder, "copies"))).sort()).toEqual(["characters.json", "projects.json"]);
  // This is where "../other" would lead from the copies folder, so a read that got past the name
  // check would find a real file.
  await writeFile(join(folder, "other.json"), "other");
  for (const name of ["../other", "", "a/b", 1]) {
    await expect(next.ask("text-copies:read", name)).rejects.toThrow("invalid_text_copy");
    await expect(next.ask("text-copies:keep", name, bytes(1))).rejects.toThrow("invalid_text_copy");
  }
  await next.stop();
});

test("settings are there before a page asks, for the user alone, and a copy that can't be read is put aside", async () => {
  const copies = join(folder, "copies");
  const file = join(copies, "settings.json");
  const first = await start();
  expect(first.settings()).toBeUndefined();
  await first.ask("text-copies:keep", "settings", Buffer.from("钥匙"));
  // The first value is the one kept in memory after the write, the second is read from disk by a
  // new start.
  expect([first.settings(), (await start()).settings()]).toEqual(["钥匙", "钥匙"]);
  expect((await stat(file)).mode & 0o777).toBe(0o600);

  // A folder in the file's place makes reading fail with an error other than "missing", so read
  // tries three times, then renames it and frees the name for the next write.
  await rm(file);
  await mkdir(file);
  vi.spyOn(console, "error").mockImplementation(() => {});
  const next = await start();
  expect(next.settings()).toBeUndefined();
  await next.ask("text-copies:keep", "settings", Buffer.from("new"));
  expect((await readdir(copies)).filter((name) => name.startsWith("settings.unreadable"))).toHaveLength(1);
});

test("a database that can't be read is set aside once for each start", async () => {
  const { ask } = await start();
  // The second call comes while the first may still be running and must share its result, although
  // its argument differs.
  const asked = [false, true].map((isOpen) => ask("text-copies:set-database-aside", isOpen));
  expect(await Promise.all(asked)).toEqual(["/aside/1", "/aside/1"]);
});
