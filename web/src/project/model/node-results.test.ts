/*
 * Pins down how finished media land in a node: where the box ends up, which fields of the former
 * medium go, and when the node is left alone. All cases start from one 300 by 200 node at the
 * origin and one square medium of 600, so each expected box can be worked out by hand.
 */
import { expect, test } from "vitest";
import type { CanvasNode, ImageItem, NodeMetadata } from "../../types/canvas.ts";
import type { StoredMedia } from "../../types/media.ts";
import {
  deliverFilm,
  deliverPicture,
  replacePicture,
  showFilm,
  showPicture,
  showSound,
  waitingPicture,
} from "./node-results.ts";

const MEDIUM: StoredMedia = { url: "new", storageKey: "new", bytes: 1, mimeType: "", width: 600, height: 600 };
const nodeWith = (metadata: NodeMetadata): CanvasNode => ({
  ...{ id: "n", type: "image", title: "", position: { x: 0, y: 0 }, width: 300, height: 200, metadata },
});
const failed = (id: string): ImageItem => ({ ...waitingPicture(id), status: "error" });

test("a result has its own place and size, but a long task's film and what the user shaped keep theirs", () => {
  // Neither content nor a primary picture is set, so the first picture to arrive becomes the face
  // of the node.
  const empty = nodeWith({ images: [failed("a"), failed("b")] });
  const free = nodeWith({ ...empty.metadata, freeResize: true });
  // The first row fits 600 by 600 into the image default of 340 by 240, which gives 240 by 240;
  // keeping the centre moves x by (300 - 240) / 2 = 30 and y by (200 - 240) / 2 = -20.
  const sizes: [string, CanvasNode, number[]][] = [
    ["first picture", showPicture(empty, "a", MEDIUM), [30, -20, 240, 240]],
    ["picture of a long task", deliverPicture(empty, "a", MEDIUM), [50, 0, 200, 200]],
    ["the same, shaped by the user", deliverPicture(free, "a", MEDIUM), [0, 0, 300, 200]],
    ["picture made again", replacePicture(empty, "a", MEDIUM, false), [0, -50, 300, 300]],
    ["the same, shaped by the user", replacePicture(free, "a", MEDIUM, false), [0, 0, 300, 200]],
    ["whole node made again", replacePicture(free, "a", MEDIUM, true), [0, 0, 240, 240]],
    ["film", showFilm(empty, MEDIUM), [-60, -110, 420, 420]],
    ["film of a long task", deliverFilm(empty, MEDIUM), [0, 0, 300, 200]],
  ];
  for (const [name, { position, width, height }, box] of sizes) {
    expect([position.x, position.y, width, height], name).toEqual(box);
  }
});

test("nothing of the former medium stays beside a new one, while the settings do", () => {
  const ref = { backend: "indexeddb", storageKey: "old" } as const;
  const old = nodeWith({ content: "old", storageKey: "old", assetRef: ref, errorDetails: "busy", background: "auto" });
  // The item id equals the node's own id here: without a stack, a node with content accepts a
  // picture only under that id.
  const shown = [
    replacePicture(old, "n", MEDIUM, true),
    deliverPicture(old, undefined, MEDIUM),
    showSound(old, MEDIUM),
  ];
  for (const { metadata } of shown) {
    expect(metadata).toMatchObject({ content: "new", storageKey: "new", background: "auto" });
    // The key itself must be gone, since a key holding undefined would still count as a property.
    expect(metadata).not.toHaveProperty("assetRef");
    expect(metadata.errorDetails).toBeUndefined();
  }
});

test("a picture whose place was deleted meanwhile changes nothing, and one beside the primary leaves the node's", () => {
  const node = nodeWith({ images: [failed("a"), failed("b")], primaryImageId: "a", content: "old" });
  const again = (...[of, id, medium]: Parameters<typeof showPicture>) => replacePicture(of, id, medium, false);
  for (const put of [showPicture, again]) {
    // Identity matters, not just equal content: an unchanged node is the same object.
    expect(put(node, "gone", MEDIUM)).toBe(node);
    const { metadata } = put(node, "b", MEDIUM);
    expect(metadata).toMatchObject({ content: "old", primaryImageId: "a", images: [{}, { content: "new" }] });
  }
});
