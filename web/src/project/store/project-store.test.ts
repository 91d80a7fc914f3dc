/*
 * Drives the project store through its public actions, without waiting for stored data, and checks
 * the resulting lists. Much of it is about identity: a list, canvas or metadata object that
 * needn't change has to stay the same object, since the keeper decides by identity whether there
 * is something to write. The rest covers what imported and synchronised data may bring in. Each
 * test starts from the store's initial state, marked as hydrated.
 */
import { beforeEach, expect, test } from "vitest";
import type { Canvas, Project } from "../../types/canvas.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { createCanvasNode } from "../model/node-factory.ts";
import { createProjectRecord, HOME_PROJECT_ID } from "./project-records.ts";
import { useProjectStore } from "./project-store.ts";

const store = () => useProjectStore.getState();
const only = (): Project => store().projects[0] as Project;
const canvasOf = (canvasId: string): Canvas => store().findCanvas(canvasId)?.canvas as Canvas;
const node = (id: string) => ({ ...createCanvasNode("text", { x: 0, y: 0 }), id });

beforeEach(() => {
  const { getInitialState, setState } = useProjectStore;
  // With the status left at its initial value, a test would depend on hydration; createHomeCanvas,
  // for one, refuses while it is "degraded".
  setState({ ...getInitialState(), hydrated: true, hydrationStatus: "success" });
});

test("what changes nothing keeps the projects as they are", () => {
  const { projectId, canvasId } = store().createProject("Film");
  const before = store().projects;
  expect(store().updateCanvasNodes(projectId, canvasId, (nodes) => nodes)).toBe(false);
  expect(store().createCanvas("unknown")).toBe("");
  // A project's last canvas stays unless allowLast is given, as the end of this test does.
  store().deleteCanvas(projectId, canvasId);
  store().updateCanvas("unknown", canvasId, { title: "x" });
  store().updateCanvas(projectId, "unknown", { title: "x" });
  store().deleteProjects(["unknown"]);
  store().moveCanvasToProject(projectId, canvasId, projectId);
  // toBe and not toEqual: an equal copy would count as a change and be written again.
  expect(store().projects).toBe(before);
  store().deleteCanvas(projectId, canvasId, { allowLast: true });
  expect(only().canvases).toEqual([]);
});

test("blank titles keep a project's name and give a canvas the standard one", () => {
  const { projectId, canvasId } = store().createProject("Film");
  store().renameProject(projectId, "  ");
  store().renameCanvas(projectId, canvasId, "  ");
  expect([only().title, canvasOf(canvasId).title]).toEqual(["Film", translate("canvas.canvas.untitled")]);
});

test("home canvases wait for the stored projects, then reuse an empty target", () => {
  useProjectStore.setState({ hydrationStatus: "degraded" });
  expect(store().createHomeCanvas()).toEqual({ ok: false, reason: "not-ready" });
  useProjectStore.setState({ hydrationStatus: "success" });
  const first = store().createHomeCanvas();
  expect(first).toMatchObject({ ok: true, projectId: HOME_PROJECT_ID });
  const target = first as { projectId: string; canvasId: string };
  // The canvas has no nodes yet, so the same place comes back and no second canvas is made.
  expect(store().createHomeCanvas(target)).toEqual(first);
  store().updateCanvas(target.projectId, target.canvasId, { nodes: [node("n")] });
  expect(store().createHomeCanvas(target)).not.toEqual(first);
  expect(store().createHomeCanvas({ projectId: "gone" })).toEqual({ ok: false, reason: "project-missing" });
  // One home project with two canvases: the first, and the one made once the first had a node. The
  // reused and the refused calls added nothing.
  expect([store().projects.length, only().canvases.length]).toEqual([1, 2]);
});

test("a canvas moves with everything in it", () => {
  const from = store().createProject("A");
  const to = store().createProject("B");
  store().updateCanvas(from.projectId, from.canvasId, { nodes: [node("n")] });
  const canvas = canvasOf(from.canvasId);
  store().moveCanvasToProject(from.projectId, from.canvasId, to.projectId);
  expect(store().findCanvas(from.canvasId)).toEqual({ project: expect.objectContaining({ id: to.projectId }), canvas });
  // The very same object arrives, so a move neither copies the nodes nor touches the canvas's own
  // time.
  expect(canvasOf(from.canvasId)).toBe(canvas);
});

test("imports get ids of their own, keep their nodes and lose only what can't be read", () => {
  const source = createProjectRecord("Film");
  // The second node has a number for an id and no type, so it is left out while its neighbour "n"
  // stays; the canvas "x" goes the same way.
  const canvas = { ...source.canvases[0], nodes: [node("n"), { id: 5, type: null }] };
  const exported = { ...source, workspacePath: "/elsewhere", canvases: [canvas, "x"] };
  const [first, second] = [store().importProject(exported), store().importProject(exported)];
  expect(new Set([source.id, first, second]).size).toBe(3);
  // The newest import comes first, so `a` belongs to the second one.
  const [a, b] = store().projects.map((project) => project.canvases);
  expect([a?.length, b?.length]).toEqual([1, 1]);
  expect(a?.[0]?.id).not.toBe(b?.[0]?.id);
  expect([a?.[0]?.nodes.map(({ id }) => id), only().workspacePath]).toEqual([["n"], undefined]);
  const imported = translate("canvas.project.imported");
  // Even null, a plain text or a number for the canvases gives a project, under the standard
  // title. "X" was imported first and so ends up fourth.
  for (const value of [{ title: "X" }, null, "text", { canvases: 3 }]) store().importProject(value);
  expect(
    store()
      .projects.map(({ title }) => title)
      .slice(0, 4),
  ).toEqual([imported, imported, imported, "X"]);
  // Nodes directly on the project, with no canvases around them, become its first canvas; the
  // missing viewport and width are filled in.
  store().importProject({ title: "Old", nodes: [{ id: "o", type: "text" }] });
  expect(only().canvases[0]).toMatchObject({ viewport: { x: 0, y: 0, k: 1 }, nodes: [{ id: "o", width: 340 }] });
});

