/*
 * Tests how files of a project are stored, read, watched and restored, in a real page against a
 * host that lives in memory. Each test starts with a fresh host on the window and a project "p"
 * that has no folder yet; afterwards what the page remembers of its files is forgotten. Bytes pass
 * through the host's write into a map and come back through its read, mostly as addresses whose
 * contents the tests fetch. Changes are announced by hand, so a file can also change without the
 * page being told.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  LARGE_FILE,
  type ProjectAssetChange,
  type ProjectAssetRecord,
  type ProjectAssetWriteInput,
} from "../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import type { ProjectFileAssetRef } from "../../types/media.ts";
import { createProjectRecord } from "../store/project-records.ts";
import { useProjectStore } from "../store/project-store.ts";
import {
  ensureProjectAssetWorkspace,
  getCanvasAssetBlob,
  isCanvasAssetMissing,
  onCanvasAssetChanged,
  resolveCanvasAssetUrl,
  restoreSyncedAsset,
  statSyncedProjectAsset,
  storeCanvasImage,
  storeCanvasMedia,
  storeCanvasModelFile,
} from "./project-assets.ts";
import { forgetProjectFiles } from "./project-files.ts";

const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
/**
 * Names no folder, so that has to come from the project or from the host.
 */
const target = {
  projectId: "p",
  projectTitle: "Film",
  canvasId: "c",
  nodeId: "n",
  source: { type: "generated" },
} as const;

/** The host's side of one project: its files by asset id. */
function createHost() {
  const files = new Map<string, { bytes: Uint8Array | Blob; record: ProjectAssetRecord }>();
  const writes: ProjectAssetWriteInput[] = [];
  const listeners = new Set<(event: ProjectAssetChange) => void>();
  // Told the asset id at each read, even one that finds nothing, so that a test can tell a new
  // read from an address that was kept.
  const reads = vi.fn();
  const refOf = ({ assetId, revision }: ProjectAssetRecord): ProjectFileAssetRef => ({
    backend: "project-file",
    projectId: "p",
    assetId,
    relativePath: assetId,
    revision,
  });
  const bridge = {
    agent: { ensureProjectWorkspace: vi.fn(async () => ({ ok: true, path: "/film" })) },
    projectAssets: {
      async write(input: ProjectAssetWriteInput) {
        writes.push(input);
        // The input is already in the list, so the first file is "a1" and the next "a2"; tests
        // below rely on it.
        const assetId = `a${writes.length}`;
        const { mimeType, bytes } = input;
        // Large files arrive as a Blob and others as plain bytes, and the two tell their size
        // differently.
        const size = bytes instanceof Blob ? bytes.size : bytes.length;
        const record = { projectId: "p", assetId, revision: 1, mimeType, bytes: size } as ProjectAssetRecord;
        files.set(assetId, { bytes, record });
        return { ok: true, value: { record, ref: refOf(record) } };
      },
      async read({ ref }: { ref: ProjectFileAssetRef }) {
        reads(ref.assetId);
        const value = files.get(ref.assetId);
        return value ? { ok: true, value } : { ok: false, error: "gone" };
      },
      // This answer and the next are fixed: the test of refusals expects null from the one and the
      // error text from the other.
      stat: async () => ({ ok: true, value: { status: "missing" } }),
      restore: async () => ({ ok: false, error: "refused" }),
      // Answers only for folders that have moved: "/old/film" becomes "/new/film", while "/film"
      // is left out of the result.
      findMovedWorkspaces: async (folders: Record<string, string>) => ({
        ok: true,
        value: Object.fromEntries(
          Object.entries(folders).flatMap(([id, path]) =>
            path.startsWith("/old") ? [[id, path.replace("/old", "/new")]] : [],
          ),
        ),
      }),
      onChanged(listener: (event: ProjectAssetChange) => void) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    },
  };
  // Calls the listeners at once, so they have run before the next line of a test.
  const emit = (event: ProjectAssetChange) => {
    for (const listener of listeners) listener(event);
  };
  return { bridge, files, writes, reads, emit };
}
let host: ReturnType<typeof createHost>;
const contentOf = async (url: string) => (await fetch(url)).text();

