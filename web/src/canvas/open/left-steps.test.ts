/*
 * Checks the limit on nodes held in left undo steps, against real canvas records in the shared
 * project store, since steps of a canvas that isn't found there are ignored.
 */
import { expect, test } from "vitest";
import { createCanvasRecord, createProjectRecord } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { contentOf } from "./board.ts";
import { type CanvasSteps, leaveSteps, takeSteps } from "./left-steps.ts";

test("a long run over large canvases forgets the steps of the one that was left first", () => {
  const ids = ["first", "second", "third", "untouched"];
  const canvases = ids.map((id) => ({ ...createCanvasRecord(id), id }));
  useProjectStore.setState({ projects: [{ ...createProjectRecord("p"), canvases }] });
  const committed = contentOf({ ...createCanvasRecord("c"), activeChatId: null, nodes: Array(80_000) });
  // Each canvas counts 51 snapshots of 80,000 nodes, 4,080,000 in all: two fit under the limit of
  // 10,000,000, the third makes 12,240,000.
  const steps: CanvasSteps = { done: Array(50).fill(committed), committed, undone: [] };
  for (const id of ids.slice(0, 3)) leaveSteps(id, steps);
  leaveSteps("untouched", { ...steps, done: [] });
  expect(ids.filter((id) => takeSteps(id))).toEqual(["second", "third"]);
  useProjectStore.setState({ projects: [] });
});
