/*
 * Reads pictures from canvas nodes as the agent does and checks the size, type and origin of what
 * comes back. The pictures are drawn and encoded here and put on a fresh canvas, so real decoding
 * and scaling take part. Refusals come back as texts instead of being thrown, and the tests read
 * them in the same way as pictures.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { canvasHost } from "../../canvas/open/canvas-host.ts";
import type { CanvasImageRequest } from "../../lib/desktop/agent.ts";
import { uploadImage } from "../../project/media/image-store.ts";
import { captureModel3dViews, registerModel3dRenderer } from "../../project/media/model3d-views.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import { readCanvasImage } from "./canvas-image.ts";

/** Noise, as photographs are to an encoder, or one colour. */
async function picture(width: number, height: number, isNoisy = false): Promise<Blob> {
  const surface = new OffscreenCanvas(width, height);
  const context = surface.getContext("2d");
  if (context && isNoisy) {
    const image = context.createImageData(width, height);
    // getRandomValues refuses more than 65,536 bytes at once. Each subarray is a view into the
    // image, so filling it fills the image, and the last one may be shorter.
    for (let at = 0; at < image.data.length; at += 65_536) {
      crypto.getRandomValues(image.data.subarray(at, at + 65_536));
    }
    context.putImageData(image, 0, 0);
  } else context?.fillRect(0, 0, width, height);
  return surface.convertToBlob();
}

let canvasId = "";
beforeEach(async () => {
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  canvasId = useProjectStore.getState().createProject("p").canvasId;
});
function put(metadata: NodeMetadata, type = "image") {
  const node = createCanvasNode(type, { x: 0, y: 0 }, metadata);
  canvasHost(canvasId).setNodes((nodes) => [...nodes, node]);
  return node;
}
/**
 * Gives the picture or the text of the refusal, so one expectation can cover both.
 */
const read = async (nodeId: string, more: Partial<CanvasImageRequest> = {}) => {
  const answer = await readCanvasImage({ scope: { projectId: "p", canvasId }, nodeId, detail: "high", ...more });
  return answer.ok ? answer.image : answer.error;
};

test("a large picture comes small enough to be looked at, or as its own file", async () => {
  // Noise hardly compresses: 4096 × 1024 pixels of four bytes are 16 MiB, so the file stays above
  // the limit of 5 MiB.
  const file = await picture(4096, 1024, true);
  const { storageKey } = await uploadImage(file);
  const { id } = put({ storageKey });
  // Both sides are halved. Oversized speaks of the source file, not of the smaller view that is
  // sent.
  const view = { width: 2048, height: 512, mimeType: "image/jpeg", transformed: true, oversized: true };
  expect(await read(id)).toMatchObject(view);
  const original = { width: 4096, height: 1024, mimeType: "image/png", sizeBytes: file.size, transformed: false };
  expect(await read(id, { detail: "original" })).toMatchObject(original);
});

test("a node of several pictures gives the one that is named, else the one that it shows", async () => {
  const [first, second] = await Promise.all([uploadImage(await picture(8, 8)), uploadImage(await picture(16, 16))]);
  const item = (id: string, { storageKey }: typeof first) => ({ id, storageKey, status: "success" }) as never;
  // The primary picture is the second, so taking simply the first would fail.
  const { id } = put({ images: [item("a", first), item("b", second)], primaryImageId: "b" });
  expect(await read(id)).toMatchObject({ imageId: "b", width: 16, transformed: false });
  expect(await read(id, { imageId: "a" })).toMatchObject({ imageId: "a", width: 8 });
  // In order: no such picture, no such node, a node without a source, a node of the wrong type,
  // and a stored file that can't be read.
  const texts = await Promise.all([
    read(id, { imageId: "c" }),
    read("gone"),
    read(put({}).id),
    read(put({ content: "x" }, "text").id),
    read(put({ storageKey: "image:gone" }).id),
  ]);
  expect(new Set(texts).size).toBe(5);
  expect(texts.every((text) => typeof text === "string")).toBe(true);
});

test("a 3D node is drawn once for all who look, and stored only for who keeps it", async () => {
  const toUrl = async (blob: Blob) => `data:image/png;base64,${btoa(String.fromCharCode(...(await blob.bytes())))}`;
  // Each view has its own width, from 8 to 11, which tells later which one was returned.
  const urls = await Promise.all([8, 9, 10, 11].map(async (size) => toUrl(await picture(size, size))));
  const camera = { azimuth: 30, elevation: 13, distanceRatio: 2.6 };
  const node = put({ model3d: { camera } }, "3d");
  const render = vi.fn(async () => urls);
  registerModel3dRenderer(node.id, render);
  const onPersisted = vi.fn();
  // All four start together. "back" is no known view and is refused before anything is drawn; the
  // other three share one drawing.
  const [primary, left, unknown] = await Promise.all([
    read(node.id),
    read(node.id, { imageId: "left" }),
    read(node.id, { imageId: "back" }),
    captureModel3dViews(node, { onPersisted }),
  ]);
  expect([primary, left, unknown]).toMatchObject([
    { imageId: "primary", width: 8 },
    { imageId: "left", width: 9 },
    expect.stringContaining("back"),
  ]);
  expect(render).toHaveBeenCalledExactlyOnceWith(camera);
  // Only the caller that passed onPersisted gets the views to keep, all four of them, though the
  // reads asked for one each.
  const [views] = onPersisted.mock.calls[0] ?? [];
  expect(views).toHaveLength(4);

  // Elsewhere, without its scene, the views that were kept serve.
  const copy = put({ model3d: { views } }, "3d");
  // No renderer is registered for the copy, so the picture can only come from the kept views;
  // "top" is the fourth, 11 wide.
  expect(await read(copy.id, { imageId: "top" })).toMatchObject({ imageId: "top", width: 11 });
});
