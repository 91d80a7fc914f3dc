/*
 * Checks that pasted media outlive their source project, by running the real project store and
 * canvas sessions against a host that keeps files in memory. The source canvas is copied from and
 * its project deleted, then the nodes are pasted into a second project. The paste is undone while
 * its files are still being copied, and redone afterwards. The nodes that come back must point at
 * the copies.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { ProjectAssetRecord, ProjectAssetWriteInput } from "../../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../../lib/desktop/types.ts";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { useProjectStore } from "../../../project/store/project-store.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { ProjectFileAssetRef } from "../../../types/media.ts";
import { type CanvasSession, openSession } from "../canvas-session.ts";
import { copySelection, pasteNodes } from "./clipboard.ts";
import { selectAll } from "./selection.ts";

const opened: CanvasSession[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it hands the sessions over, so none is closed twice.
  for (const session of opened.splice(0)) session.close();
  delete window.lumavane;
  useProjectStore.setState({ projects: [] });
});

/** The host's side: the files of each folder. */
function createHost() {
  const files = new Map<string, { bytes: Uint8Array; record: ProjectAssetRecord }>();
  const refOf = (projectId: string, assetId: string): ProjectFileAssetRef => ({
    backend: "project-file",
    projectId,
    assetId,
    relativePath: assetId,
    revision: 1,
  });
  // Called directly it seeds a file without counting as a `write`, so the mock counts only the
  // copies. Ids follow the size of the map: the seeds become `asset-0` and `asset-1`, the first
  // copy `asset-2`.
  const put = (folder: string, projectId: string, bytes: Uint8Array) => {
    const assetId = `asset-${files.size}`;
    const record = { projectId, assetId, revision: 1, mimeType: "text/plain", bytes: bytes.length };
    files.set(`${folder}/${assetId}`, { bytes, record: record as ProjectAssetRecord });
    return { record: record as ProjectAssetRecord, ref: refOf(projectId, assetId) };
  };
  const projectAssets = {
    write: vi.fn(async ({ workspacePath, projectId, bytes }: ProjectAssetWriteInput) => ({
      ok: true,
      value: put(workspacePath, projectId, bytes as Uint8Array),
    })),
    async read({ workspacePath, ref }: { workspacePath: string; ref: ProjectFileAssetRef }) {
      const value = files.get(`${workspacePath}/${ref.assetId}`);
      return value ? { ok: true, value } : { ok: false, error: "gone" };
    },
    onChanged: () => () => undefined,
    watch: async () => ({ ok: true }),
    unwatch: async () => ({ ok: true }),
  };
  const agent = { ensureProjectWorkspace: async (_: string, title: string) => ({ ok: true, path: `/${title}` }) };
  window.lumavane = { agent, projectAssets } as unknown as LumavaneBridge;
  return { put, write: projectAssets.write };
}

function open(title: string, nodes: CanvasNode[] = []) {
  const { createProject, setProjectWorkspacePath, updateCanvas } = useProjectStore.getState();
  const { projectId, canvasId } = createProject(title);
  setProjectWorkspacePath(projectId, `/${title}`);
  updateCanvas(projectId, canvasId, { nodes });
  const session = openSession(projectId, canvasId);
  if (!session) throw new Error("the canvas did not open");
  opened.push(session);
  return session.canvas;
}

test("nodes pasted from a project that is deleted by then get files of their own, undone meanwhile or not", async () => {
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  const { put, write } = createHost();
  const film = put("/source", "source", new TextEncoder().encode("film")).ref;
  const sound = put("/source", "source", new TextEncoder().encode("sound")).ref;
  const source = open("source", [
    createCanvasNode("file", { x: 0, y: 0 }, { assetRef: film, content: "blob:film" }),
    createCanvasNode("script", { x: 0, y: 0 }, { shots: [{ sfxAudio: { name: "sea", assetRef: sound } }] }),
  ]);
  // The real id exists only once the project is created, so the refs are corrected in place. The
  // host finds files by folder and asset id, which stay the same.
  for (const ref of [film, sound]) ref.projectId = source.projectId;
  // A stored name carries a folder and a suffix; the copy must be written under the plain name,
  // `Big-film.mov`.
  film.relativePath = "assets/imported/Big-film--0a1b2c3d.mov";
  selectAll(source.board);
  copySelection(source);
  useProjectStore.getState().deleteProjects([source.projectId]);

  const target = open("target");
  const { board, history, projectId } = target;
  pasteNodes(target);
  // Undone before the copies are stored, the nodes are off the board when the copies are settled.
  // Redo then brings back nodes with the old refs, which must be exchanged on the way.
  history.undo();
  await vi.waitFor(() => expect(write).toHaveBeenCalledTimes(2));
  expect(write.mock.calls.map(([{ name }]) => name)).toContain("Big-film.mov");
  // The mock counts a call when it starts, so the copies may not be recorded yet when the wait
  // above ends.
  await new Promise((resolve) => setTimeout(resolve, 100));
  history.redo();

  const [file, script] = board.getState().nodes.map(({ metadata }) => metadata);
  expect(file?.assetRef).toMatchObject({ projectId });
  expect(await (await fetch(file?.content ?? "")).text()).toBe("film");
  // The sound had no `content`, so it must gain none from its copy.
  expect(script?.shots).toEqual([
    { sfxAudio: { name: "sea", assetRef: expect.objectContaining({ projectId }), storageKey: undefined } },
  ]);
});
