/*
 * Opens a canvas seen from afar with three media whose addresses are dead, and waits for
 * backgrounds on their simple faces. Two have a storage key to be read by; the third has none,
 * stays plain and must not keep the looks going.
 */
import { expect, inject, test, vi } from "vitest";
import { uploadImage } from "../../../project/media/image-store.ts";
import { uploadMedia } from "../../../project/media/media-store.ts";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import type { CanvasNode, NodeMetadata } from "../../../types/canvas.ts";
import { createBoard } from "../board.ts";
import { openCanvas } from "../open-canvas.ts";
import { showFarPictures } from "./far-pictures.ts";

const DEAD = "blob:http://localhost/gone";
/**
 * Without a natural width and height an image would be passed over.
 */
const picture = (id: string, metadata: NodeMetadata): CanvasNode => ({
  ...createCanvasNode("image", { x: 200, y: 200 }, { naturalWidth: 300, naturalHeight: 200, ...metadata }),
  id,
});

test("pasted media are shown from afar though their addresses have died; nothing goes on asking for a lost one", async () => {
  const drawn = new OffscreenCanvas(300, 200);
  // An OffscreenCanvas without a context can't be turned into a blob.
  drawn.getContext("2d");
  const stored = await uploadImage(await drawn.convertToBlob());
  const film = await uploadMedia(`${inject("standIns")}/media/film.mp4`, "video");
  const content = createBoard().getState();
  // A zoom of 0.1 is under FAR_ZOOM, so the nodes get simple faces.
  const canvas = openCanvas({ projectId: "p", canvasId: "c", content, viewport: { x: 0, y: 0, k: 0.1 } });
  const { board, camera, frames, media } = canvas;
  const unmount = frames.mount(document.createElement("div"));
  const stop = showFarPictures(board, camera, frames, media);
  // Each look goes through the simple faces, so these calls tell whether looks go on.
  const look = vi.spyOn(frames, "simple");
  const nodes = [
    picture("kept", { storageKey: stored.storageKey, content: DEAD }),
    picture("lost", { content: DEAD }),
    { ...picture("film", { storageKey: film.storageKey, content: DEAD }), type: "video" },
  ];
  board.edit({ nodes });
  await expect.poll(() => frames.element("film")?.style.background, { timeout: 5000 }).toContain("blob:");
  await expect.poll(() => frames.element("kept")?.style.background).toContain("blob:");
  expect(frames.element("lost")?.style.background).toBe("");
  await new Promise((done) => setTimeout(done, 500));
  const times = look.mock.calls.length;
  // A look comes 200 ms after it was asked for, so endless asking would show within 700 ms.
  await new Promise((done) => setTimeout(done, 700));
  expect(look.mock.calls.length).toBe(times);
  stop();
  unmount();
  canvas.dispose();
});