test("an import can't keep a canvas from opening, nor the projects from being written", () => {
  const texts = [null, { id: "t", content: "kept" }, { id: "u", content: 5 }];
  store().importProject({ nodes: [{ id: "n", type: "text", metadata: { images: "x", texts, prompt: "p" } }] });
  // Damage is cut out at the smallest piece: `images` isn't a list and goes whole, while `texts`
  // loses only its null and the entry whose content is a number.
  expect(only().canvases[0]?.nodes[0]?.metadata).toEqual({ texts: [texts[1]], prompt: "p" });
  const whole = { content: "blob:1", assetRef: { backend: "library-file", assetId: "a" }, other: null };
  const images = [{ id: "1", content: "blob:2", status: "done", assetRef: "asset-1" }, { content: "no id" }];
  const broken = { storageKey: "image:1", assetRef: "asset-1", model: null, seconds: 5, status: 7, images };
  const nodes = [whole, broken].map((metadata, index) => ({ id: `${index}`, type: "image", metadata }));
  store().importProject({ nodes });
  const read = only().canvases[0]?.nodes.map(({ metadata }) => metadata);
  // Metadata with nothing to repair passes through as the same object, unknown fields such as
  // `other` included.
  expect(read?.[0]).toBe(whole);
  // The number of seconds turns into text, and the text in place of an assetRef is dropped, on the
  // node and in its image alike. The image without an id goes, and the other one keeps only its id
  // and content.
  expect(read?.[1]).toEqual({ storageKey: "image:1", seconds: "5", images: [{ id: "1", content: "blob:2" }] });
  // JSON.stringify runs out of stack on deep enough nesting. As formatEnvelope puts all projects
  // into one text, a single such node would keep every project from being written.
  const nested = JSON.parse("[".repeat(9000) + "]".repeat(9000));
  store().importProject({ title: "Deep", nodes: [{ id: "n", type: "text", metadata: { nested } }] });
  expect(() => JSON.stringify(store().projects)).not.toThrow();
  const { id } = only();
  store().replaceProjects([{ ...only(), nested }]);
  expect([only().id, "nested" in only()]).toEqual([id, false]);
});

test("a node that stands in a canvas twice is there once, with its picture", () => {
  const holding = (id: string, content: string) => ({ ...node(id), metadata: { content } });
  const twice = [holding("a", "first"), holding("b", "b"), holding("a", "last"), holding("b", "")];
  store().importProject({ nodes: twice });
  // A node keeps the place of its first copy and takes the last copy that has content: "a" becomes
  // "last", but "b" stays "b" because its later copy is empty.
  expect(only().canvases[0]?.nodes).toEqual([holding("a", "last"), holding("b", "b")]);
  const [canvas] = only().canvases;
  store().replaceProjects([{ ...only(), canvases: [{ ...canvas, nodes: [twice[1], twice[1]] }] }]);
  expect(only().canvases[0]?.nodes).toEqual([twice[1]]);
});

test("a synchronised list never replaces a project by one that can't be read, nor forgets its folder", () => {
  const { projectId } = store().createProject("Film");
  store().setProjectWorkspacePath(projectId, "/films");
  const project = only();
  // An import would drop just the bad node. Here that would lose part of a project already held,
  // so the whole incoming version is passed over, and the unreadable "bad" isn't added either.
  store().replaceProjects([{ ...project, canvases: [{ id: "c", nodes: [{ id: "n", type: null }] }] }, { id: "bad" }]);
  expect(store().projects).toEqual([project]);
  // The folder is missing from the incoming project, so the value held here is carried over to the
  // newer version.
  const { workspacePath: _, ...remote } = project;
  store().replaceProjects([{ ...remote, title: "Newer" }]);
  expect(only()).toMatchObject({ title: "Newer", workspacePath: "/films" });
});

test("migrated media replace whole metadata and leave the canvas's time alone", () => {
  const { projectId, canvasId } = store().createProject("Film");
  store().updateCanvas(projectId, canvasId, { nodes: [node("a"), node("b")] });
  const { updatedAt, nodes } = canvasOf(canvasId);
  const change = (content: string) => ({ canvasId, nodeId: "a", metadata: { content } });
  expect(store().applyCanvasAssetMigration(projectId, [])).toBe(false);
  // Two changes for the same node apply in order, so "2" is what remains.
  expect(store().applyCanvasAssetMigration(projectId, [change("1"), change("2")])).toBe(true);
  expect(canvasOf(canvasId)).toMatchObject({ updatedAt, nodes: [{ metadata: { content: "2" } }, nodes[1]] });
  // The node that no change names keeps its identity.
  expect(canvasOf(canvasId).nodes[1]).toBe(nodes[1]);
});
