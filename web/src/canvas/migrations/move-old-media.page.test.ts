/*
 * Runs moveOldMedia on the page's own stores, with a fake desktop bridge that records each file it
 * is given. Old media lie in the page's database under keys, which nodes and script entities name;
 * after a move those places should hold references to project files instead. The fake numbers its
 * files in the order of writing, so the expected references can be worked out from the recorded
 * writes. A hook in the fake lets a test change the project, or refuse a file, in the middle of a
 * move.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ProjectAssetWriteInput } from "../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { NodeMetadata, Project } from "../../types/canvas.ts";
import type { ScriptEntity } from "../../types/script.ts";
import { openSession } from "../open/canvas-session.ts";
import { moveOldMedia } from "./move-old-media.ts";

const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
const images = pageStore<Blob>("image_files");
const media = pageStore<Blob>("media_files");
const writes: ProjectAssetWriteInput[] = [];
/**
 * Runs before a write is recorded: if it throws, the file leaves no entry and takes up no number.
 */
let duringWrite: (name: string) => void;

beforeEach(async () => {
  const stores = [useProjectStore, useScriptEntityStore];
  // Loading from storage must be over first, or it could overwrite the projects that a test sets.
  await vi.waitFor(() => expect(stores.every((store) => store.getState().hydrated)).toBe(true));
  writes.length = 0;
  duringWrite = () => {};
  const write = async (input: ProjectAssetWriteInput) => {
    duringWrite(input.name);
    writes.push(input);
    const { projectId, mimeType, bytes, name } = input;
    // The write is already counted here, so the first file is a1.
    const ref = { backend: "project-file", assetId: `a${writes.length}`, projectId, relativePath: name, revision: 1 };
    return { ok: true, value: { ref, record: { ...ref, mimeType, bytes: (bytes as Uint8Array).length } } };
  };
  const off = () => () => {};
  const done = async () => ({ ok: true, value: true });
  window.lumavane = {
    projectAssets: { write, onChanged: off, watch: done, unwatch: done },
    agent: { ensureProjectWorkspace: async () => ({ ok: true, path: "/w" }) },
  } as unknown as LumavaneBridge;
});
afterEach(() => {
  delete window.lumavane;
  useProjectStore.setState({ projects: [] });
});

const node = (id: string, metadata: NodeMetadata, type = "image") => ({
  ...{ id, type, title: id, position: { x: 0, y: 0 }, width: 10, height: 10 },
  metadata,
});
function project(id: string, nodes: ReturnType<typeof node>[]): Project {
  const canvas = { id: `${id}-canvas`, title: "", nodes, connections: [], viewport: { x: 0, y: 0, k: 1 } };
  return { id, title: id, canvases: [canvas] } as unknown as Project;
}
const nodesOf = (id: string) =>
  useProjectStore
    .getState()
    .projects.find((one) => one.id === id)
    ?.canvases[0]?.nodes.map(({ metadata }) => metadata);

