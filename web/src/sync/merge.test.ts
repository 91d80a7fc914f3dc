/*
 * Tests the merge of two machines' records without any network: both sides are built here, and the
 * remote one is mostly a JSON copy, so that it shares no object with the local one. Most tests
 * start from one stamped project and change its canvas on either side; the versions kept from that
 * start tell the merge which side was made from the other. Where nothing has to change, `toBe`
 * demands the very same object, since what is drawn depends on identity.
 */
import { expect, test } from "vitest";
import { waitingPicture } from "../project/model/node-results.ts";
import { createCanvasRecord, createProjectRecord } from "../project/store/project-records.ts";
import type { Canvas, CanvasNode, ImageItem, NodeMetadata, Project } from "../types/canvas.ts";
import type { ScriptEntity } from "../types/script.ts";
import { mergeEntities, mergeProjects, mergeRecords, stampProjects } from "./merge.ts";
import { joinedVersions } from "./versions.ts";

const files = { sha256Of: () => undefined };

const at = (hour: number) => new Date(Date.UTC(2026, 0, 1, hour)).toISOString();
const nodeOf = (id: string, metadata: NodeMetadata = {}): CanvasNode => ({
  id,
  type: "image",
  title: id,
  position: { x: 0, y: 0 },
  width: 1,
  height: 1,
  metadata,
});
const canvasOf = (nodes: CanvasNode[], fields: Partial<Canvas> = {}): Canvas => ({
  ...createCanvasRecord("Board", at(0)),
  id: "canvas",
  nodes,
  ...fields,
});
const projectOf = (...canvases: Canvas[]): Project => ({
  ...createProjectRecord("Film", at(0)),
  id: "project",
  canvases,
});
const sideOf = (projects: Project[]) => ({ projects, files });
/**
 * Going through JSON gives new objects, as a download would. A `toBe` against a local object can
 * then succeed only if the merge chose that one.
 */
const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value));
const merge = (local: Project[], remote: Project[], other = (title: string) => `${title} (other version)`) =>
  mergeProjects(sideOf(local), sideOf(copy(remote)), other);
const boards = (projects: Project[]) =>
  projects.flatMap(({ canvases }) => canvases.map(({ title, nodes }) => [title, ...nodes.map(({ id }) => id)]));

/**
 * The common ancestor. Stamping notes its version, which both sides then carry along in their
 * copies.
 */
const start = stampProjects(sideOf([projectOf(canvasOf([nodeOf("a"), nodeOf("b")]))]));
/**
 * Changes fields but keeps the versions of `start`. The merge stamps the new content itself and so
 * finds that it was made from `start`.
 */
const withCanvas = (fields: Partial<Canvas>): Project[] =>
  start.map((project) => ({ ...project, canvases: project.canvases.map((canvas) => ({ ...canvas, ...fields })) }));

// Here only the view and the time differ from `start`, there a node was added. Descent is asked
// before time, so the edit of hour 1 comes in against hour 9, while the viewport stays the local
// one.
test("an edit comes in although the canvas was looked at later, and disturbs nobody who looks at it", () => {
  const viewport = { x: 5, y: 5, k: 2 };
  const here = withCanvas({ viewport, updatedAt: at(9) });
  const [merged] = merge(here, withCanvas({ nodes: [nodeOf("a"), nodeOf("b"), nodeOf("c")], updatedAt: at(1) }));
  expect(merged?.canvases).toMatchObject([{ viewport, nodes: [{ id: "a" }, { id: "b" }, { id: "c" }] }]);
  // Node "a" has the same content on both sides, so the local object must survive in the merged
  // list.
  expect(merged?.canvases[0]?.nodes[0]).toBe(here[0]?.canvases[0]?.nodes[0]);
});

