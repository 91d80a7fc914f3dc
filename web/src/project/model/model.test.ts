/*
 * Pins down how canvas nodes are created, typed, sized and addressed, and what they remember of a
 * generation. Most tests call functions with fixed values and compare the results. The registry of
 * types outlasts a single test, so whatever the two owners registered is taken out after each one.
 */
import { afterEach, expect, test } from "vitest";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ProjectFileAssetRef, StoredMedia } from "../../types/media.ts";
import { applyNodeConfigPatch, createCanvasNode } from "./node-factory.ts";
import { buildGenerationMetadata, buildImageMetadata, buildVideoMetadata } from "./node-metadata.ts";
import {
  getNodeTypeOwner,
  hasNodeType,
  listNodeTypeDefinitions,
  registerNodeTypes,
  unregisterNodeTypes,
  useNodeTypeRegistryVersion,
} from "./node-registry.ts";
import { fitSizeInBox, sizeFromAspectSpec } from "./node-size.ts";
import { formatProjectFileUrl, parseProjectFileUrl } from "./project-file-url.ts";

afterEach(() => {
  unregisterNodeTypes("first");
  unregisterNodeTypes("second");
});

test("a new node stands round its centre with the defaults of its type below the given fields", () => {
  const video = createCanvasNode("video", { x: 0, y: 0 });
  // Half the size is taken off the centre: 0 - 420 / 2 = -210 and 0 - 236 / 2 = -118.
  expect(video).toMatchObject({ width: 420, height: 236, position: { x: -210, y: -118 } });
  expect(video.metadata).toEqual({ content: "", status: "idle" });
  expect(video.id).toMatch(/^video-\d+-[0-9a-z]{5}$/);
  expect(createCanvasNode("text", { x: 0, y: 0 }, { fontSize: 20 }).metadata).toEqual({
    content: "",
    status: "idle",
    fontSize: 20,
  });
  // A type that nobody registered still gives a node, with a general size and empty metadata,
  // instead of failing.
  expect(createCanvasNode("gone", { x: 0, y: 0 })).toMatchObject({ width: 340, height: 240, metadata: {} });
});

test("a type belongs to its last owner and keeps its place in the list", () => {
  const type = (name: string, width = 10) => ({ type: name, title: name, defaultSize: { width, height: 10 } });
  const { version } = useNodeTypeRegistryVersion.getState();
  registerNodeTypes([type("a"), type("b")], "first");
  registerNodeTypes([type("a", 99)], "second");
  // Two calls raise the version by two, although the first one brought two types.
  expect(useNodeTypeRegistryVersion.getState().version).toBe(version + 2);
  unregisterNodeTypes("first");
  // `second` has taken over `a`, so the removal of `first` takes only `b` along.
  expect([hasNodeType("a"), hasNodeType("b"), getNodeTypeOwner("a")]).toEqual([true, false, "second"]);
  expect(listNodeTypeDefinitions().map((one) => one.type)).toContain("a");
  expect(createCanvasNode("a", { x: 0, y: 0 }).width).toBe(99);
});

test("sizes keep their ratio inside the box", () => {
  // For 16:9 the full width gives 340 * 9 / 16 = 191.25, which fits. For 9:16 it would need a
  // height of about 604, so the height leads: 240 * 9 / 16 = 135. The narrow 1:5 and the zero side
  // get the whole box, and a spec without a ratio gets no size.
  const table: [string | undefined, unknown][] = [
    ["16:9", { width: 340, height: 191.25 }],
    ["9:16", { width: 135, height: 240 }],
    ["1:5", { width: 340, height: 240 }],
    ["1024x0", { width: 340, height: 240 }],
    ["auto", undefined],
    [undefined, undefined],
  ];
  for (const [spec, size] of table) expect(sizeFromAspectSpec(spec, 340, 240), spec).toEqual(size);
  // Both sides shrink by the same factor, 640 / 2000 = 0.32.
  expect(fitSizeInBox(2000, 1000)).toEqual({ width: 640, height: 320 });
  expect(fitSizeInBox(0, 0)).toEqual({ width: 1, height: 1 });
});

test("a chosen size reshapes an empty picture only", () => {
  // With 340 by 240 round (170, 120) the node starts at (0, 0). The new height moves its top down
  // by (240 - 191.25) / 2 = 24.375, so the middle stays where it was.
  const empty: CanvasNode = { ...createCanvasNode("image", { x: 170, y: 120 }) };
  expect(applyNodeConfigPatch(empty, { size: "16:9" })).toMatchObject({
    height: 191.25,
    position: { x: 0, y: 24.375 },
  });
  const full = { ...empty, metadata: { content: "blob:1" } };
  expect(applyNodeConfigPatch(full, { size: "16:9" })).toMatchObject({ height: 240, metadata: { size: "16:9" } });
});

const file: ProjectFileAssetRef = {
  backend: "project-file",
  projectId: "p",
  assetId: "a",
  revision: 2,
  relativePath: "shots/a b:1.png",
};

test("a project file survives as an address, and broken addresses are none", () => {
  // The path is escaped, so that a colon in it can't pass for a separator.
  expect(formatProjectFileUrl(file)).toBe("pfile:p:a:2:shots%2Fa%20b%3A1.png");
  expect(parseProjectFileUrl(formatProjectFileUrl(file))).toEqual(file);
  // In turn: a revision that is no number, an empty project id, no path, an escape that can't be
  // decoded, and another scheme.
  for (const broken of ["pfile:p:a:x:y", "pfile::a:1:y", "pfile:p:a:1", "pfile:p:a:1:%E0", "http://x"]) {
    expect(parseProjectFileUrl(broken), broken).toBeUndefined();
  }
});

test("a result remembers where it lies and what it was made from, never inline data", () => {
  const media: StoredMedia = { url: "blob:1", storageKey: "image:1", bytes: 3, mimeType: "" };
  expect(buildImageMetadata(media)).toMatchObject({ content: "blob:1", storageKey: "image:1", status: "success" });
  // An empty `mimeType` counts as none and gives way to the default.
  expect(buildVideoMetadata({ ...media, assetRef: file })).toMatchObject({ assetRef: file, mimeType: "video/mp4" });
  expect(buildVideoMetadata({ ...media, assetRef: file })).not.toHaveProperty("storageKey");
  const image = { id: "1", name: "n", type: "image/png", dataUrl: "data:image/png;base64,AA" };
  const references = [image, { ...image, storageKey: "image:2" }, { ...image, storageKey: "image:3", assetRef: file }];
  // Three go in and two come out: the first has nothing but inline data and so no key, and for the
  // third the project file goes before `image:3`.
  expect(buildGenerationMetadata("edit", { model: "m" }, 2, references).references).toEqual([
    "image:2",
    formatProjectFileUrl(file),
  ]);
});