beforeEach(() => {
  host = createHost();
  window.lumavane = host.bridge as unknown as LumavaneBridge;
  const project = { id: "p", title: "Film", canvases: [] };
  useProjectStore.setState({ projects: [project as never] });
});
afterEach(() => {
  // What is known of a project's files is held in a module and would otherwise last into the next
  // test.
  forgetProjectFiles("p");
  delete window.lumavane;
  useProjectStore.setState({ projects: [] });
});

test("a project gets its folder before the first file, and later files go where it is then", async () => {
  // Both start together, so the second needs the folder while the first is still getting it; the
  // host must be asked for it just once.
  const [image, film] = await Promise.all([
    storeCanvasImage(PIXEL, target),
    storeCanvasMedia(new Blob(["film"], { type: "application/x-film;codecs=a" }), target),
  ]);
  expect(host.bridge.agent.ensureProjectWorkspace.mock.calls).toEqual([["p", "Film"]]);
  expect(image).toMatchObject({ width: 1, height: 1, mimeType: "image/gif", assetRef: { backend: "project-file" } });
  expect(await contentOf(film.url)).toBe("film");
  expect(host.writes.map(({ workspacePath }) => workspacePath)).toEqual(["/film", "/film"]);
  // Takes out the random part: a name like "asset-Ab3_x9-Q.gif" becomes "asset.gif". The names are
  // sorted because either write may come first. The ending "xfilm" comes from the type, without
  // its parameters and its hyphen.
  const names = host.writes.map(({ name }) => name.replace(/^asset-[\w-]{8}\./, "asset."));
  expect(names.sort()).toEqual(["asset.gif", "asset.xfilm"]);
  expect(host.writes[0]?.source).toEqual({ type: "generated", canvasId: "c", nodeId: "n" });

  useProjectStore.getState().setProjectWorkspacePath("p", "/moved");
  // The folder given here is out of date and must lose to the one that the project has now. The
  // file has no type of its own, so the expected one must come from its name.
  await storeCanvasModelFile(new File(["3d"], "cube.glb"), { ...target, workspacePath: "/film" });
  expect(host.writes.at(-1)).toMatchObject({
    workspacePath: "/moved",
    name: "cube.glb",
    mimeType: "model/gltf-binary",
  });
});

test("the page holds no large file; of the user's own it shows the copy that the host has made", async () => {
  // Exactly LARGE_FILE bytes already count as large.
  const film = new Uint8Array(LARGE_FILE);
  const chosen = await storeCanvasModelFile(new File([film], "cube.glb"), target);
  expect(host.writes[0]?.bytes).toBeInstanceOf(Blob);
  // The address of the user's own large file is made from the host's copy, which takes one read.
  // The generated film and the smaller file below add none.
  expect(host.reads).toHaveBeenCalledTimes(1);
  expect((await (await fetch(chosen.url)).blob()).size).toBe(film.length);
  await storeCanvasMedia(new Blob([film], { type: "application/x-film" }), target);
  // One byte less, and the file is handed over as plain bytes.
  await storeCanvasModelFile(new File([film.subarray(1)], "cube.glb"), target);
  expect(host.writes.map(({ bytes }) => bytes instanceof Blob)).toEqual([true, true, false]);
  expect(host.reads).toHaveBeenCalledTimes(1);
});

test("a film is in its folder before it is measured, and measuring ends though a hidden page loads none", async () => {
  vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  // With a setter that does nothing, no film ever loads and no event of the player comes, so
  // measuring has to end by itself.
  vi.spyOn(HTMLMediaElement.prototype, "src", "set").mockImplementation(() => {});
  const stored = storeCanvasMedia(new Blob(["film"], { type: "video/x-film" }), target);
  // The result isn't awaited yet: the write has to show up first, whatever becomes of the
  // measuring.
  await expect.poll(() => host.writes).toHaveLength(1);
  // A film that can't be measured gets 1280 by 720.
  expect(await stored).toMatchObject({ width: 1280, height: 720, assetRef: { assetId: "a1" } });
  vi.restoreAllMocks();
});