test("every place of an old medium names its file, and what is broken, lost or replaced meanwhile is left alone", async () => {
  // The blob takes its type from the data address, image/gif, and the names expected below end in
  // .gif accordingly.
  const pixel = await (await fetch(PIXEL)).blob();
  await Promise.all([
    ...["image:one", "image:two", "image:view"].map((key) => images.set(key, pixel)),
    images.set("image:broken", new Blob(["x"], { type: "image/png" })),
    media.set("audio:talk", new Blob(["x"], { type: "audio/mpeg" })),
    media.set("glb:box", new Blob(["glb"], { type: "model/gltf-binary" })),
  ]);
  const kept = { backend: "project-file", assetId: "k", projectId: "p", relativePath: "k", revision: 1 } as const;
  const dialogueAudio = { name: "talk.mp3", storageKey: "audio:talk" };
  // image:two is named in three ways: in a list of references, in an images entry and as a node's
  // own key. The node "moved" has a reference already, so its old key must stay as it is.
  const nodes = [
    node("a", { storageKey: "image:one", references: ["image:two", "https://x.test/y"], prompt: "p" }),
    node("b", { images: [{ id: "i", storageKey: "image:two" }] } as never),
    node("moved", { storageKey: "image:one", assetRef: kept }),
    node("broken", { storageKey: "image:broken" }),
    node("lost", { storageKey: "video:lost" }),
    node("replaced", { storageKey: "image:two" }),
    node("model", { model3d: { storageKey: "glb:box", name: "Box.glb", views: [{ storageKey: "image:view" }] } }, "3d"),
    node("script", { script: { output: { shots: [{ shotId: "s", dialogueAudio }] } } } as never, "script"),
  ];
  useProjectStore.setState({
    projects: [project("p", nodes), project("other", [node("o", { storageKey: "image:one" })])],
  });
  const refs = [{ id: "r", label: "", state: "ready", storageKey: "image:one" }];
  const entity = { id: "e", projectId: "p", name: "Ann", group: "character", refs } as unknown as ScriptEntity;
  useScriptEntityStore.setState({ entities: [entity] });
  // By the time Box.glb is written, image:two has been copied, but this node now names another
  // key, and that newer one must survive.
  duringWrite = (name) => {
    if (name === "Box.glb") {
      useProjectStore
        .getState()
        .updateCanvasNodes("p", "p-canvas", (list) =>
          list.map((one) => (one.id === "replaced" ? { ...one, metadata: { storageKey: "image:newer" } } : one)),
        );
    }
  };

  // Files are counted, not places: image:one is used by a node and by an entity, yet written once.
  // image:broken is stored but is no readable picture; video:lost was never stored.
  expect(await moveOldMedia("p")).toEqual({ migrated: 4, missing: ["image:broken", "video:lost"] });
  // Each source is the first node that names the file: image:two stands in the references of "a"
  // before it comes up in "b".
  expect(writes.map(({ name, source }) => [name, source])).toEqual([
    ["one.gif", { type: "legacy-migration", canvasId: "p-canvas", nodeId: "a" }],
    ["two.gif", { type: "legacy-migration", canvasId: "p-canvas", nodeId: "a" }],
    ["Box.glb", { type: "legacy-migration", canvasId: "p-canvas", nodeId: "model" }],
    [
      "talk.mp3",
      {
        ...{ type: "legacy-migration", canvasId: "p-canvas", nodeId: "script" },
        ...{ scriptNodeId: "script", shotId: "s", role: "dialogue" },
      },
    ],
  ]);
  const [one, two, box, talk] = writes.map(({ name }, index) => ({
    ...{ backend: "project-file", assetId: `a${index + 1}`, projectId: "p", relativePath: name, revision: 1 },
  }));
  // In a list of strings the reference becomes text, made of the project, id, revision and path
  // that the fake gave: p, a2, 1 and two.gif.
  expect(nodesOf("p")).toEqual([
    { assetRef: one, references: ["pfile:p:a2:1:two.gif", "https://x.test/y"], prompt: "p" },
    { images: [{ id: "i", assetRef: two }] },
    { storageKey: "image:one", assetRef: kept },
    { storageKey: "image:broken" },
    { storageKey: "video:lost" },
    { storageKey: "image:newer" },
    { model3d: { name: "Box.glb", views: [{ storageKey: "image:view" }], assetRef: box } },
    { script: { output: { shots: [{ shotId: "s", dialogueAudio: { name: "talk.mp3", assetRef: talk } }] } } },
  ]);
  expect(nodesOf("other")).toEqual([{ storageKey: "image:one" }]);
  const [slot] = useScriptEntityStore.getState().entities[0]?.refs ?? [];
  expect(slot).toEqual({ id: "r", label: "", state: "ready", assetRef: one });
  // The old file stays in the page's store, where the other project still needs it.
  expect(await images.get("image:one")).toBeDefined();
});

test("a refused file holds up no other, is told of, and undo brings no old key back", async () => {
  const pixel = await (await fetch(PIXEL)).blob();
  const keys = Array.from({ length: 23 }, (_, index) => `image:n${index}`);
  await Promise.all(keys.map((key) => images.set(key, pixel)));
  useProjectStore.setState({
    projects: [
      project(
        "u",
        keys.map((storageKey) => node(storageKey, { storageKey })),
      ),
    ],
  });
  const session = openSession("u", "u-canvas");
  const { board, history } = session?.canvas ?? {};
  // Gives undo a step to take back, made before the move: n0 leaves the board and 22 nodes stay.
  board?.edit(({ nodes }) => ({ nodes: nodes.slice(1) }));
  duringWrite = (name) => {
    if (name === "n5.gif") throw new Error("too large");
  };
  // One refusal makes the whole call fail, yet the next check finds every other node on the board
  // moved.
  await expect(moveOldMedia("u")).rejects.toThrow("too large");
  const places = () => board?.getState().nodes.map(({ metadata }) => metadata.storageKey ?? metadata.assetRef?.backend);
  expect(places()?.filter((place) => place !== "project-file")).toEqual(["image:n5"]);
  // n0 returns with its old key, as it wasn't on the board during the move. The moved nodes keep
  // their new references, although the step that is undone is older than the move.
  history?.undo();
  expect(places()).toHaveLength(23);
  expect(places()?.filter((place) => place !== "project-file")).toEqual(["image:n0", "image:n5"]);
  session?.close();
});
