/*
 * Drives the clean-up of project files with fake timers, on a board whose nodes each hold one
 * cached file. A file goes only when two looks, five seconds apart, both find it without a node
 * and without a follower.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { ProjectAssetRecord } from "../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { cacheProjectFile, onCanvasAssetChanged, unfollowedProjectFiles } from "../../project/media/project-files.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { createBoard } from "./board.ts";
import { letGoFiles } from "./let-go-files.ts";

afterEach(() => {
  vi.useRealTimers();
  delete window.lumavane;
});

test("the bytes of a deleted picture are let go, those that somebody shows stay", async () => {
  vi.useFakeTimers();
  window.lumavane = { projectAssets: { onChanged: () => () => {} } } as unknown as LumavaneBridge;
  const store = (assetId: string): CanvasNode => {
    cacheProjectFile({ projectId: "p", assetId, mimeType: "image/png" } as ProjectAssetRecord, new Uint8Array(1));
    const assetRef = { backend: "project-file", projectId: "p", assetId, relativePath: "", revision: 1 } as const;
    return { ...createCanvasNode("image", { x: 0, y: 0 }, { assetRef }), id: assetId };
  };
  const board = createBoard({ nodes: ["kept", "deleted", "followed"].map(store) });
  const stop = letGoFiles(board, "p");
  const unfollow = onCanvasAssetChanged("p", "followed", () => {});
  const held = () => unfollowedProjectFiles("p").sort();

  board.edit(({ nodes }) => ({ nodes: nodes.filter(({ id }) => id === "kept") }));
  // Its node was deleted while it was on its way.
  store("late");
  // The first look only notes "deleted" and "late" as unused, so their bytes are still held, and
  // sets the timer for a second look.
  vi.advanceTimersByTime(5_000);
  expect(held()).toEqual(["deleted", "kept", "late"]);
  const [added] = [store("added")];
  board.edit(({ nodes }) => ({ nodes: [...nodes, added] }));
  // The second look drops both noted files; "added" has a node by now.
  vi.advanceTimersByTime(5_000);
  expect(held()).toEqual(["added", "kept"]);
  unfollow();
  // "followed" lost its node too, but its follower kept it out of both looks, so its bytes are
  // still there.
  expect(held()).toEqual(["added", "followed", "kept"]);
  stop();
});
