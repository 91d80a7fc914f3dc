/*
 * Runs the library store on real temporary folders and checks what lies on disk, what is listed
 * and what listeners are told. `open` makes a store over a new folder, or a second one over a
 * folder in use, which plays the part of a restart. Stores are collected as they are opened and
 * closed after each test, so that no watcher outlives it.
 */
import { mkdtemp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import type { LibraryAssetChange } from "#lib/assets/records.ts";
import { createLibraryAssetStore, type LibraryAssetStore } from "./library-store.ts";

const opened: LibraryAssetStore[] = [];
// `splice(0)` empties the list while handing it over, so no store is closed again after the next
// test.
afterEach(() => Promise.all(opened.splice(0).map((store) => store.close())));

async function open(root?: string) {
  // The library itself doesn't exist yet, so the store has to create it. The folder around it has
  // room for files to import from outside the library.
  const folder = root ?? join(await mkdtemp(join(tmpdir(), "library-")), "library");
  const store = createLibraryAssetStore({ root: folder });
  opened.push(store);
  return { store, folder };
}
const note = { name: "Notes.md", mimeType: "text/markdown", title: "Notes", bytes: new TextEncoder().encode("# Hi") };

test("a saved text lies among the texts and is listed after a restart; once removed it is gone", async () => {
  const { store, folder } = await open();
  expect(await store.list()).toEqual({ assets: [] });
  const { record, ref } = await store.write({
    ...note,
    note: "",
    assetId: "../a b",
    createdAt: "2020-01-01T00:00:00.000Z",
  });
  // Of the id "../a b" only "ab" gets into the file name, so an id can't lead out of the folder.
  // The record and its ref are still found by the full id.
  expect(record).toMatchObject({ relativePath: "texts/Notes--ab.md", tags: [], createdAt: "2020-01-01T00:00:00.000Z" });
  expect(record).not.toHaveProperty("note");
  // Without `updatedAt` the store doesn't look for a record to replace, so an id that is taken is
  // refused.
  await expect(store.write({ ...note, assetId: "../a b" })).rejects.toThrow("资产 id 冲突，拒绝覆盖：../a b");

  const { store: later } = await open(folder);
  expect(await later.list()).toEqual({ assets: [record] });
  expect((await later.read({ ref })).bytes).toEqual(Buffer.from("# Hi"));
  await expect(later.read({ ref: { ...ref, relativePath: "texts/x" } })).rejects.toThrow("素材路径不匹配：texts/x");
  await later.remove(ref.assetId);
  await expect(readFile(join(folder, ref.relativePath))).rejects.toThrow("ENOENT");
  await expect(later.remove(ref.assetId)).rejects.toThrow("不在素材索引中：");
});

test("an asset that another machine changed later takes the place of the one here, at the same path", async () => {
  const { store, folder } = await open();
  const day = (n: number) => `2020-01-0${n}T00:00:00.000Z`;
  const { record } = await store.write({ ...note, assetId: "a", updatedAt: day(2) });
  const newer = { ...note, name: "Other.md", title: "Newer", bytes: new TextEncoder().encode("# Newer"), assetId: "a" };
  // The record here is of day 2. Day 1 is older and ends as a conflict of ids; day 3 below is
  // later and replaces it.
  await expect(store.write({ ...newer, updatedAt: day(1) })).rejects.toThrow("资产 id 冲突，拒绝覆盖：a");
  const { relativePath } = record;
  const replaced = await store.write({ ...newer, updatedAt: day(3) });
  // The path still comes from "Notes.md", although the newer asset is called "Other.md": refs to
  // the path stay good.
  expect(replaced.record).toMatchObject({ title: "Newer", relativePath, revision: 2, updatedAt: day(3) });
  expect(await store.list()).toEqual({ assets: [replaced.record] });
  expect(await readFile(join(folder, relativePath), "utf8")).toBe("# Newer");
});

test("what a file is comes from its type when it is written, and from its name when it is copied", async () => {
  const { store, folder } = await open();
  const written = await store.write({ ...note, name: "a.mp3", mimeType: "audio/mpeg" });
  expect(written.record).toMatchObject({ kind: "audio", relativePath: expect.stringMatching(/^audio\//) });
  const copied = async (name: string) => {
    await writeFile(join(folder, "..", name), name);
    return (await store.importPath({ sourcePath: join(folder, "..", name), title: "" })).record;
  };
  // With no type given, the kind is judged by the name alone and the type is looked up apart from
  // it. So "a.mp3" is of kind "other" with an audio type, and "b.jpeg" is an image with the
  // general type.
  expect(await copied("a.mp3")).toMatchObject({ kind: "other", mimeType: "audio/mpeg", originalName: "a.mp3" });
  expect(await copied("b.jpeg")).toMatchObject({ kind: "image", mimeType: "application/octet-stream" });
});

test("the move of an older list is marked once; a library of another scope is left alone", async () => {
  const { store, folder } = await open();
  await store.markLegacyMigrated();
  const marked = await store.list();
  await store.markLegacyMigrated();
  expect(await store.list()).toEqual(marked);
  expect(marked).toEqual({ assets: [], legacyMigratedAt: expect.any(String) });

  const path = join(folder, ".lumavane/assets.json");
  await writeFile(path, '{"app":"lumavane","version":1,"assets":[]}');
  for (const call of [() => store.list(), () => store.write(note), () => store.markLegacyMigrated()]) {
    await expect(call()).rejects.toThrow(`素材索引版本不受支持，拒绝覆盖：${path}`);
  }
  // A list that the store refuses must stay as it was, to the byte, after reading and writing
  // calls alike.
  expect(await readFile(path, "utf8")).toBe('{"app":"lumavane","version":1,"assets":[]}');
});

test("a new file is told once, an edit from outside as a new revision, a removal not at all", async () => {
  const { store, folder } = await open();
  const events: LibraryAssetChange[] = [];
  await store.watch((event) => events.push(event));
  // Longer than the 100 ms for which the watcher lets a file rest, so a second notice of the same
  // write would have come by then.
  const quiet = () => new Promise((resolve) => setTimeout(resolve, 300));
  const { record, ref } = await store.write(note);
  await quiet();
  expect(events.splice(0)).toEqual([{ type: "changed", record }]);

  // Written at the top of the library, where changes aren't followed, then renamed into place: the
  // new content appears in one step.
  await writeFile(join(folder, "edited"), "edited");
  await rename(join(folder, "edited"), join(folder, ref.relativePath));
  await vi.waitFor(() => expect(events).toMatchObject([{ type: "changed", record: { revision: 2, bytes: 6 } }]));
  events.splice(0);
  await rm(join(folder, ref.relativePath));
  await vi.waitFor(() => expect(events).toMatchObject([{ type: "missing", ref: { assetId: ref.assetId } }]));
  events.splice(0);
  // Removing an asset whose file has gone already succeeds, and sends no event.
  await store.remove(ref.assetId);
  await quiet();
  expect(events).toEqual([]);
});
