/*
 * Runs the image and media stores against real page storage, with fetch, image loading and the
 * desktop bridge replaced where a case needs a certain failure. The cases follow a medium from
 * upload through lease, placement and discard to clean-up, and check after failures that no stored
 * blob is left or lost. Most of them compare the complete list of stored keys, so whatever a case
 * writes must be gone before the next one begins.
 */
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { appState, pageStore } from "../../lib/storage/page-database.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import {
  cleanupUnusedImages,
  discardRemoteImage,
  getImageBlob,
  imageToDataUrl,
  markImagesPlaced,
  releaseRemoteImageLease,
  resolveImageUrl,
  setImageBlob,
  uploadImage,
  uploadRemoteImage,
} from "./image-store.ts";
import { KeyedBlobStore } from "./keyed-blob-store.ts";
import { downloadRemoteMedia, uploadMedia, uploadRemoteMedia } from "./media-store.ts";

const images = pageStore<Blob>("image_files");
let picture: Blob;
beforeAll(async () => {
  // A drawn canvas gives a PNG that the browser can really decode, with two different sides so
  // that swapped ones would show.
  const canvas = document.createElement("canvas");
  canvas.width = 3;
  canvas.height = 2;
  picture = await new Promise<Blob>((resolve) => canvas.toBlob((blob) => resolve(blob as Blob)));
});
afterEach(async () => {
  vi.restoreAllMocks();
  for (const key of await images.keys()) await images.remove(key);
});

/**
 * The context of a task that is still running and whose keys nothing refers to; a case overrides
 * just the part it is about.
 */
const run = (change: object = {}) => ({
  signal: new AbortController().signal,
  isActive: () => true,
  isStorageKeyReferenced: () => false,
  ...change,
});

test("a picture is stored with its size, and one that can't be shown is not", async () => {
  const stored = await uploadImage(picture);
  expect(stored).toMatchObject({ width: 3, height: 2, bytes: picture.size, mimeType: "image/png" });
  expect(await resolveImageUrl(stored.storageKey)).toBe(stored.url);
  expect(await imageToDataUrl(stored)).toMatch(/^data:image\/png;base64,/);
  await expect(uploadImage(new Blob(["x"], { type: "image/png" }))).rejects.toThrow(
    translate("common.imageReadFailed"),
  );
  expect(await images.keys()).toEqual([stored.storageKey]);
});

test("a picture that shows but can't be downloaded stays at its address, except for the result of a task", async () => {
  const address = new URL("/picture.png", location.href).href;
  // No real picture is loaded. The event waits for a microtask, so a listener attached right after
  // the address is set still hears it.
  vi.spyOn(HTMLImageElement.prototype, "src", "set").mockImplementation(function (this: HTMLImageElement) {
    Object.defineProperties(this, { naturalWidth: { value: 5 }, naturalHeight: { value: 4 } });
    queueMicrotask(() => this.dispatchEvent(new Event("load")));
  });
  // A rejected fetch stands for an address that pages may show but not read. The plain upload then
  // keeps the address, without a storage key and with 0 bytes.
  const request = vi.spyOn(window, "fetch").mockRejectedValue(new TypeError("Failed to fetch"));
  expect(await uploadImage(address)).toEqual({ url: address, width: 5, height: 4, bytes: 0, mimeType: "" });
  await expect(uploadRemoteImage(address, run())).rejects.toThrow("Failed to fetch");
  // A blob address gets no such fallback, although the picture would load here too.
  await expect(uploadImage("blob:x")).rejects.toThrow("Failed to fetch");
  // A 404 is an answer, not a failed request, so the address is not kept even though the image
  // element reports success.
  request.mockResolvedValue(new Response("no", { status: 404 }));
  await expect(uploadImage(address)).rejects.toMatchObject({ name: "ImageResponseError" });
  await expect(uploadMedia(address)).rejects.toThrow("(404)");
});

test("on the desktop the host downloads what pages may not read, and is told when the task stops", async () => {
  const headers = { "Content-Type": "video/mp4" };
  const reply = { status: 200, headers, bytes: new TextEncoder().encode("film") };
  const request = vi.fn(async (): Promise<object> => reply);
  const abortFetch = vi.fn(async () => {});
  window.lumavane = { agent: { fetch: request, abortFetch } } as unknown as LumavaneBridge;
  const direct = vi.spyOn(window, "fetch").mockImplementation(async () => new Response("direct"));
  const film = "https://media.test/a";

  expect(await downloadRemoteMedia(film)).toMatchObject({ size: 4, type: "video/mp4" });
  const asked = { id: expect.any(String), url: film, method: "GET", responseType: "bytes" };
  expect(request.mock.calls).toEqual([[asked]]);
  // A status from the host is final: the page doesn't try for itself after a 403. It does so only
  // when the host reports an error instead of a reply.
  request.mockResolvedValueOnce({ ...reply, status: 403 });
  await expect(downloadRemoteMedia(film)).rejects.toThrow("Failed to download remote media (403)");
  expect(direct).not.toHaveBeenCalled();
  request.mockResolvedValueOnce({ error: "no way there" });
  expect(await (await downloadRemoteMedia(film)).text()).toBe("direct");
  request.mockResolvedValueOnce({ error: "further inside" });
  // With the third argument given, the host's error is passed on and no direct request follows.
  await expect(downloadRemoteMedia(film, undefined, "https://dav.test")).rejects.toThrow("further inside");

  // This reply never comes, so only the abort can end the download.
  request.mockReturnValueOnce(new Promise(() => {}));
  const stop = new AbortController();
  const stopped = downloadRemoteMedia(film, stop.signal);
  stop.abort(new Error("replaced"));
  await expect(stopped).rejects.toThrow("replaced");
  expect(abortFetch).toHaveBeenCalledTimes(1);
  expect(direct).toHaveBeenCalledTimes(1);
  // Restoring the mocks doesn't undo a plain assignment to window, and later cases must run
  // without the bridge.
  delete window.lumavane;
});

