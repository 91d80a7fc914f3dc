/*
 * Exercises canvas sessions in a real browser page, with the actual project store, image store and
 * drawing of frames. The helper open() stores a canvas with one picture and opens it. The tests
 * then work from two sides: on the board of the open session, and through canvasHost, which
 * reaches a canvas by its id whether it is open or closed. Several tests close a session and open
 * the same canvas again to see what the record, the undo steps and the stored media have kept. The
 * variable session holds the one that is closed after a test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { cleanupUnusedStorage } from "../../project/media/cleanup.ts";
import { getImageBlob, uploadImage } from "../../project/media/image-store.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { changeMetadata } from "./actions/change-node.ts";
import { canvasHost } from "./canvas-host.ts";
import { type CanvasSession, openSession } from "./canvas-session.ts";
import { deleteNodes } from "./gestures/delete-nodes.ts";

let session: CanvasSession | null = null;
afterEach(() => {
  // A test that opens nothing through this variable leaves the previous session in it, which is
  // then closed a second time, so close() has to bear being repeated.
  session?.close();
  useProjectStore.setState({ projects: [] });
});

async function open(k = 1) {
  // Loading must be over before a project is created here, so that the stored state cannot arrive
  // in the middle of a test.
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  const surface = new OffscreenCanvas(8, 8);
  surface.getContext("2d")?.fillRect(0, 0, 4, 4);
  const { storageKey = "" } = await uploadImage(await surface.convertToBlob());
  const { createProject, updateCanvas, findCanvas } = useProjectStore.getState();
  const { projectId, canvasId } = createProject("p");
  // The address in content leads nowhere, as after a reload of the page; the image can be reached
  // through storageKey alone.
  const metadata = { content: "blob:of-an-earlier-page", storageKey, naturalWidth: 8, naturalHeight: 8 };
  const picture = createCanvasNode("image", { x: 0, y: 0 }, metadata);
  updateCanvas(projectId, canvasId, { nodes: [picture], viewport: { x: 300, y: 300, k } });
  // Read before the session opens, so that a test can compare it with the record afterwards.
  const before = findCanvas(canvasId);
  const opened = openSession(projectId, canvasId);
  if (!opened) throw new Error("the canvas did not open");
  session = opened;
  return { ...opened, storageKey, picture, before, found: () => findCanvas(canvasId), projectId, canvasId };
}

// The fresh address may exist on the board only: the record still equals the one read before
// opening, and there is no step to undo. An unknown canvas id gives null, not an error.
test("opening renews the addresses of media and leaves the record as it was", async () => {
  const { canvas, picture, before, found, projectId } = await open();
  await canvas.media.ready([picture.id]);
  const content = canvas.board.node(picture.id)?.metadata.content ?? "";
  expect((await fetch(content)).ok).toBe(true);
  expect(found()).toEqual(before);
  expect(canvas.history.canUndo()).toBe(false);
  expect(openSession(projectId, "unknown")).toBeNull();
});

/**
 * Edits by canvas id, as something outside the page would. Each call also moves the viewport by 1,
 * so x tells how many calls have arrived: 301 after one, 302 after two.
 */
const add = (canvasId: string, ...ids: string[]) =>
  canvasHost(canvasId).edit(({ nodes, viewport }) => ({
    nodes: [...nodes, ...ids.map((id) => ({ ...createCanvasNode("text", { x: 0, y: 0 }), id }))],
    selectedNodeIds: ids,
    viewport: { ...viewport, x: viewport.x + 1 },
  }));

