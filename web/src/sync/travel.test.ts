/*
 * Sends projects from one machine to another and looks at what is left of them:
 * `departingProjects` makes the manifest, a pass through JSON stands for the way over the server,
 * and `arrivingProjects` reads it. Records that can't be read and those of the oldest kind make
 * the journey too. The last tests check the steps on which this rests: how addresses become
 * storage keys and come back, which media a record names, and the hash from which ids are made.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { sha256 } from "../lib/sha256.ts";
import { atOnce } from "../lib/slices.ts";
import { createCanvasRecord, createProjectRecord } from "../project/store/project-records.ts";
import type { CanvasNode, NodeMetadata, Project } from "../types/canvas.ts";
import type { AssetRef } from "../types/media.ts";
import type { ScriptEntity } from "../types/script.ts";
import { withDeadUrls, withoutObjectUrls } from "./addresses.ts";
import { arrivingProjects, collectMedia, departingProjects } from "./travel.ts";
import { canvasContent } from "./versions.ts";

const url = "blob:http://app.lumavane.localhost/0f8fad5b-d9cb-469f-a165-70867728950e";
const file: AssetRef = {
  backend: "project-file",
  assetId: "f",
  projectId: "p",
  relativePath: "a/b c.png",
  revision: 1,
};
const nodeOf = (id: string, metadata: NodeMetadata): CanvasNode => ({
  id,
  type: "image",
  title: id,
  position: { x: 0, y: 0 },
  width: 1,
  height: 1,
  metadata,
});
/**
 * The id has to be the `projectId` of `file` above, and the folder is there to be found missing
 * later.
 */
const projectOf = (...nodes: CanvasNode[]): Project => ({
  ...createProjectRecord("Film"),
  id: "p",
  workspacePath: "/home/me/secret",
  canvases: [{ ...createCanvasRecord("Board"), id: "c", nodes }],
});
/**
 * The queued slot holds in `before` what it showed earlier, and falls back to that when it
 * departs.
 */
const entity: ScriptEntity = {
  id: "e",
  projectId: "p",
  name: "Ada",
  group: "character",
  refs: [{ id: "r", label: "", state: "queued", before: { state: "ready", storageKey: "image:old" } }],
  createdAt: "2026-01-01T00:00:00.000Z",
  updatedAt: "2026-01-01T00:00:00.000Z",
};
const departing = (...given: Parameters<typeof departingProjects>) => atOnce(departingProjects(...given));
const nothing = { entitiesOf: () => [], unread: [] };
/**
 * Drops fields that are `undefined` and cuts all ties to the objects given, as a real upload does.
 */
const travel = (value: unknown): unknown => JSON.parse(JSON.stringify(value));

test("projects travel without folders, addresses and runs, and are the same where they arrive", () => {
  const loading = {
    id: "2",
    status: "loading",
    content: "",
    naturalWidth: 0,
    naturalHeight: 0,
    bytes: 0,
    mimeType: "",
  };
  // One node for each case: an address with a storage key, one with a file of the project, plain
  // text that merely begins like an address, and a run in progress.
  const project = projectOf(
    nodeOf("stored", { content: url, storageKey: "image:abc", references: [url, "image:def"] }),
    nodeOf("file", { content: url, assetRef: file }),
    nodeOf("text", { content: "blob: a drop of ink" }),
    nodeOf("waiting", {
      status: "loading",
      isSubmitting: true,
      remoteTask: { id: "t", status: "pending", submittedAt: 1 },
      images: [loading as never],
    }),
  );
  const manifest = departing([project], { ...nothing, entitiesOf: () => [entity] });
  // The whole text is searched, so that a leftover at any depth is found.
  expect(JSON.stringify(manifest)).not.toMatch(/blob:http|secret|workspacePath|remoteTask|loading|isSubmitting|queued/);

  const { projects, entities, unread } = arrivingProjects(
    travel([...manifest, { id: "q", canvases: [], workspacePath: "/" }]) as unknown[],
  );
  // "q" has no canvases at all and still counts as readable.
  expect(unread).toEqual([]);
  expect(entities).toMatchObject([{ name: "Ada", refs: [{ state: "ready", storageKey: "image:old" }] }]);
  expect(projects.map(({ workspacePath }) => workspacePath)).toEqual([undefined, undefined]);
  const [board] = projects[0]?.canvases ?? [];
  // An address of an earlier page still says that the node has a picture.
  expect(board?.nodes.map(({ metadata }) => metadata.content?.slice(0, 7))).toEqual([
    "blob:nu",
    "blob:nu",
    "blob: a",
    undefined,
  ]);
  // One hash for whatever file is asked for, so that files make no difference between the two
  // sides.
  const files = { sha256Of: () => "hash" };
  const [before, after] = [project, projects[0]].map(
    (one) => one?.canvases[0] && canvasContent(one.canvases[0], "p", files),
  );
  // The first canvas still has its run and its live addresses: neither may count as a change, or
  // each sync would find one.
  expect(after).toBe(before);
  // What has arrived departs again just as it came, so a second journey adds nothing.
  expect(departing(projects, { ...nothing, entitiesOf: () => entities })[0]).toEqual(travel(manifest[0]));
});