test("a stopped task leaves nothing behind, at whichever step it is stopped", async () => {
  for (let steps = 0; steps < 5; steps += 1) {
    let left = steps;
    // Answers true as often as "steps" says, then false: with 2, the first two checks pass and the
    // third stops the task. The upload must check at least five times, or the last round would
    // succeed and fail the test.
    const context = run({ isActive: () => left-- > 0 });
    await expect(uploadRemoteImage(picture, context)).rejects.toThrow("Remote media task stopped");
    expect(await images.keys()).toEqual([]);
  }
  const stop = new AbortController();
  const upload = uploadRemoteMedia(new Blob(["x"]), "file", run({ signal: stop.signal }));
  stop.abort(new Error("replaced"));
  await expect(upload).rejects.toThrow("replaced");
  expect(await pageStore("media_files").keys()).toEqual([]);
});

test("clean-up spares what is leased, referred to or just stored", async () => {
  // Each name tells what should save that picture; all are stored under keys of their own.
  const [leased, node, source, log, aside, fresh, unused] = await Promise.all([
    uploadRemoteImage(picture, run()),
    ...Array.from({ length: 6 }, () => uploadImage(picture)),
  ]);
  // "fresh" is left out, so only its recent storing protects it. The others lose that protection
  // and need a holder, which "unused" lacks.
  markImagesPlaced([leased, node, source, log, aside, unused]);
  await pageStore("image_generation_logs").set("l", { deep: [{ storageKey: log?.storageKey }] });
  // The closing brace is missing, so this can't be parsed as JSON, yet the key in it must still
  // count.
  await appState.set("other:unreadable", `{"storageKey":"${aside?.storageKey}"`);
  // A value that is no string, in the same store, must not upset the search.
  await pageStore<unknown>("app_state").set("other:record", { models: [] });
  const kept = [leased, node, source, log, aside, fresh].map((stored) => stored?.storageKey).sort();
  const references = [source?.storageKey, "https://pictures.invalid/a.png"];
  await cleanupUnusedImages({ nodes: [{ metadata: { ...node, references } }] });
  expect((await images.keys()).sort()).toEqual(kept);
  expect(await resolveImageUrl(unused?.storageKey, "gone")).toBe("gone");

  releaseRemoteImageLease(leased);
  await discardRemoteImage(leased);
  // Once the lease is released, a discard no longer deletes the picture.
  expect(await getImageBlob(leased.storageKey as string)).not.toBeNull();
  // The clearing after each case covers only the image store, so these records are removed here.
  await Promise.all([
    pageStore("image_generation_logs").remove("l"),
    appState.remove("other:unreadable"),
    appState.remove("other:record"),
  ]);
});

test("what was stored again is not taken away for the one before", async () => {
  const stored = await uploadRemoteImage(picture, run());
  const key = stored.storageKey as string;
  // Not awaited on purpose of the overlap: the write is under way when the older result is
  // discarded, and the newer content has to survive.
  const newer = setImageBlob(key, new Blob(["newer"]));
  await discardRemoteImage(stored);
  await newer;
  expect(await (await getImageBlob(key))?.text()).toBe("newer");
});

test("what can't be taken away is tried again before the next result, unless something refers to it", async () => {
  const blobs = new Map<string, Blob>();
  let failing = true;
  const store = new KeyedBlobStore(
    {
      get: async (key) => blobs.get(key),
      set: async (key, blob) => void blobs.set(key, blob),
      remove: async (key) => {
        if (failing) throw new Error("disk");
        blobs.delete(key);
      },
      keys: async () => [...blobs.keys()],
    },
    "image",
  );
  let calls = 0;
  // True for the first check only, so the task stops after it has begun; the counter is set back
  // for each key.
  const stopping = { ...run(), isActive: () => calls++ === 0 };
  const options = { leased: true, measure: async () => ({}) };
  for (const key of ["a", "b"]) {
    calls = 0;
    await expect(store.store(key, picture, { ...options, context: stopping })).rejects.toMatchObject({
      name: "RemoteMediaCleanupError",
      message: "Remote media task stopped; provisional image cleanup failed: disk",
    });
  }
  failing = false;
  // The retry deletes "a" but finds "b" referred to and keeps it.
  await store.retryFailedCleanups(run({ isStorageKeyReferenced: (key: string) => key === "b" }));
  expect([...blobs.keys()]).toEqual(["b"]);
  // Nothing refers to "b" now, yet it stays: the retry before has taken it off the list of failed
  // clean-ups for good.
  await store.retryFailedCleanups(run());
  expect([...blobs.keys()]).toEqual(["b"]);
});
