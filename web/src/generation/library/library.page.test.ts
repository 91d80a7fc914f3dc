import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { LibraryAssetChange, LibraryAssetRecord, LibraryAssetWriteInput } from "../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { appState } from "../../lib/storage/page-database.ts";
import { getImageBlob, uploadImage } from "../../project/media/image-store.ts";
import { LIBRARY_STORE_KEY, registerStorageReferences } from "../../project/media/storage-references.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { NewAssetLibraryEntry } from "./asset-entry.ts";
import { useAssetLibraryStore } from "./asset-library-store.ts";
import { listLibraryAssets, readLibraryAssetUrl, resyncLibraryAsset, saveToLibraryAsset } from "./library-assets.ts";

const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
const library = () => useAssetLibraryStore.getState();
const text: NewAssetLibraryEntry = { kind: "text", title: "t", tags: [], coverUrl: "", data: { content: "c" } };

beforeEach(async () => {
  await vi.waitFor(() => expect(library().hydrated && useProjectStore.getState().hydrated).toBe(true));
  useProjectStore.setState({ hydrationStatus: "success", projects: [] });
  library().replaceAssets([]);
});
afterEach(() => {
  delete window.lumavane;
});

test("the newest entry comes first, and only entries of library files keep their id", () => {
  const storageRef = { backend: "library-file", assetId: "A", relativePath: "texts/a", revision: 1 } as const;
  const mirrored = { ...text, id: "A", metadata: { storageRef } };
  const own = library().addAsset({ ...text, id: "B" });
  expect(own).toMatch(/^[\w-]{21}$/);
  expect([library().addAsset(mirrored), library().addAsset({ ...mirrored, title: "later" })]).toEqual(["A", "A"]);
  expect(library().assets.map(({ id, title }) => [id, title])).toEqual([
    ["A", "t"],
    [own, "t"],
  ]);
});

test("pictures inside an older list move into the image store, and a broken entry costs only itself", async () => {
  const image = { kind: "image", title: "", tags: [], coverUrl: PIXEL, data: { dataUrl: PIXEL, width: 1, height: 1 } };
  const assets = [{ ...image, id: "old" }, { ...image, id: "bad", data: { dataUrl: "data:image/png;base64,x" } }, null];
  await appState.set(LIBRARY_STORE_KEY, JSON.stringify({ state: { assets }, version: 0 }));
  vi.spyOn(console, "error").mockImplementation(() => {});
  library().replaceAssets([]);
  await vi.waitFor(async () => expect(await appState.get(LIBRARY_STORE_KEY)).toContain('"assets":[]'));
  await appState.set(LIBRARY_STORE_KEY, JSON.stringify({ state: { assets }, version: 0 }));
  await useAssetLibraryStore.persist.rehydrate();
  const [old, bad] = library().assets;
  expect(old).toMatchObject({ coverUrl: expect.stringMatching(/^blob:/), data: { storageKey: expect.anything() } });
  expect(bad).toEqual(assets[1]);
  vi.restoreAllMocks();
});

test("a picture outlives the deletion of one of its two projects, and whatever isn't known yet keeps it", async () => {
  const stored = await uploadImage(PIXEL);
  const key = stored.storageKey as string;
  const project = (id: string) =>
    ({ id, title: id, canvases: [{ nodes: [{ metadata: { storageKey: key } }] }] }) as never;
  useProjectStore.setState({ projects: [project("a"), project("b")] });
  const deleted = async (id: string) => {
    useProjectStore.getState().deleteProjects([id]);
    library().cleanupImages();
    await new Promise((resolve) => setTimeout(resolve, 100));
    return (await getImageBlob(key)) === null;
  };
  expect(await deleted("a")).toBe(false);
  useProjectStore.setState({ hydrationStatus: "degraded" });
  expect(await deleted("b")).toBe(false);
  useProjectStore.setState({ hydrationStatus: "success" });
  const off = registerStorageReferences("late", () => undefined);
  expect(await deleted("b")).toBe(false);
  off();
  // The list that the page once kept itself was not moved into the desktop's library yet.
  const list = async () => ({ ok: true, value: { assets: [] } });
  window.lumavane = { libraryAssets: { list } } as unknown as LumavaneBridge;
  expect(await deleted("b")).toBe(false);
  delete window.lumavane;
  await expect.poll(() => deleted("b"), { timeout: 20_000 }).toBe(true);
});

test("on the desktop the library's files are saved, listed newest first and followed", async () => {
  await expect(saveToLibraryAsset(new Blob(["x"]), { title: "" })).rejects.toThrow("素材库不可用");
  const assets: LibraryAssetRecord[] = [];
  const writes: LibraryAssetWriteInput[] = [];
  const files = new Map<string, Uint8Array>();
  let emit: (event: LibraryAssetChange) => void = () => {};
  const read = vi.fn(async ({ ref }: { ref: { assetId: string } }) => {
    const record = assets.find(({ assetId }) => assetId === ref.assetId);
    return { ok: true, value: { record, bytes: files.get(ref.assetId) } };
  });
  const bridge = {
    list: async () => ({ ok: true, value: { assets } }),
    async write(input: LibraryAssetWriteInput) {
      writes.push(input);
      const { title, tags = [], mimeType, bytes, createdAt = "" } = input;
      const kind = mimeType.startsWith("text/") ? "text" : mimeType.startsWith("image/") ? "image" : "other";
      const assetId = `l${writes.length}`;
      const record = { assetId, kind, title, tags, mimeType, bytes: bytes.length, createdAt, revision: 1 };
      files.set(assetId, bytes);
      assets.push(record as unknown as LibraryAssetRecord);
      return { ok: true, value: { record } };
    },
    read,
    onChanged: (listener: typeof emit) => {
      emit = listener;
      return () => {};
    },
  };
  window.lumavane = { libraryAssets: bridge } as unknown as LumavaneBridge;

  const pixel = await (await fetch(PIXEL)).blob();
  const saved = await saveToLibraryAsset(pixel, { title: "Dot", createdAt: "2020" });
  expect(saved).toMatchObject({ kind: "image", title: "Dot", data: { width: 1, height: 1, bytes: pixel.size } });
  expect(read).not.toHaveBeenCalled();
  await saveToLibraryAsset(new Blob(["# Hi"], { type: "text/markdown;charset=utf-8" }), {
    title: "N",
    createdAt: "2021",
  });
  await expect(saveToLibraryAsset(new Blob(["x"]), { title: "" })).rejects.toThrow("素材库不支持该素材类型");
  expect(writes.map(({ name }) => name)).toEqual(["Dot.gif", "N.md", "asset.bin"]);
  expect(await listLibraryAssets()).toMatchObject([{ data: { content: "# Hi" } }, { title: "Dot" }]);

  const ref = { backend: "library-file", assetId: "l1", relativePath: "", revision: 1 } as const;
  emit({ type: "missing", ref });
  expect(await readLibraryAssetUrl(ref, "gone")).toBe("gone");
  emit({ type: "changed", record: assets[0] as LibraryAssetRecord });
  expect(await readLibraryAssetUrl(ref)).toMatch(/^blob:/);
  await resyncLibraryAsset("l1");
  expect(library().assets.map(({ id }) => id)).toEqual(["l1"]);
  assets.shift();
  await resyncLibraryAsset("l1");
  expect(library().assets).toEqual([]);
});