test("a file is read once, again after a change, and not at all while it is missing", async () => {
  useProjectStore.getState().setProjectWorkspacePath("p", "/film");
  const record = { projectId: "p", assetId: "x", revision: 1, mimeType: "text/plain" } as ProjectAssetRecord;
  const ref: ProjectFileAssetRef = {
    backend: "project-file",
    projectId: "p",
    assetId: "x",
    relativePath: "x",
    revision: 1,
  };
  // Replaces the bytes on the host's side only; the page learns of it when a test emits an event.
  const put = (content: string) => host.files.set("x", { record, bytes: new TextEncoder().encode(content) });
  put("old");
  const heard: string[] = [];
  const off = onCanvasAssetChanged("p", "x", ({ type }) => heard.push(type));
  const url = await resolveCanvasAssetUrl(ref);
  // Another revision in the reference makes no difference: the same asset keeps its address until
  // a change is announced.
  expect(await resolveCanvasAssetUrl({ ...ref, revision: 7 })).toBe(url);
  expect(host.reads).toHaveBeenCalledTimes(1);

  put("new");
  host.emit({ type: "changed", record: { ...record, revision: 2 } });
  host.emit({ type: "changed", record: { ...record, assetId: "y" } });
  expect(await contentOf(await resolveCanvasAssetUrl(ref))).toBe("new");

  host.emit({ type: "missing", ref });
  // While the file is missing the fallback comes without a question to the host, so the count
  // below stays at two: one read for "old", one for "new".
  expect(await resolveCanvasAssetUrl(ref, "fallback")).toBe("fallback");
  expect(isCanvasAssetMissing(ref)).toBe(true);
  expect(host.reads).toHaveBeenCalledTimes(2);

  // The change comes while the read from before it is still on its way.
  host.emit({ type: "changed", record });
  // Left open while the bytes are replaced: whoever asked before the change must still get what is
  // there after it. The file also counts as present again.
  const slow = resolveCanvasAssetUrl(ref);
  put("newest");
  host.emit({ type: "changed", record });
  expect(await contentOf(await slow)).toBe("newest");

  // The player and the cover of a film need it at the same time.
  host.emit({ type: "changed", record });
  // Counts from zero, so that the single read below is the one both callers share.
  host.reads.mockClear();
  const [player, cover] = await Promise.all([resolveCanvasAssetUrl(ref), getCanvasAssetBlob(ref)]);
  expect([await contentOf(player), await cover?.text()]).toEqual(["newest", "newest"]);
  expect(host.reads).toHaveBeenCalledTimes(1);

  // Nobody told of this change: the project's folder wasn't watched.
  put("unseen");
  // Without an event the known address stays in use, old bytes and all. Forgetting another project
  // changes nothing; forgetting this one leads to a new read.
  expect(await contentOf(await resolveCanvasAssetUrl(ref))).toBe("newest");
  forgetProjectFiles("other");
  expect(await contentOf(await resolveCanvasAssetUrl(ref))).toBe("newest");
  forgetProjectFiles("p");
  expect(await contentOf(await resolveCanvasAssetUrl(ref))).toBe("unseen");
  off();
  // Comes after the listener was taken off, so it is absent from the list below, as is the change
  // of "y". The five entries are the events for "x" in the order they were emitted.
  host.emit({ type: "missing", ref });
  expect(heard).toEqual(["changed", "missing", "changed", "changed", "changed"]);
});

test("files of a deleted project can still be read, after a restart too: others may show them", async () => {
  const { assetRef } = await storeCanvasMedia(new Blob(["film"], { type: "application/x-film" }), target);
  useProjectStore.getState().deleteProjects(["p"]);
  // The query makes the browser load the module a second time, with none of what the first one has
  // in memory. The folder of the deleted project must therefore be known from elsewhere.
  const restarted = "./project-files.ts?restarted";
  const { readProjectFile }: typeof import("./project-files.ts") = await import(/* @vite-ignore */ restarted);
  expect((await readProjectFile(assetRef as ProjectFileAssetRef))?.record).toMatchObject({ assetId: "a1" });

  // What was still on its way lies with them.
  await storeCanvasImage(PIXEL, { ...target, projectTitle: "" });
  // The late file goes to the folder the project had, and the host isn't asked to make another for
  // a project that is gone.
  expect(host.writes.at(-1)?.workspacePath).toBe("/film");
  expect(host.bridge.agent.ensureProjectWorkspace).toHaveBeenCalledOnce();
});

