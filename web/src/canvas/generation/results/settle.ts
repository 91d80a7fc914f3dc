import { failNode } from "../../../project/model/node-results.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { closeStoppedNode } from "../../open/unfinished-runs.ts";
import { type Run, updateNode } from "../run.ts";

/** The user has put a file of his own into the waiting node, which waits for nothing any more. */
export const isFilled = ({ metadata: { content, status } }: CanvasNode): boolean =>
  Boolean(content) && status === "success";

/** A newer run may have taken the node over: what it shows then is that run's. */
const isStillOurs = ({ host, controller }: Run, nodeId: string): boolean =>
  host.aborts.entries().every((entry) => entry.targetNodeId !== nodeId || entry.controller === controller);

/** The configuration node shows how its run ended; other sources were never marked. */
export function settleSource(run: Run, error?: string): void {
  const { host, source } = run;
  if (source?.type !== "config" || !isStillOurs(run, source.id)) return;
  updateNode(host, source.id, (node) => ({
    ...node,
    metadata: { ...node.metadata, status: error ? "error" : "success", errorDetails: error },
  }));
}

/** Leaves nothing waiting after a run that was stopped or replaced. */
export function closeStoppedRun(run: Run): void {
  const ids = [run.source?.type === "config" ? run.source.id : undefined, run.resultId];
  for (const id of ids) if (id && isStillOurs(run, id)) updateNode(run.host, id, closeStoppedNode);
}

export function failRun(run: Run, error: string): void {
  const { resultId } = run;
  if (resultId && isStillOurs(run, resultId)) updateNode(run.host, resultId, (node) => failNode(node, error));
  settleSource(run, error);
}
