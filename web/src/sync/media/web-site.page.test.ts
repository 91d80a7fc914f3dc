/*
 * Follows one film and one picture through a media sync in the browser, against a WebDAV server
 * that a runner command starts and stops. The film is put on the server first, as if another
 * machine had left it there, and the picture lies only in local storage. Each step works with the
 * file list that the step before answered, so the order of the calls matters. The end tests how
 * long both stay: held by the sync, then by a canvas node, then by nothing.
 */
import { afterAll, expect, test } from "vitest";
import { type BrowserCommands, commands } from "vitest/browser";
import { cleanupUnusedStorage, markPlaced } from "../../project/media/cleanup.ts";
import { getImageBlob, setImageBlob } from "../../project/media/image-store.ts";
import {
  getCanvasAssetBlob,
  resolveCanvasAssetUrl,
  statSyncedProjectAsset,
} from "../../project/media/project-assets.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { collectMedia } from "../travel.ts";
import type { WebdavFileEntry } from "../webdav/manifest.ts";
import { openWebdav } from "../webdav/open.ts";
import { openSyncMedia } from "./open-media.ts";

const { startWebdav, stopWebdav } = commands as BrowserCommands & {
  startWebdav(): Promise<{ url: string; username: string; password: string }>;
  stopWebdav(url: string): Promise<void>;
};
const server = await startWebdav();
afterAll(() => stopWebdav(server.url));
const client = openWebdav({ ...server, directory: "site", lastSyncedAt: "" });

/**
 * The pattern repeats after 251 bytes, so neighbouring blocks of, say, 1024 bytes differ, and the
 * comparison below notices pieces that were joined in the wrong order.
 */
const FILM = new Uint8Array(300_000).map((_, index) => index % 251);
const ref = {
  backend: "project-file",
  projectId: "p",
  assetId: "a",
  relativePath: "assets/a b.mp4",
  revision: 3,
} as const;
const picture = "image:picturepicturepicture";
const silent = () => undefined;

/**
 * Each byte needs two digits: 10 becomes "0a". Without the padding the text would be shorter than
 * 64 digits and match no recorded hash.
 */
async function sha256Of(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const hash = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  return Array.from(hash, (byte) => byte.toString(16).padStart(2, "0")).join("");
}

test("files of a desktop's project are seen on the web site, go out as they came, and go with their project", async () => {
  const path = "canvas/files/projects/p/assets/a b.mp4";
  await client.put(path, { kind: "page", blob: new Blob([FILM]) }, "video/mp4");
  const { backend: _, ...facts } = ref;
  const known = { storageKey: "project:p:a", path, mimeType: "video/mp4", bytes: FILM.length, ...facts };
  const entry: WebdavFileEntry = { ...known, sha256: await sha256Of(FILM), originalName: "a b.mp4", kind: "video" };
  await setImageBlob(picture, new Blob(["picture"], { type: "image/png" }));

  const media = collectMedia([{ assetRef: ref }, { storageKey: picture, url: picture }]);
  const first = openSyncMedia({ client, domain: "canvas" });
  await first.bring(media, [entry], silent);
  const film = await getCanvasAssetBlob(ref);
  expect([film?.type, film?.size]).toEqual(["video/mp4", FILM.length]);
  expect(await (await fetch(await resolveCanvasAssetUrl(ref))).arrayBuffer()).toEqual(FILM.buffer);
  expect(await statSyncedProjectAsset(ref)).toMatchObject({ ...ref, sha256: entry.sha256 });

  const sent = await first.send(media, [entry], silent);
  // Only the picture goes out, with the 7 bytes of its text. The film's entry is in the list
  // already and comes back unchanged.
  expect(sent).toMatchObject({ uploadedFiles: 1, files: [entry, { storageKey: picture, bytes: 7 }] });
  const { here, there } = await first.know(media, sent.files);
  expect([here.sha256Of(ref), there.sha256Of(ref)]).toEqual([entry.sha256, entry.sha256]);
  const second = openSyncMedia({ client, domain: "canvas" });
  await second.bring(media, sent.files, silent);
  expect(await second.send(media, sent.files, silent)).toMatchObject({ files: sent.files, uploadedFiles: 0 });

  // Long after they came, but before the merge that gives them a place.
  const cleanUp = async () => {
    markPlaced([{ storageKey: picture }, ref]);
    await cleanupUnusedStorage();
    return [await getImageBlob(picture), await getCanvasAssetBlob(ref)].map(Boolean);
  };
  // The store must have loaded what was saved before the test relies on which media its projects
  // name.
  await expect.poll(() => useProjectStore.getState().hydrated).toBe(true);
  expect(await cleanUp()).toEqual([true, true]);
  const { createProject, updateCanvasNodes, deleteProjects } = useProjectStore.getState();
  const { projectId, canvasId } = createProject("Film");
  const node = { id: "n", metadata: { assetRef: ref } } as CanvasNode;
  updateCanvasNodes(projectId, canvasId, () => [node]);
  second.end();
  // The sync has let go of both. The film stays because the node names it; the picture is in no
  // project.
  expect(await cleanUp()).toEqual([false, true]);
  deleteProjects([projectId]);
  expect(await cleanUp()).toEqual([false, false]);
});
