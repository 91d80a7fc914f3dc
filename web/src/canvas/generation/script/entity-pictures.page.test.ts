/*
 * Checks how the picture slots of script entities and the nodes on canvases stay in step, with
 * real image files and the shared stores. The first test draws shots of a script and looks at
 * which picture nodes are put on its canvas, what they are connected with and where the slot
 * points afterwards. The others start followEntityRefs, change the stored nodes or the slot, and
 * watch the slot settle. The projects in the store stand for the other canvases, apart from the
 * test canvas on which shots are drawn.
 */
import { afterEach, expect, test } from "vitest";
import { pictureFileOf } from "../../../lib/script/node-picture.ts";
import { createScriptShot } from "../../../lib/script/record.ts";
import { uploadImage } from "../../../project/media/image-store.ts";
import { buildImageMetadata } from "../../../project/model/node-metadata.ts";
import { createProjectRecord } from "../../../project/store/project-records.ts";
import { useProjectStore } from "../../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../../project/store/script-entity-store.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { EntityRefSource } from "../../../types/script.ts";
import { TestCanvas } from "../test-canvas.ts";
import { followEntityRefs } from "./follow-entity-refs.ts";

const entities = () => useScriptEntityStore.getState();
/**
 * Reads the store anew at each call, which polling needs. The first entity is the one of the
 * running test because the store is emptied after each.
 */
const slot = () => entities().entities[0]?.refs[0];

afterEach(() => {
  useProjectStore.setState({ projects: [] });
  useScriptEntityStore.setState({ entities: [] });
});

/**
 * The pixels are the same at each call, so two pictures made with it differ by their stored file
 * and not by what they show.
 */
async function drawnPicture(): Promise<string> {
  const canvas = Object.assign(document.createElement("canvas"), { width: 40, height: 20 });
  canvas.getContext("2d")?.fillRect(0, 0, 20, 20);
  return canvas.toDataURL();
}

/** A canvas of some project with these nodes. */
function keep(...nodes: CanvasNode[]): string {
  const project = createProjectRecord("other");
  const canvases = project.canvases.map((canvas) => ({ ...canvas, nodes }));
  // Replaces the whole list, so a second call also takes away the nodes that an earlier one
  // stored.
  useProjectStore.setState({ projects: [{ ...project, canvases }] });
  return project.id;
}
/**
 * The canvas is used just to build a complete node and is then dropped; the node gets into the
 * store through keep.
 */
const nodeWith = (metadata: CanvasNode["metadata"], id = "sheet") => new TestCanvas().add(id, "image", metadata);

test("a character brings its picture along to another canvas, once", async () => {
  const metadata = buildImageMetadata(await uploadImage(await drawnPicture()));
  const projectId = keep(nodeWith(metadata));
  const source = { state: "ready", source: "canvas", nodeId: "sheet" } as const;
  // The slot names a node but holds no file of its own, so the picture has to be read from the
  // stored node.
  const refs = [{ id: "ref", label: "sheet", ...source }];
  const entityRefs = [entities().upsertEntity({ projectId, group: "character", name: "Tom", refs })];
  const canvas = new TestCanvas();
  const shots = ["one", "two"].map((shotId, index) => createScriptShot(index + 1, { shotId, entityRefs }));
  canvas.add("script", "script", {
    script: { schemaVersion: 1, instruction: "", globalStyle: "", entityIds: [], output: { status: "done", shots } },
  });
  // Both shots need the same picture at once. Each may find it absent before its file is loaded,
  // and the second look after loading keeps the later one from adding a duplicate.
  await Promise.all(shots.map(({ shotId }) => canvas.draw("script", shotId)));
  expect([canvas.notices, canvas.asked.map(({ pictures }) => pictures.length)]).toEqual([[], [1, 1]]);
  const brought = canvas.nodes.filter(({ title }) => title === "Tom");
  expect(brought).toMatchObject([{ width: 40, height: 20, metadata: { naturalWidth: 40 } }]);
  // The new node refers to the file that is there already; no copy is stored.
  expect(pictureFileOf(brought[0]?.metadata ?? {})).toEqual(pictureFileOf(metadata));
  // The original node still exists in the store, so the slot isn't pointed at the node brought
  // here.
  expect(slot()?.nodeId).toBe("sheet");
  const places = canvas.nodes.map(({ position }) => `${position.x} ${position.y}`);
  expect(new Set(places).size).toBe(canvas.nodes.length);

  // Replaced where it stands, it is another picture here too, whatever the slot was given.
  entities().assignRefSource(entityRefs[0] ?? "", "ref", { ...source, ...pictureFileOf(metadata) });
  const replaced = buildImageMetadata(await uploadImage(await drawnPicture()));
  keep(nodeWith(replaced));
  await canvas.draw("script", "one");
  const present = canvas.nodes.filter(({ title }) => title === "Tom").at(-1);
  expect(present?.id).not.toBe(brought[0]?.id);
  expect(pictureFileOf(present?.metadata ?? {})).toEqual(pictureFileOf(replaced));
  // The frame just drawn is the last node. Its connections must lead from the script and the
  // present picture, and not from the outdated one that is still on the canvas.
  const frameId = canvas.nodes.at(-1)?.id;
  expect(canvas.connections.filter(({ toNodeId }) => toNodeId === frameId).map(({ fromNodeId }) => fromNodeId)).toEqual(
    ["script", present?.id],
  );

  // Gone from everywhere, its node is the one that was made here.
  useProjectStore.setState({ projects: [] });
  // With no stored node left, the file held by the slot is what the picture is made from. The slot
  // is then pointed at the new node, as its former one can't be found any more.
  entities().assignRefSource(entityRefs[0] ?? "", "ref", { ...source, ...pictureFileOf(metadata) });
  canvas.nodes = canvas.nodes.filter(({ title }) => title !== "Tom");
  await canvas.draw("script", "one");
  expect(slot()?.nodeId).toBe(canvas.nodes.find(({ title }) => title === "Tom")?.id);
});

