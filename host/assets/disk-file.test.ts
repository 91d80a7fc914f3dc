/*
 * Checks `diskFile` on real files in a temporary folder: its blob must give the bytes as they were
 * when the file was found, or fail. Each test lays the same content anew, then replaces, changes
 * or removes the file after it was found, in part while its pieces are coming out.
 */
import { appendFile, mkdtemp, rename, rm, truncate, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { diskFile } from "./disk-file.ts";

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "lumavane-disk-file-"));
});
afterAll(() => rm(folder, { recursive: true }));

const FILM = new Uint8Array(5_000_001).map((_, index) => index % 251);
async function lay(name: string): Promise<string> {
  const path = join(folder, name);
  await writeFile(path, FILM);
  // A date long past makes any later write show in the modification time, which is all that
  // differs when the new content has the same size.
  await utimes(path, 1, 1);
  return path;
}

test("gives a whole file, also when another takes its place meanwhile", async () => {
  const path = await lay("film");
  const file = await diskFile(path);
  expect(file.size).toBe(FILM.length);
  expect(Buffer.compare(new Uint8Array(await file.arrayBuffer()), FILM)).toBe(0);
  const received: Uint8Array[] = [];
  for await (const piece of file.stream()) {
    // `push` returns the new length, so the swap happens once, after the first piece. The open
    // handle goes on reading the old file.
    if (received.push(piece) === 1) await rename(await lay("other"), path);
  }
  expect(Buffer.compare(Buffer.concat(received), FILM)).toBe(0);
});

test.each([
  ["is written to", (path: string) => writeFile(path, FILM.toReversed(), { flag: "r+" })],
  ["grows", (path: string) => appendFile(path, "more")],
  ["is cut", (path: string) => truncate(path, 2_500_000)],
])("never gives all of a file that %s while it is read", async (_, change) => {
  const path = await lay("changing");
  let length = 0;
  const reading = (async () => {
    for await (const piece of (await diskFile(path)).stream()) {
      if (length === 0) await change(path);
      length += piece.length;
    }
  })();
  await expect(reading).rejects.toThrow("The file");
  expect(length).toBeLessThan(FILM.length);
});

test("a file that has gone is told, not given as an empty one", async () => {
  const path = await lay("gone");
  const file = await diskFile(path);
  await rm(path);
  await expect(file.arrayBuffer()).rejects.toThrow("ENOENT");
  await expect(diskFile(path)).rejects.toThrow("ENOENT");
});