// The steps are: the prompt "word", the adding of a and b, and the removal of b. The first undo
// takes back the removal, the second the longer prompt typed after it, the third the two added
// nodes, and the last the first word. Typing must therefore not merge with an edit that came from
// outside.
test("an edit from outside is a step of undo after the word that was typed just before", async () => {
  const { canvas, picture, canvasId } = await open();
  const { board, history, camera } = canvas;
  const ids = () => board.getState().nodes.map(({ id }) => id);
  changeMetadata(board, picture.id, { prompt: "word" });
  add(canvasId, "a", "b");
  expect([ids(), canvasHost(canvasId).getSelection(), camera.get().x]).toEqual([
    [picture.id, "a", "b"],
    ["a", "b"],
    301,
  ]);
  // One id points to the node that is about to go and the other to one that stays, so the removal
  // must clear the first and leave the second.
  board.set({ referenceTargetId: "b", dialogNodeId: picture.id });
  canvasHost(canvasId).edit(({ nodes }) => ({ nodes: nodes.filter(({ id }) => id !== "b") }));
  expect(board.getState()).toMatchObject({ referenceTargetId: null, dialogNodeId: picture.id });
  expect(canvasHost(canvasId).getSelection()).toEqual(["a"]);
  history.undo();
  changeMetadata(board, picture.id, { prompt: "word and more" });
  history.undo();
  expect(board.node(picture.id)?.metadata.prompt).toBe("word");
  history.undo();
  expect([ids(), board.node(picture.id)?.metadata.prompt]).toEqual([[picture.id], "word"]);
  history.undo();
  expect([ids(), board.node(picture.id)?.metadata.prompt]).toEqual([[picture.id], undefined]);
});

test("what is added to a closed canvas is there when it opens, also in another project", async () => {
  const { close, picture, projectId, canvasId } = await open();
  const host = canvasHost(canvasId);
  expect([host.isOpen(), host.projectId()]).toEqual([true, projectId]);
  close();
  // No board is open now, so this edit has to reach the stored canvas itself; the second one has
  // to find it in the project it was moved to.
  add(canvasId, "a");
  const { createProject, moveCanvasToProject } = useProjectStore.getState();
  const other = createProject("other").projectId;
  moveCanvasToProject(projectId, canvasId, other);
  add(canvasId, "b");
  // A closed canvas has no selection, although add() passes one along with its nodes.
  expect([host.isOpen(), host.projectId(), host.getSelection()]).toEqual([false, other, []]);
  session = openSession(other, canvasId);
  expect(session?.canvas.board.getState().nodes.map(({ id }) => id)).toEqual([picture.id, "a", "b"]);
  // The viewport was stored at x 300 and moved by 1 in both calls to add(), which gives 302.
  expect(host.snapshot()).toMatchObject({ projectId: other, selectedNodeIds: [], viewport: { x: 302, y: 300, k: 1 } });
  // Whoever holds a host can keep it while the canvas closes, moves and opens again.
  expect(canvasHost(canvasId)).toBe(host);
});

test("a canvas that has moved follows its files in the folder where they were made", async () => {
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  const { createProject, setProjectWorkspacePath, updateCanvas, moveCanvasToProject } = useProjectStore.getState();
  const [{ projectId, canvasId }, target] = [createProject("from"), createProject("to")];
  for (const id of [projectId, target.projectId]) setProjectWorkspacePath(id, `/${id}`);
  // The file belongs to the first project and goes on naming it after the move, which is why that
  // folder must be watched too.
  const assetRef = { backend: "project-file", projectId, assetId: "a", relativePath: "a", revision: 1 } as const;
  updateCanvas(projectId, canvasId, { nodes: [createCanvasNode("image", { x: 0, y: 0 }, { assetRef })] });
  moveCanvasToProject(projectId, canvasId, target.projectId);
  // The same mock serves watch and unwatch, so its calls add up: two when the canvas opens and two
  // more when it closes, four in all.
  const watch = vi.fn(async () => ({ ok: true, value: true }));
  const projectAssets = { watch, unwatch: watch, onChanged: () => () => undefined };
  window.lumavane = { projectAssets } as unknown as LumavaneBridge;
  const moved = openSession(target.projectId, canvasId);
  // The canvas's present project comes first, then the owners found in its nodes.
  expect(watch.mock.calls).toEqual([target.projectId, projectId].map((id) => [id, `/${id}`]));
  moved?.close();
  expect(watch).toHaveBeenCalledTimes(4);
  delete window.lumavane;
});