test("a file that is the same on both sides keeps its reference here: another program may be working on it", () => {
  const refOf = (assetId: string) =>
    ({
      backend: "project-file",
      projectId: "project",
      assetId,
      relativePath: `assets/${assetId}`,
      revision: 1,
    }) as const;
  // Each side knows the hash of its own file only, and both hashes are "content". That is how the
  // merge can tell that "second" there is "own" here.
  const sideWith = (assetId: string, x: number) => {
    const files = { sha256Of: (ref: { assetId: string }) => (ref.assetId === assetId ? "content" : undefined) };
    const node = { ...nodeOf("a", { assetRef: refOf(assetId) }), position: { x, y: 0 } };
    return { files, projects: withCanvas({ nodes: [node] }) };
  };
  const here = sideWith("own", 0);
  const projects = stampProjects(here);
  const met = (x: number) => {
    const there = sideWith("second", x);
    // The other side keeps the versions stamped here and gets its own nodes, so it counts as made
    // from this side rather than as a separate edit.
    const made = projects.map((project, index) => ({
      ...project,
      canvases: project.canvases.map((canvas) => ({
        ...canvas,
        nodes: there.projects[index]?.canvases[0]?.nodes ?? [],
      })),
    }));
    return mergeProjects({ ...here, projects }, { ...there, projects: copy(made) }, String);
  };
  // With x at 0 only the asset id differs. Contents are compared by hash, so nothing has changed
  // and the same list comes back.
  expect(met(0)).toBe(projects);
  // With x at 5 the node really differs and is taken over, but its file reference is turned back
  // into the local one.
  const [node] = met(5)[0]?.canvases[0]?.nodes ?? [];
  expect(node).toMatchObject({ position: { x: 5 }, metadata: { assetRef: refOf("own") } });
});

// Both edits come from `start` and neither from the other, so time decides: hour 2 keeps the
// place, and hour 1 becomes a canvas of its own.
test("of two edits the later has the place, and the other one stands beside it once, in whatever language", () => {
  const here = withCanvas({ nodes: [nodeOf("here")], updatedAt: at(1) });
  const there = withCanvas({ nodes: [nodeOf("there")], updatedAt: at(2) });
  const merged = merge(here, there);
  expect(boards(merged)).toEqual([
    ["Board", "there"],
    ["Board (other version)", "here"],
  ]);
  // The other machine merges the same pair and names the copy in its own language. The copy's id
  // is made from the canvas id and the lost content, so both machines arrive at the same id and no
  // third canvas appears.
  const elsewhere = merge(there, here, (title) => `${title}（另一版本）`);
  expect(merge(merged, elsewhere)).toBe(merged);
  expect(merge(merged, here)).toBe(merged);
  const edited = merged.map((project) => ({
    ...project,
    canvases: project.canvases.map((canvas) => ({ ...canvas, nodes: [...canvas.nodes, nodeOf("more")] })),
  }));
  // Work on both canvases comes in as a normal successor. The titles are left out of the
  // comparison because each machine chose its own.
  expect(boards(merge(elsewhere, edited)).map(([, ...ids]) => ids)).toEqual([
    ["there", "more"],
    ["here", "more"],
  ]);
});

test("a deleted canvas goes elsewhere too, unless somebody has worked on it or makes something for it", () => {
  const [canvas] = start[0]?.canvases ?? [];
  // A deletion names the versions that were deleted, not just the id. A canvas whose newest
  // version isn't among them has been worked on since and stays.
  const deletedCanvases = { canvas: canvas?.versions ?? [] };
  const deleted = start.map((project) => ({ ...project, canvases: [], deletedCanvases }));
  const waiting = nodeOf("a", { status: "loading", remoteTask: { id: "t", status: "pending", submittedAt: 1 } });
  const kept = (projects: Project[]) => boards(projects).length;
  expect(kept(merge(start, deleted))).toBe(0);
  expect(kept(merge(deleted, start))).toBe(0);
  expect(kept(merge(withCanvas({ nodes: [nodeOf("new")] }), deleted))).toBe(1);
  expect(kept(merge(deleted, withCanvas({ nodes: [nodeOf("new")] })))).toBe(1);
  // Stamped with the waiting node in it, so that the deletion names exactly this version. Only the
  // running task can keep the canvas now.
  const busy = stampProjects(sideOf(withCanvas({ nodes: [waiting] })));
  const sent = { canvas: busy[0]?.canvases[0]?.versions ?? [] };
  expect(kept(merge(busy, [{ ...projectOf(), deletedCanvases: sent }]))).toBe(1);
  // Deleted while it was being worked on elsewhere: nobody misses the version that was deleted.
  const revived = [{ ...projectOf(canvasOf([nodeOf("new")])), deletedCanvases }];
  // The new canvas wins from either side, and the named old version leaves no copy beside it.
  expect(boards(merge(start, revived))).toEqual([["Board", "new"]]);
  expect(boards(merge(revived, start))).toEqual([["Board", "new"]]);
  // The same content under another id is somebody else's.
  expect(kept(merge(withCanvas({ id: "other" }), deleted))).toBe(1);
  // A canvas that is merely absent on the other side, with no deletion noted, is not deleted here.
  expect(kept(merge(start, [projectOf()]))).toBe(1);
});

