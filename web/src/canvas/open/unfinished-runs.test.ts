/*
 * Puts the same five nodes through both ways of ending lost generations and compares the status
 * that each node is left with.
 */
import { expect, test } from "vitest";
import type { CanvasNode, NodeMetadata } from "../../types/canvas.ts";
import { closeLostRuns, markInterruptedGenerations } from "./unfinished-runs.ts";

const node = (id: string, metadata: NodeMetadata): CanvasNode => ({
  id,
  type: "image",
  title: id,
  position: { x: 0, y: 0 },
  width: 100,
  height: 100,
  metadata,
});
const picture = { content: "", naturalWidth: 0, naturalHeight: 0, bytes: 0, mimeType: "" };
const remoteTask = { id: "t", status: "pending", submittedAt: 0, sourceNodeId: "source" } as const;

test("what a task goes on with stays loading, the rest says why it ended", () => {
  // The source has no task of its own: it stays loading because the pending task of the second
  // node names it as sourceNodeId.
  const nodes = [
    node("source", { status: "loading" }),
    node("task", { status: "loading", images: [{ id: "i", status: "loading", ...picture, remoteTask }] }),
    node("cut", { status: "loading", images: [{ id: "i", status: "loading", ...picture }] }),
    node("running", { status: "loading" }),
    node("rest", { status: "success" }),
  ];
  expect(markInterruptedGenerations(nodes).map(({ metadata }) => metadata.status)).toEqual([
    "loading",
    "loading",
    "error",
    "error",
    "success",
  ]);
  expect(markInterruptedGenerations(nodes)[2]?.metadata.images?.[0]).toMatchObject({ status: "error" });
  expect(markInterruptedGenerations(nodes.slice(0, 2))).toHaveLength(2);

  // Here the callback spares the running node, which ended in an error above, where nothing was
  // said to run; the cut node comes to rest as idle instead.
  const revived = closeLostRuns(nodes, (id) => id === "running");
  expect(revived.map(({ metadata }) => metadata.status)).toEqual(["loading", "loading", "idle", "loading", "success"]);
});