// At a zoom of 0.1 the pictures appear as the background of their elements. The copy is added
// after mounting, to show that later nodes are served as well as those present at the start.
test("a board that opens from afar shows its pictures, and those that come to it", async () => {
  const { canvas, picture } = await open(0.1);
  const end = canvas.frames.mount(document.body);
  const shown = (id: string) => canvas.frames.element(id)?.style.background;
  await expect.poll(() => shown(picture.id)).toContain("blob:");
  const copy = { ...picture, id: "copy", metadata: canvas.board.node(picture.id)?.metadata ?? {} };
  canvas.board.edit(({ nodes }) => ({ nodes: [...nodes, copy] }));
  await expect.poll(() => shown("copy")).toContain("blob:");
  end();
});

// The picture stands 90,000 units away, so being in view cannot be what renews its address. The
// connection into the viewer node has to do it.
test("a picture out of view is readable for the plug-in's node into which it flows", async () => {
  const { close, picture, projectId, canvasId } = await open();
  close();
  const viewer = { ...picture, id: "viewer", type: "others:viewer", metadata: {} };
  // Written while the canvas is closed, so that the next session starts from exactly these nodes.
  useProjectStore.getState().updateCanvas(projectId, canvasId, {
    nodes: [viewer, { ...picture, position: { x: 90_000, y: 0 } }],
    connections: [{ id: "c", fromNodeId: picture.id, toNodeId: "viewer" }],
  });
  session = openSession(projectId, canvasId);
  const end = session?.canvas.frames.mount(document.body);
  await expect.poll(() => session?.canvas.board.node(picture.id)?.metadata.content).not.toBe("blob:of-an-earlier-page");
  end?.();
});

// The deletion can be undone in a later session, and that undo must keep what happened in between:
// the picture returns before the node "agent", with the title given to it while it was deleted.
test("a deleted board comes back after a look at another page, with what came meanwhile", async () => {
  await vi.waitFor(() => expect(useAssetLibraryStore.persist.hasHydrated()).toBe(true));
  const { canvas, picture, storageKey, close, projectId, canvasId } = await open();
  const again = () => {
    session = openSession(projectId, canvasId);
    if (!session) throw new Error("the canvas did not open");
    const { board, history } = session.canvas;
    return { board, history, ids: () => board.getState().nodes.map(({ id }) => id) };
  };
  deleteNodes(canvas, [picture.id]);
  close();
  add(canvasId, "agent");
  // The picture is no longer on the canvas here. The title has to reach the copy that the undo
  // step holds, or it would come back with its old one.
  canvasHost(canvasId).setNodes((nodes) =>
    nodes.map((node) => (node.id === picture.id ? { ...node, title: "result" } : node)),
  );
  await cleanupUnusedStorage();
  const first = again();
  expect(first.ids()).toEqual(["agent"]);
  first.history.undo();
  expect([first.ids(), first.board.node(picture.id)?.title]).toEqual([[picture.id, "agent"], "result"]);
  // The cleanup ran while no node on the canvas used this image, so the step that can bring the
  // picture back must have kept it.
  expect(await getImageBlob(storageKey)).not.toBeNull();
  changeMetadata(first.board, "agent", { prompt: "word" }, "prompt");
  session?.close();

  // A second round of closing and opening: undo now takes back the prompt and not the earlier
  // deletion, and redo works across sessions too.
  const second = again();
  second.history.undo();
  expect([second.ids(), second.board.node("agent")?.metadata.prompt]).toEqual([[picture.id, "agent"], undefined]);
  second.history.redo();
  expect(second.board.node("agent")?.metadata.prompt).toBe("word");
});

test("a deleted canvas holds no media, and has nothing to undo when another machine brings it back", async () => {
  await vi.waitFor(() => expect(useAssetLibraryStore.persist.hasHydrated()).toBe(true));
  const { canvas, storageKey, picture, close, projectId, canvasId } = await open();
  deleteNodes(canvas, [picture.id]);
  close();
  // Kept from before the deletion and put back below, which has the effect of another machine
  // restoring the canvas.
  const { projects } = useProjectStore.getState();
  useProjectStore.getState().deleteCanvas(projectId, canvasId, { allowLast: true });
  await cleanupUnusedStorage();
  // Unlike a deleted node, a deleted canvas gives up its undo steps, and with them the hold on its
  // images.
  expect(await getImageBlob(storageKey)).toBeNull();
  useProjectStore.setState({ projects });
  session = openSession(projectId, canvasId);
  expect(session?.canvas.history.canUndo()).toBe(false);
});