test("what this version can't read goes back as it came, and the rest of its project is read", () => {
  const [known] = travel([projectOf(nodeOf("a", {}))]) as Project[];
  const strange = { id: "new", nodes: { of: "another kind" } };
  // A value that is no record, a record without known fields, and a project with one good canvas
  // and one whose `nodes` is no list.
  const values = [7, { id: "x", boards: [] }, { ...known, canvases: [...(known?.canvases ?? []), strange] }];
  const { projects, unread } = arrivingProjects(values);
  expect(projects).toMatchObject([{ id: "p", canvases: [{ id: "c" }] }]);
  // The third is split: its good canvas is read, and a copy of the project with only the strange
  // one is kept.
  expect(unread).toEqual([7, { id: "x", boards: [] }, { ...known, canvases: [strange] }]);
  // Unread records go out ahead of the projects, so "p" is in this manifest twice, yet only one of
  // the two can be read.
  const again = arrivingProjects(departing(projects, { ...nothing, unread }));
  expect(again.unread).toEqual(unread);
  expect(again.projects).toHaveLength(1);
});

test("a canvas of the oldest kind is the same one with each reading", () => {
  // There is no `canvases` here: the record is itself the canvas, and its id is made from that of
  // the record.
  const old = [{ id: "old", title: "Old", nodes: [nodeOf("a", {})], connections: [] }];
  const ids = [old, old].map((values) => arrivingProjects(values).projects[0]?.canvases[0]?.id);
  // Without this, two missing ids would pass as equal.
  expect(ids[0]).toBeTruthy();
  expect(ids[0]).toBe(ids[1]);
});

test("a saved picture keeps a cover that can be shown again", () => {
  const asset = { id: "a", coverUrl: url, data: { dataUrl: url, storageKey: "image:abc" } };
  const sent = withoutObjectUrls(asset);
  // The cover has no key beside it, but shares its address with the data and gets the same key.
  expect(sent).toEqual({ id: "a", coverUrl: "image:abc", data: { dataUrl: "image:abc", storageKey: "image:abc" } });
  expect(withDeadUrls(sent)).toMatchObject({
    coverUrl: expect.stringMatching(/^blob:/),
    data: { dataUrl: expect.stringMatching(/^blob:/), storageKey: "image:abc" },
  });
});

test("all media that a project needs are found, each once", () => {
  const nodes = [
    nodeOf("a", { storageKey: "glb:model", content: "image: no key" }),
    nodeOf("b", { references: ["pfile:p:f:1:a%2Fb%20c.png", "image:abc"], mask: { assetRef: file } }),
  ];
  // The text with a space is no key. The `pfile:` reference and the mask name one file, which is
  // listed once, where it came first.
  expect(collectMedia(nodes).map(({ key }) => key)).toEqual(["glb:model", "project:p:f", "image:abc"]);
});

test("hashes are those that everybody computes", () => {
  // Padding takes at least 9 bytes of a 64-byte block: 55 letters still fit into one and 56 need a
  // second, as 119 and 120 do with the next. The Chinese text and the emoji check that UTF-8 bytes
  // are hashed.
  for (const text of ["", "画布 🎬", ...[55, 56, 63, 64, 65, 119, 120, 5000].map((length) => "a".repeat(length))]) {
    expect(sha256(text)).toBe(createHash("sha256").update(text).digest("hex"));
  }
});
