/*
 * Runs the whole sync in a browser page against a WebDAV server that is started before the tests
 * are registered. Each test plays another machine: it puts files and a manifest on the server,
 * syncs, and then checks both sides, the page's stores and the manifest read back. Both tests
 * share the server, its folder and the page's storage, so what the first one leaves is still there
 * when the second one syncs.
 */
import { afterAll, expect, test } from "vitest";
import { type BrowserCommands, commands } from "vitest/browser";
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import type { LibraryAssetRecord } from "../../lib/assets/records.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import { getImageBlob, uploadImage } from "../../project/media/image-store.ts";
import type { WebdavDomain } from "../../ui/shared/settings-tables.ts";
import { webdavSync } from "../run/sync.ts";
import { writeManifest } from "../run/write-manifest.ts";
import type { WebdavFileEntry } from "../webdav/manifest.ts";
import { openWebdav } from "../webdav/open.ts";
import { assetOfRecord, fileMedium } from "./saved-assets.ts";

/**
 * These two aren't in the type that vitest gives its commands, hence the cast.
 */
const { startWebdav, stopWebdav } = commands as BrowserCommands & {
  startWebdav(): Promise<{ url: string; username: string; password: string }>;
  stopWebdav(url: string): Promise<void>;
};
const server = await startWebdav();
afterAll(() => stopWebdav(server.url));
const config = { ...server, directory: "site", lastSyncedAt: "" };
const client = openWebdav(config);
/**
 * Each run gets the same config, with an empty lastSyncedAt, so a second run can't lean on a time
 * noted by the first.
 */
const sync = () => webdavSync(config, () => undefined);

async function readManifest(domain: string) {
  const { content } = await client.read(`${domain}/manifest.json`);
  // Without a manifest the text "null" is parsed, so the caller gets null and no syntax error.
  return JSON.parse((await content?.text()) ?? "null");
}
const putManifest = async (domain: WebdavDomain, data: Record<string, unknown>, files: WebdavFileEntry[]) => {
  const blob = await writeManifest(domain, data, files);
  return client.put(`${domain}/manifest.json`, { kind: "page", blob }, "application/json");
};

/**
 * A really encoded PNG, since convertToBlob takes that type when none is given.
 */
async function drawn(colour: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(4, 3);
  const context = canvas.getContext("2d");
  if (context) context.fillStyle = colour;
  context?.fillRect(0, 0, 4, 3);
  return canvas.convertToBlob();
}

/**
 * The asset's id also serves as its hash. The storage key is derived from both, so different ids
 * give different keys.
 */
const recordOf = (assetId: string, kind: LibraryAssetRecord["kind"], mimeType: string): LibraryAssetRecord => ({
  backend: "library-file",
  assetId,
  relativePath: `files/${assetId}`,
  revision: 1,
  originalName: assetId,
  kind,
  mimeType,
  bytes: 0,
  sha256: assetId,
  title: assetId,
  tags: ["blue"],
  createdAt: "2026-01-01T00:00:00.000Z",
  updatedAt: "2026-01-01T00:00:00.000Z",
});

test("a desktop's saved assets are shown on the web site, which sends its own and keeps what it can't show", async () => {
  const sky = await drawn("blue");
  const picture = assetOfRecord(recordOf("sky", "image", "image/png"));
  const assets = [picture, assetOfRecord(recordOf("idea", "text", ""), "# Idea")];
  const song = assetOfRecord(recordOf("song", "audio", "audio/mpeg"));
  // The song borrows the bytes of the picture, as nothing here plays it. The key's colon becomes
  // "_" in the path, which has to lie below assets/files or the entry would be dropped on reading.
  const files = [picture, song].map((asset) => {
    const storageKey = fileMedium(asset)?.key ?? "";
    const path = `assets/files/${storageKey.replace(":", "_")}`;
    return { storageKey, path, mimeType: "image/png", bytes: sky.size };
  });
  for (const { path } of files) await client.put(path, { kind: "page", blob: sky }, "");
  await putManifest("assets", { assets, otherAssets: [song] }, files);

  const { url, storageKey, bytes, mimeType } = await uploadImage(await drawn("red"));
  const data = { dataUrl: url, storageKey, width: 4, height: 3, bytes, mimeType };
  const { addAsset } = useAssetLibraryStore.getState();
  const own = addAsset({ kind: "image", title: "rose", tags: [], coverUrl: url, data });

  // Three assets are rose, sky and idea; the song isn't counted. One upload is the picture of
  // rose, since the files of sky and song are on the server already.
  expect(await sync()).toMatchObject({ assets: 3, uploadedFiles: 1 });
  const [first, second, third] = useAssetLibraryStore.getState().assets;
  expect(first?.id).toBe(own);
  expect(second).toMatchObject({ id: "sky", title: "sky", tags: ["blue"], coverUrl: expect.stringMatching(/^blob:/) });
  // The address answers only if the picture's bytes have reached the page.
  expect((await fetch(second?.coverUrl ?? "")).status).toBe(200);
  expect(third).toMatchObject({ id: "idea", data: { content: "# Idea" } });

  const sent = await readManifest("assets");
  // A blob: address means nothing outside the browser that made it, so storage keys must travel in
  // its place.
  expect(JSON.stringify(sent)).not.toContain("blob:");
  expect(sent.data).toEqual({ assets: [expect.objectContaining({ id: own }), ...assets], otherAssets: [song] });
  expect(sent.files).toHaveLength(3);
  // With nothing changed, a second run must send no file and leave the lists equal, or machines
  // would keep rewriting each other's manifest.
  expect(await sync()).toMatchObject({ uploadedFiles: 0 });
  expect((await readManifest("assets")).data).toEqual(sent.data);
});

test("old generation logs are put beside those that are here, with their pictures", async () => {
  const logs = pageStore<unknown>("image_generation_logs");
  const log = (id: unknown, createdAt: number, more: object = {}) => ({ id, createdAt, ...more });
  // Here a is newer than the remote one (2 against 1) and b is older (1 against 3), so the merge
  // has to choose differently for each.
  await logs.set("a", log("a", 2));
  await logs.set("b", log("b", 1));
  await logs.set("odd", "of an older version");
  // The prefix "image:" decides that the file goes to the image store, where getImageBlob looks
  // for it below.
  const storageKey = `image:${"x".repeat(21)}`;
  const path = "image-workbench/files/x.png";
  await client.put(path, { kind: "page", blob: await drawn("green") }, "");
  const remote = [log("a", 1), log("b", 3), log("c", 4, { images: [{ storageKey }] }), log(7, 5)];
  const bytes = (await drawn("green")).size;
  await putManifest("image-workbench", { logs: remote }, [{ storageKey, path, mimeType: "image/png", bytes }]);

  // Counted are a, b and c; the log whose id is the number 7 is not.
  expect(await sync()).toMatchObject({ imageLogs: 3, videoLogs: 0 });
  const kept = await Promise.all(["a", "b", "c", "odd"].map((key) => logs.get(key)));
  expect(kept).toEqual([log("a", 2), remote[1], remote[2], "of an older version"]);
  // Four keys are a, b, c and odd, so the log with the id 7 wasn't stored.
  expect(await logs.keys()).toHaveLength(4);
  expect((await getImageBlob(storageKey))?.size).toBe(bytes);
  // That log still goes back to the server unchanged, while the odd local value stays at home. The
  // order by createdAt is 5, 4, 3, 2.
  expect((await readManifest("image-workbench")).data.logs).toEqual([remote[3], remote[2], remote[1], log("a", 2)]);
});