test("a node goes on waiting when another machine has changed or deleted it", () => {
  const run = { status: "loading", remoteTask: { id: "t", status: "pending", submittedAt: 1 } } as const;
  const here = withCanvas({ nodes: [nodeOf("a", run), nodeOf("b", run)] });
  const there = withCanvas({ nodes: [{ ...nodeOf("a", { status: "idle" }), title: "renamed" }, nodeOf("c")] });
  // What the other machine has was made from what this one had sent before.
  const sent = stampProjects(sideOf(here));
  const versions = sent[0]?.canvases[0]?.versions;
  // With the versions of what was sent, the answer replaces the local canvas. "a" then gets its
  // run back from here, and "b", which is missing there, is put behind the nodes that came.
  const answer = there.map((one) => ({ ...one, canvases: one.canvases.map((canvas) => ({ ...canvas, versions })) }));
  expect(merge(sent, answer)[0]?.canvases).toMatchObject([
    { nodes: [{ id: "a", title: "renamed", metadata: run }, { id: "c" }, { id: "b", metadata: run }] },
  ]);
});

test("a picture that has failed can still be asked for when another machine has moved its node", () => {
  const picture = { ...waitingPicture("i"), status: "error" } as const;
  const remoteTask = { id: "t", status: "timed_out", submittedAt: 1 } as const;
  const nodeWith = (...images: ImageItem[]) => nodeOf("a", { status: "error", images });
  const sent = stampProjects(sideOf(withCanvas({ nodes: [nodeWith({ ...picture, remoteTask })] })));
  const answer = copy(sent);
  // The copy keeps the versions of `sent`, so the moved node is taken over. It lacks the
  // `remoteTask`, which has to come back from the local picture.
  for (const canvas of answer[0]?.canvases ?? []) canvas.nodes = [{ ...nodeWith(picture), title: "moved" }];
  expect(merge(sent, answer)[0]?.canvases[0]?.nodes).toMatchObject([
    { title: "moved", metadata: { images: [{ remoteTask }] } },
  ]);
});

test("a long history doesn't push out what it has just taken in", () => {
  // Two histories of 100 and the new content compete for 100 places. Keeping one history first
  // would leave no room for the other; a fair share still reaches index 40 in both.
  const history = (name: string) => ({ versions: Array.from({ length: 100 }, (_, index) => `${name}${index}`) });
  const joined = joinedVersions(history("a"), history("b"), "content");
  expect(joined).toHaveLength(100);
  expect(joined).toEqual(expect.arrayContaining(["a0", "b0", "a40", "b40"]));
});

test("saved assets and logs follow their time, and a local one stays when it is as late", () => {
  // The record without an id is dropped, although its time is the latest here. "a" is a tie at 2
  // and stays local; "b" is later there, 3 against 1.
  const local = [{ id: "a", time: 2, is: "here" }, { id: "b", time: 1, is: "here" }, { time: 9 }];
  const remote = [
    { id: "a", time: 2, is: "there" },
    { id: "b", time: 3, is: "there" },
    { id: "c", time: at(0), is: "there" },
  ];
  const merged = mergeRecords<{ id?: string; time: unknown; is?: string }>(local, remote, "time");
  expect(merged.map(({ id, is }) => `${id} ${is}`)).toEqual(["c there", "b there", "a here"]);
});

test("a character that was changed elsewhere keeps the slot that waits for a picture here", () => {
  const slot = { id: "r", label: "", state: "empty" } as const;
  const entity: ScriptEntity = {
    id: "e",
    projectId: "project",
    name: "Ada",
    group: "character",
    refs: [{ ...slot, state: "queued", nodeId: "n" }],
    createdAt: at(0),
    updatedAt: at(1),
  };
  // Later than `entity` by an hour, so the name is taken, but the slot with the same id stays
  // queued.
  const theirs = { ...entity, name: "Ada L.", refs: [slot], updatedAt: at(2) };
  expect(mergeEntities([entity], [theirs])).toMatchObject([{ name: "Ada L.", refs: [{ state: "queued" }] }]);
  const mine = [{ ...entity, updatedAt: at(2) }];
  // At equal times the local entity stays, and with it the list itself.
  expect(mergeEntities(mine, [theirs])).toBe(mine);
});
