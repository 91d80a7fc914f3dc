/*
 * Runs both exports against real page storage and checks the finished archive. The function that
 * would save the file is replaced by one that collects archives in a shared list, and a small zip
 * reader turns the last of them into pairs of name and text. The list is emptied after each test,
 * so the reader cannot pick up an archive of an earlier one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { pageStore } from "../../lib/storage/page-database.ts";
import type { CanvasNode, Project } from "../../types/canvas.ts";
import { exportNodesZip } from "./export-nodes.ts";
import { exportProjectsZip } from "./export-projects.ts";

/**
 * Calls of vi.mock are moved above the imports, so its factory can only use what vi.hoisted made
 * before them.
 */
const saved = vi.hoisted(() => [] as { file: Blob; name: string }[]);
vi.mock("../../ui/shared/save-file.ts", () => ({
  saveFile: (file: Blob, name: string) => void saved.push({ file, name }),
}));
afterEach(() => {
  saved.length = 0;
  delete window.lumavane;
});

/** The members of the last archive with their texts, read by its table of contents as any other program would. */
async function unpacked(): Promise<{ name?: string; members: [string, string][] }> {
  const { file, name } = saved.at(-1) ?? { file: new Blob() };
  const bytes = await file.arrayBuffer();
  const view = new DataView(bytes);
  const text = (at: number, length: number) => new TextDecoder().decode(new Uint8Array(bytes, at, length));
  // The closing record of a zip is 22 bytes long if no comment follows it, so it is sought exactly
  // there. The check of its signature fails if the archive ends in another way.
  const end = bytes.byteLength - 22;
  expect(view.getUint32(end, true)).toBe(0x06054b50);
  const members: [string, string][] = [];
  let at = view.getUint32(end + 16, true);
  for (let i = 0; i < view.getUint16(end + 10, true); i += 1) {
    const [size, nameLength, extra, local] = [
      view.getUint32(at + 20, true),
      view.getUint16(at + 28, true),
      view.getUint16(at + 30, true),
      view.getUint32(at + 42, true),
    ];
    // The entry in front of the data has lengths of its own for name and extra field, which may
    // differ from those in the table, so they are read again here. The bytes are then taken as
    // they lie, which gives the text only for members stored without compression.
    const start = local + 30 + view.getUint16(local + 26, true) + view.getUint16(local + 28, true);
    members.push([text(at + 46, nameLength), text(start, size)]);
    // An entry of the table has 46 fixed bytes, then name, extra field and comment; leaving one
    // out would put the next round in the middle of an entry.
    at += 46 + nameLength + extra + view.getUint16(at + 32, true);
  }
  return { name, members };
}

/**
 * The title serves as the id too, so nodes of one test need different titles.
 */
const node = (type: string, title: string, metadata: object): CanvasNode => ({
  ...{ id: title, type, title, position: { x: 0, y: 0 }, width: 1, height: 1 },
  metadata: { ...metadata },
});

test("a project goes out with its media, each once, and without the place where it lies on this machine", async () => {
  await pageStore("image_files").set("image:abc", new Blob(["jpeg"], { type: "image/jpeg" }));
  // This blob has no type on purpose: it must come out as .bin and as application/octet-stream.
  await pageStore("media_files").set("video:xyz", new Blob(["film"]));
  const ref = {
    backend: "project-file",
    assetId: "a",
    projectId: "P",
    relativePath: "assets/a.png",
    revision: 1,
  } as const;
  // The first node names one key twice and must give one file. "image:lost" was never stored, and
  // the file behind the reference does not exist, so neither may appear in the archive or its
  // manifest.
  const nodes = [
    node("image", "1", { storageKey: "image:abc", images: [{ storageKey: "image:abc" }] }),
    node("video", "2", { storageKey: "video:xyz" }),
    node("image", "3", { storageKey: "image:lost", assetRef: ref }),
    node("image", "4", { assetRef: ref }),
  ];
  const project = { id: "P", title: "T", workspacePath: "/home/me", canvases: [{ nodes }] } as unknown as Project;
  await exportProjectsZip([project], "a/b");
  const { name, members } = await unpacked();
  expect(name).toBe("a_b.zip");
  const [manifest, ...media] = members;
  // Sorted by name, so the test does not depend on the order in which the storage keys were
  // collected.
  const files = media.sort(([a], [b]) => a.localeCompare(b));
  expect(files).toEqual([
    ["projects/P/files/image_abc.jpg", "jpeg"],
    ["projects/P/files/video_xyz.bin", "film"],
  ]);
  const { workspacePath: _, ...kept } = project;
  expect(manifest?.[0]).toBe("projects.json");
  expect(JSON.parse(manifest?.[1] ?? "")).toEqual({
    ...{ app: "lumavane", version: 3, exportedAt: expect.stringMatching(/^\d{4}-.*Z$/) },
    projects: [
      {
        project: kept,
        files: expect.arrayContaining([
          { storageKey: "image:abc", path: files[0]?.[0], mimeType: "image/jpeg", bytes: 4 },
          { storageKey: "video:xyz", path: files[1]?.[0], mimeType: "application/octet-stream", bytes: 4 },
        ]),
        assets: [],
      },
    ],
  });
});

test("nodes go out as the files that they are, under names that no system refuses", async () => {
  await pageStore("image_files").set("image:shot", new Blob(["one"], { type: "image/png" }));
  await pageStore("media_files").set("glb:cube", new Blob(["four"], { type: "model/gltf-binary" }));
  const group = node("group", "All", {});
  await exportNodesZip([
    node("image", "Shot", { storageKey: "image:shot" }),
    node("image", "shot.png", { content: "data:image/png;base64,dHdv" }),
    node("image", "Beach.JPEG", { content: "data:image/jpeg;base64,dHdv" }),
    node("text", "a/b\nc", { content: "", prompt: "three" }),
    node("text", "con", { content: "five" }),
    node("3d", "Cube", { content: "blob:x", model3d: { storageKey: "glb:cube" } }),
    group,
  ]);
  // Shot.png and shot.png differ only in case, which some systems take for one name, so the second
  // gets "-1". The slash and the line break each become "_", and "con", a device name on Windows,
  // gets one in front. A text without content falls back to its prompt, the model is read by its
  // storage key rather than its content, and the group goes out as JSON.
  expect(await unpacked()).toEqual({
    name: "画布元素.zip",
    members: [
      ["Shot.png", "one"],
      ["shot-1.png", "two"],
      ["Beach.JPEG", "two"],
      ["a_b_c.txt", "three"],
      ["_con.txt", "five"],
      ["Cube.glb", "four"],
      ["All.json", JSON.stringify(group, null, 2)],
    ],
  });
});
