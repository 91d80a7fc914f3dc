/*
 * Runs pickLibraryEntityRef on an open canvas session, with the project store and the asset
 * library as they are and pictures drawn by the browser. One asset is picked several times: twice
 * at once, again when its node exists, and after that node was given another file. The node count
 * and the returned ids show whether a node was found or made.
 */
import { afterEach, expect, test, vi } from "vitest";
import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { useProjectStore } from "../../../project/store/project-store.ts";
import { importFilesIntoNode } from "../../open/actions/import-into-node.ts";
import { canvasHost } from "../../open/canvas-host.ts";
import { type CanvasSession, openSession } from "../../open/canvas-session.ts";
import { pickLibraryEntityRef } from "./pick-library-ref.ts";

/**
 * Kept outside the test so that afterEach can close it even when an expectation fails.
 */
let session: CanvasSession | null = null;
afterEach(() => session?.close());

async function picture(width: number, height: number): Promise<string> {
  const surface = Object.assign(document.createElement("canvas"), { width, height });
  surface.getContext("2d")?.fillRect(0, 0, 9, 9);
  return surface.toDataURL();
}

test("a picture of the library stands beside the script once, until its node shows another one", async () => {
  // The project is created after the store has loaded.
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  const { createProject, updateCanvas } = useProjectStore.getState();
  const { projectId, canvasId } = createProject("p");
  const script = createCanvasNode("script", { x: 0, y: 0 });
  updateCanvas(projectId, canvasId, { nodes: [script] });
  session = openSession(projectId, canvasId);
  if (!session) throw new Error("the canvas did not open");
  const { canvas } = session;
  const dataUrl = await picture(800, 400);
  // Known by nothing but its id, like the files of a library on disk.
  const assetId = useAssetLibraryStore.getState().addAsset({
    kind: "image",
    title: "Tom",
    tags: [],
    coverUrl: dataUrl,
    data: { dataUrl, width: 800, height: 400, bytes: 1, mimeType: "image/png" },
  });
  const pick = () => pickLibraryEntityRef(canvasHost(canvasId), script.id, assetId);

  // Both calls look for a node before either has made one. The second is stopped by the search
  // that is repeated after storing the file; without that there would be two nodes.
  const [first, second] = await Promise.all([pick(), pick()]);
  // Three undefined results would pass here too; the checks of the nodes below rule that out.
  expect([second, await pick()]).toEqual([first, first]);
  const { nodes, connections } = canvas.board.getState();
  expect(nodes).toHaveLength(2);
  // 800 by 400 is scaled by 0.8 to fit the box, which keeps the ratio of 2 to 1.
  expect(nodes[1]).toMatchObject({ id: first, title: "Tom", width: 640, height: 320 });
  expect(nodes[1]?.position.x).toBe(script.position.x + script.width + 96);
  expect(connections).toMatchObject([{ fromNodeId: script.id, toNodeId: first }]);

  const other = await (await fetch(await picture(30, 30))).blob();
  await importFilesIntoNode(canvas, [new File([other], "other.png", { type: "image/png" })], { nodeId: first });
  expect(await pick()).not.toBe(first);
  expect(canvas.board.getState().nodes).toHaveLength(3);
  // Node and connection are added in one edit, so a single undo takes the new picture away.
  canvas.history.undo();
  expect(canvas.board.getState().nodes).toHaveLength(2);
  expect(await pickLibraryEntityRef(canvasHost(canvasId), script.id, "unknown")).toBeUndefined();
});