test("a slot gets what its node makes, and waits for no run that is over", async () => {
  const stop = followEntityRefs();
  const before = { state: "ready", source: "canvas", nodeId: "old", storageKey: "image:old" } as const;
  const refs = [{ id: "ref", label: "sheet", ...before }];
  const entityId = entities().upsertEntity({ projectId: "p", group: "character", name: "Tom", refs });
  const scriptEntityRef = { entityId, refId: "ref" };
  const task = { id: "t", status: "pending", submittedAt: 0 } as const;
  // The pending task shows that the run may still bring something, so the slot has to go on
  // waiting.
  keep(nodeWith({ scriptEntityRef, status: "loading", remoteTask: task }));
  useProjectStore.setState({ hydrated: true, hydrationStatus: "success" });
  entities().assignRefSource(entityId, "ref", { state: "queued", source: "generated", nodeId: "sheet" });
  // The slot is queued already, so polling would succeed at once; only a pause can show that it
  // stays so.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(slot()).toMatchObject({ state: "queued", before });

  // Ended with an earlier page, and nobody has opened the canvas since.
  keep(nodeWith({ scriptEntityRef, status: "loading" }));
  await expect.poll(slot).toMatchObject(before);
  keep(nodeWith({ scriptEntityRef, status: "success", storageKey: "image:new" }));
  // The whole slot is compared, so neither the old file nor the kept former state may be left in
  // it.
  await expect.poll(slot).toEqual({
    ...{ id: "ref", label: "sheet", state: "ready", source: "generated", nodeId: "sheet" },
    storageKey: "image:new",
  });
  stop();

  // The page ended while it was fetching a picture of the library.
  entities().assignRefSource(entityId, "ref", { state: "queued", source: "library", assetId: "photo" });
  const stopAgain = followEntityRefs();
  await expect.poll(slot).toMatchObject({ state: "ready", nodeId: "sheet", storageKey: "image:new" });
  stopAgain();
});

test("of two pictures for an empty slot the one that came stays, unless the user has chosen another", async () => {
  const stop = followEntityRefs();
  const refs = [{ id: "ref", label: "sheet", state: "empty" as const }];
  const entityId = entities().upsertEntity({ projectId: "p", group: "character", name: "Tom", refs });
  const scriptEntityRef = { entityId, refId: "ref" };
  const made = nodeWith({ scriptEntityRef, status: "success", storageKey: "image:one" }, "one");
  const settled = () => new Promise((resolve) => setTimeout(resolve, 300));
  const wait = (source: EntityRefSource) => entities().assignRefSource(entityId, "ref", source);
  const second = { state: "queued", source: "generated", nodeId: "two" } as const;
  const task = { id: "t", status: "pending", submittedAt: 0 } as const;
  // The slot waits for node "two" although "one" has its picture already; that one is taken once
  // "two" has failed, and failedNodeId keeps the failure.
  wait(second);
  keep(made, nodeWith({ scriptEntityRef, status: "loading", remoteTask: task }, "two"));
  await settled();
  expect(slot()).toMatchObject(second);
  keep(made, nodeWith({ scriptEntityRef, status: "error" }, "two"));
  await expect.poll(slot).toMatchObject({ state: "ready", nodeId: "one", failedNodeId: "two" });

  // Its file is still being copied when the canvas changes.
  wait({ state: "queued", source: "library", assetId: "photo" });
  keep({ ...made });
  await settled();
  // The finished picture of "one" is at hand again, yet it must not replace the choice that is
  // still being copied.
  expect(slot()).toMatchObject({ state: "queued", source: "library" });
  stop();
});

test("two versions of a canvas with different pictures in one node leave its slot in peace", async () => {
  const stop = followEntityRefs();
  const refs = [{ id: "ref", label: "sheet", state: "empty" as const }];
  const entityId = entities().upsertEntity({ projectId: "p", group: "character", name: "Tom", refs });
  const scriptEntityRef = { entityId, refId: "ref" };
  const project = createProjectRecord("film");
  // Both canvases hold a node with the same id and slot but another file, so each could overwrite
  // what the other gave.
  const canvases = ["image:here", "image:there"].flatMap((storageKey) =>
    project.canvases.map((canvas) => ({
      ...canvas,
      id: storageKey,
      nodes: [nodeWith({ scriptEntityRef, storageKey })],
    })),
  );
  const seen: unknown[] = [];
  // Subscribed after the entity was added, so the list holds just the changes that following
  // causes.
  const unwatch = useScriptEntityStore.subscribe(() => seen.push(slot()?.storageKey));
  useProjectStore.setState({ projects: [{ ...project, canvases }] });
  await new Promise((resolve) => setTimeout(resolve, 500));
  // One entry means one write: the first canvas gives its picture, and the slot doesn't swing
  // between the two during the pause.
  expect(seen).toEqual(["image:here"]);
  unwatch();
  stop();
});
