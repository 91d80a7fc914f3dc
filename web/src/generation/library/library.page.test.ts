/*
 * Runs the library list against the real page stores, with the desktop host played in memory by
 * `playLibrary`. The first tests cover the page's own list: ids, restoring of old entries and the
 * cleanup of unused pictures. The later ones put a bridge on `window.lumavane` and check saving,
 * following and the move of an old list. The stores are shared by all tests, so each starts from
 * empty lists, and the bridge is taken away after each.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { LibraryAssetChange, LibraryAssetRecord, LibraryAssetWriteInput } from "../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { appState } from "../../lib/storage/page-database.ts";
import { getImageBlob, uploadImage } from "../../project/media/image-store.ts";
import { LIBRARY_STORE_KEY, registerStorageReferences } from "../../project/media/storage-references.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { NewAssetLibraryEntry } from "./asset-entry.ts";
import { useAssetLibraryStore } from "./asset-library-store.ts";
import { followLibrary, refreshLibrary } from "./follow-library.ts";
import { saveToLibraryAsset } from "./library-assets.ts";
import { moveOldLibrary } from "./old-library.ts";

const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
const library = () => useAssetLibraryStore.getState();
const text: NewAssetLibraryEntry = { kind: "text", title: "t", tags: [], coverUrl: "", data: { content: "c" } };

beforeEach(async () => {
  // Both stores load on their own time; a list set before that could be overwritten by what they
  // load.
  await vi.waitFor(() => expect(library().hydrated && useProjectStore.getState().hydrated).toBe(true));
  useProjectStore.setState({ hydrationStatus: "success", projects: [] });
  library().replaceAssets([]);
});
afterEach(() => {
  // Code under test takes the presence of the bridge for being on the desktop, so it must not leak
  // into the next test.
  delete window.lumavane;
});

test("the newest entry comes first, and only entries of library files keep their id", () => {
  const storageRef = { backend: "library-file", assetId: "A", relativePath: "texts/a", revision: 1 } as const;
  const mirrored = { ...text, id: "A", metadata: { storageRef } };
  const own = library().addAsset({ ...text, id: "B" });
  // The given id "B" is replaced by a new one of 21 characters, since this entry has no
  // `storageRef` to a library file.
  expect(own).toMatch(/^[\w-]{21}$/);
  // Adding "A" a second time returns the same id but changes nothing: the list below still has the
  // title "t", not "later".
  expect([library().addAsset(mirrored), library().addAsset({ ...mirrored, title: "later" })]).toEqual(["A", "A"]);
  expect(library().assets.map(({ id, title }) => [id, title])).toEqual([
    ["A", "t"],
    [own, "t"],
  ]);
});

test("pictures inside an older list move into the image store, and a broken entry costs only itself", async () => {
  const image = { kind: "image", title: "", tags: [], coverUrl: PIXEL, data: { dataUrl: PIXEL, width: 1, height: 1 } };
  // The second entry holds data that can't be read as a picture, the third is no entry at all;
  // neither may stop the first from being restored.
  const assets = [{ ...image, id: "old" }, { ...image, id: "bad", data: { dataUrl: "data:image/png;base64,x" } }, null];
  // A filled list goes in first, so that the wait below can end only when the store's own write of
  // the empty list has arrived.
  await appState.set(LIBRARY_STORE_KEY, JSON.stringify({ state: { assets }, version: 0 }));
  vi.spyOn(console, "error").mockImplementation(() => {});
  library().replaceAssets([]);
  await vi.waitFor(async () => expect(await appState.get(LIBRARY_STORE_KEY)).toContain('"assets":[]'));
  // By now no write of the store is pending that could replace this list before it is read back.
  await appState.set(LIBRARY_STORE_KEY, JSON.stringify({ state: { assets }, version: 0 }));
  await useAssetLibraryStore.persist.rehydrate();
  const [old, bad] = library().assets;
  expect(old).toMatchObject({ coverUrl: expect.stringMatching(/^blob:/), data: { storageKey: expect.anything() } });
  // The broken entry comes back just as it was stored, its cover included.
  expect(bad).toEqual(assets[1]);
  vi.restoreAllMocks();
});

test("a picture outlives the deletion of one of its two projects, and whatever isn't known yet keeps it", async () => {
  const stored = await uploadImage(PIXEL);
  const key = stored.storageKey as string;
  // Just enough of a project for the search for references: one canvas with one node that names
  // the picture's key.
  const project = (id: string) =>
    ({ id, title: id, canvases: [{ nodes: [{ metadata: { storageKey: key } }] }] }) as never;
  useProjectStore.setState({ projects: [project("a"), project("b")] });
  // Deletes a project, starts the cleanup and tells whether the picture is gone. The cleanup hands
  // back nothing to wait for here, hence the pause.
  const deleted = async (id: string) => {
    useProjectStore.getState().deleteProjects([id]);
    library().cleanupImages();
    await new Promise((resolve) => setTimeout(resolve, 100));
    return (await getImageBlob(key)) === null;
  };
  expect(await deleted("a")).toBe(false);
  // The projects did not load fully, so a missing reference proves nothing and the picture has to
  // stay.
  useProjectStore.setState({ hydrationStatus: "degraded" });
  expect(await deleted("b")).toBe(false);
  useProjectStore.setState({ hydrationStatus: "success" });
  // A source of references that answers undefined doesn't know its keys yet, which also holds the
  // cleanup back until `off()`.
  const off = registerStorageReferences("late", () => undefined);
  expect(await deleted("b")).toBe(false);
  off();
  // The list that the page once kept itself was not moved into the desktop's library yet.
  const list = async () => ({ ok: true, value: { assets: [] } });
  window.lumavane = { libraryAssets: { list } } as unknown as LumavaneBridge;
  expect(await deleted("b")).toBe(false);
  delete window.lumavane;
  // Nothing is uncertain any more. Each poll starts the cleanup anew, so it may take several
  // rounds until the picture goes.
  await expect.poll(() => deleted("b"), { timeout: 20_000 }).toBe(true);
});

/** The host's library with its files in memory. */
function playLibrary() {
  const assets: LibraryAssetRecord[] = [];
  const writes: LibraryAssetWriteInput[] = [];
  const listeners = new Set<(event: LibraryAssetChange) => void>();
  let legacyMigratedAt: string | undefined;
  const read = vi.fn();
  const emit = (event: LibraryAssetChange) => {
    for (const listener of listeners) listener(event);
  };
  const bridge = {
    // The array is copied, so a listing already handed out doesn't change when a test edits
    // `assets`.
    list: async () => ({ ok: true, value: { assets: [...assets], legacyMigratedAt } }),
    async write(input: LibraryAssetWriteInput) {
      writes.push(input);
      // The input was pushed just before, so the first write without an id gets "l1", the second
      // "l2".
      const { title, tags = [], mimeType, bytes, createdAt = "", assetId = `l${writes.length}` } = input;
      // "other" stands for a kind that the page doesn't show; `entryOfRecord` gives nothing for
      // it.
      const kind = mimeType.startsWith("text/") ? "text" : mimeType.startsWith("image/") ? "image" : "other";
      const record = {
        assetId,
        kind,
        title,
        tags,
        mimeType,
        bytes: (bytes as Uint8Array).length,
        createdAt,
        revision: 1,
      };
      assets.push(record as unknown as LibraryAssetRecord);
      emit({ type: "changed", record: record as unknown as LibraryAssetRecord });
      return { ok: true, value: { record } };
    },
    read,
    async markLegacyMigrated() {
      legacyMigratedAt = "now";
      return { ok: true, value: true };
    },
    onChanged(listener: (event: LibraryAssetChange) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  window.lumavane = { libraryAssets: bridge } as unknown as LumavaneBridge;
  return { assets, writes, read, emit, isMarked: () => legacyMigratedAt !== undefined };
}

test("on the desktop the list is filled and followed without reading a file", async () => {
  // No bridge is there yet, so saving must fail before anything is written.
  await expect(saveToLibraryAsset(new Blob(["x"]), { title: "" })).rejects.toThrow("素材库不可用");
  const { assets, writes, read, emit } = playLibrary();
  const pixel = await (await fetch(PIXEL)).blob();
  const saved = await saveToLibraryAsset(pixel, { title: "Dot", createdAt: "2020" });
  expect(saved).toMatchObject({
    kind: "image",
    title: "Dot",
    data: { assetRef: { assetId: "l1" }, bytes: pixel.size },
  });
  const note = new Blob(["# Hi"], { type: "text/markdown;charset=utf-8" });
  await saveToLibraryAsset(note, { title: "N", createdAt: "2021" });
  await expect(saveToLibraryAsset(new Blob(["x"]), { title: "" })).rejects.toThrow("素材库不支持该素材类型");
  // A File would keep its name; these plain blobs get title plus extension. The empty title
  // becomes "asset", and the missing type ends in ".bin". The third was written as well, though
  // its kind was then refused.
  expect(writes.map(({ name }) => name)).toEqual(["Dot.gif", "N.md", "asset.bin"]);

  const stop = followLibrary(() => {});
  const titles = () => library().assets.map(({ title }) => title);
  // "N" is from 2021 and "Dot" from 2020, so the newer leads. The third record is left out because
  // of its kind.
  await expect.poll(titles).toEqual(["N", "Dot"]);
  const [, dot] = library().assets;
  // Index 1 is the note here, in order of writing, while the page's list has it first.
  assets[1] = { ...(assets[1] as LibraryAssetRecord), title: "Notes", revision: 2 };
  emit({ type: "changed", record: assets[1] });
  await expect.poll(titles).toEqual(["Notes", "Dot"]);
  // The very same object, not just an equal one: an unchanged entry must not be drawn again.
  expect(library().assets[1]).toBe(dot);
  // Only the record of the kind that isn't shown remains, so the page's list ends up empty.
  assets.splice(0, 2);
  await refreshLibrary();
  expect(titles()).toEqual([]);
  expect(read).not.toHaveBeenCalled();
  stop();
});

test("an old list moves once; what can't be read or written now is tried again, and holds up nothing", async () => {
  const { storageKey } = await uploadImage(PIXEL);
  // Four of these can be moved. The audio entry and the null are filtered out before counting and
  // appear in no number below.
  const entries = [
    { id: "p", kind: "image", title: "Pixel", tags: ["a", 1], data: { storageKey }, createdAt: "2019" },
    { id: "full", kind: "text", title: "Refused", data: { content: "x" } },
    { id: "n", kind: "text", title: "Notes", data: { content: "# Hi" } },
    { id: "lost", kind: "image", title: "", data: { storageKey: "image:lost" } },
    { id: "sound", kind: "audio", data: {} },
    null,
  ];
  await appState.set(LIBRARY_STORE_KEY, JSON.stringify({ state: { assets: entries }, version: 0 }));
  const { assets, writes, isMarked } = playLibrary();
  vi.spyOn(console, "error").mockImplementation(() => {});
  const storedFiles = IDBObjectStore.prototype.get;
  // Only the store of the pictures fails; the old list itself lies elsewhere and must stay
  // readable. A plain function is needed, as `this` tells which store is asked.
  const reading = vi.spyOn(IDBObjectStore.prototype, "get").mockImplementation(function (this: IDBObjectStore, key) {
    if (this.name === "image_files") throw new DOMException("disk", "UnknownError");
    return storedFiles.call(this, key);
  });
  const bridge = window.lumavane?.libraryAssets as LumavaneBridge["libraryAssets"];
  // The refusal hits the first write that is reached. "p" fails earlier, while being read, so it
  // is "full" that gets it.
  vi.spyOn(bridge, "write").mockResolvedValueOnce({ ok: false, error: "disk full" });
  // "n" is moved; "p" and "lost" can't be read and "full" is refused, which makes three failures
  // and leaves the list unmarked.
  expect(await moveOldLibrary(assets)).toEqual({ migrated: 1, missing: 0, failed: 3 });
  expect(isMarked()).toBe(false);
  reading.mockRestore();
  // `assets` now holds "n", which is therefore skipped. "p" and "full" go through, and "lost" can
  // be looked up at last and counts as missing, which doesn't prevent the mark.
  expect(await moveOldLibrary(assets)).toEqual({ migrated: 2, missing: 1, failed: 0 });
  expect(isMarked()).toBe(true);
  // "n" comes first as the only one written in the first round. The number among the tags of "p"
  // has been dropped.
  expect(writes).toMatchObject([
    { assetId: "n", name: "Notes.md", mimeType: "text/markdown", title: "Notes" },
    { assetId: "p", name: "Pixel.gif", mimeType: "image/gif", tags: ["a"], createdAt: "2019" },
    { assetId: "full" },
  ]);
  vi.restoreAllMocks();
  await appState.remove(LIBRARY_STORE_KEY);
});