test("after the home folder was renamed, files are read and written below the new one, and no project counts as changed", async () => {
  const updatedAt = "2027-01-01T00:00:00.000Z";
  const film = { ...createProjectRecord("Film"), id: "p", updatedAt, workspacePath: "/old/film" };
  const deleted = { ...film, id: "deleted", workspacePath: "/old/deleted" };
  // Projects are put in and one is deleted while the store counts as not yet loaded; declaring it
  // loaded afterwards imitates the start of a page with saved data.
  useProjectStore.setState({ hydrated: false, hydrationStatus: "pending", projects: [film, deleted] });
  useProjectStore.getState().deleteProjects(["deleted"]);
  useProjectStore.setState({ hydrated: true, hydrationStatus: "success" });

  const read = vi.spyOn(host.bridge.projectAssets, "read");
  const ref = { backend: "project-file", projectId: "deleted", assetId: "a" } as ProjectFileAssetRef;
  // Neither call waits for the other, so each has to find the new folder by itself: the write for
  // a living project, the read for a deleted one.
  await Promise.all([storeCanvasImage(PIXEL, target), getCanvasAssetBlob(ref)]);
  expect(host.writes[0]?.workspacePath).toBe("/new/film");
  expect(read).toHaveBeenCalledWith({ workspacePath: "/new/deleted", ref });
  // The whole record is compared, with its time of change: only the folder may differ, or the move
  // would pass for an edit.
  expect(useProjectStore.getState().projects).toEqual([{ ...film, workspacePath: "/new/film" }]);
});

test("what the host refuses is told, and what can't be read gives the fallback", async () => {
  const ref: ProjectFileAssetRef = {
    backend: "project-file",
    projectId: "p",
    assetId: "z",
    relativePath: "z",
    revision: 1,
  };
  // At first the project has no folder at all; after the next line it has one, but the host
  // doesn't know the file. Both must end the same way.
  expect([await resolveCanvasAssetUrl(ref, "f"), await getCanvasAssetBlob(ref)]).toEqual(["f", null]);
  useProjectStore.getState().setProjectWorkspacePath("p", "/film");
  expect([await resolveCanvasAssetUrl(ref, "f"), await getCanvasAssetBlob(ref)]).toEqual(["f", null]);
  expect(await statSyncedProjectAsset(ref)).toBeNull();
  const asset = {
    projectId: "p",
    assetId: "z",
    relativePath: "z",
    revision: 1,
    originalName: "z",
    kind: "other",
  } as const;
  const restored = { ...asset, mimeType: "", blob: new Blob(["z"]) };
  expect(await restoreSyncedAsset(restored)).toEqual({ ok: false, error: "refused" });
  host.bridge.agent.ensureProjectWorkspace.mockRejectedValue(new Error("no disk"));
  // "q" has no folder yet, so the host must be asked. Its exception has to come back as an answer,
  // not be thrown on.
  expect(await ensureProjectAssetWorkspace({ projectId: "q" })).toEqual({ ok: false, error: "no disk" });
});

test("on the web site media go to the page's database", async () => {
  // A page without the bridge is the web site, and nothing can be written to a project's folder.
  delete window.lumavane;
  const image = await storeCanvasImage(PIXEL, target);
  expect(image.assetRef).toEqual({ backend: "indexeddb", storageKey: image.storageKey });
  expect(image.storageKey).toMatch(/^image:[\w-]{21}$/);
  expect(await resolveCanvasAssetUrl(image.assetRef)).toBe(image.url);
  const model = await storeCanvasModelFile(new File(["3d"], "cube.glb"));
  // A model file gets a key of the kind "glb" and no reference, unlike the image above, which has
  // both.
  expect([model.storageKey?.slice(0, 4), model.assetRef]).toEqual(["glb:", undefined]);
  expect(await ensureProjectAssetWorkspace({ projectId: "p" })).toMatchObject({ ok: false });
  const blob = new Blob(["a"], { type: "audio/wav" });
  const asset = {
    projectId: "p",
    assetId: "z",
    relativePath: "z",
    revision: 1,
    originalName: "z",
    kind: "audio",
  } as const;
  const restored = await restoreSyncedAsset({ ...asset, mimeType: "", blob });
  // Fails with the reason given, and lets the compiler know that there is a reference below.
  if (!restored.ok) throw new Error(restored.error);
  expect(await (await getCanvasAssetBlob(restored.ref))?.text()).toBe("a");
});
