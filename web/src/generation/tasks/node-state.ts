import { deliverFilm, deliverPicture, patched, showSound, withMetadata } from "../../project/model/node-results.ts";
import type { CanvasNode, ImageItem, NodeMetadata } from "../../types/canvas.ts";
import type { AssetRef, StoredMedia } from "../../types/media.ts";
import { isActiveRemoteStatus, type NodeRemoteTaskSummary, type RemoteMediaTask } from "../../types/remote-task.ts";

type Nodes = readonly CanvasNode[];
/** What of a task its node tells. */
export type TaskState = Pick<
  RemoteMediaTask,
  "id" | "capability" | "target" | "status" | "submittedAt" | "phase" | "progress" | "error" | "recoveryPhase"
>;
/** The picture of a node that a task writes into, or the node itself. */
type Place = Pick<ImageItem, "id"> & Partial<ImageItem>;

export const summarize = (task: TaskState): NodeRemoteTaskSummary => ({
  ...(task.recoveryPhase && { recoveryPhase: task.recoveryPhase }),
  id: task.id,
  status: task.status,
  ...(task.phase && { phase: task.phase }),
  ...(task.progress !== undefined && { progress: task.progress }),
  submittedAt: task.submittedAt,
  ...(task.target.sourceNodeId && { sourceNodeId: task.target.sourceNodeId }),
});

const placeIn = (node: CanvasNode, { target }: TaskState): Place | undefined =>
  target.itemId
    ? node.metadata.images?.find((item) => item.id === target.itemId)
    : ({ ...node.metadata, id: node.id } as Place);

/** A file that the user has put into a waiting node: whatever is made for that node finds it at work, or failed. */
const isFilled = ({ content, status, remoteTask }: Partial<ImageItem>): boolean =>
  Boolean(content) && status === "success" && !remoteTask;

/** Where a task belongs, unless that place is gone, filled, or taken by a newer task. */
function findPlace(nodes: Nodes, task: TaskState): { node: CanvasNode; place: Place } | undefined {
  const node = nodes.find(({ id }) => id === task.target.nodeId);
  const place = node?.type === task.capability ? placeIn(node, task) : undefined;
  const shown = place?.remoteTask;
  const isTaken = shown && shown.id !== task.id && shown.submittedAt > task.submittedAt;
  return node && place && !isTaken && !(task.target.itemId === undefined && isFilled(place))
    ? { node, place }
    : undefined;
}

export const isTaskTargetPresent = (nodes: Nodes, task: TaskState): boolean => findPlace(nodes, task) !== undefined;

/** The task as its node shows it now; nothing when the node shows another one or is gone. */
export function getEmbeddedTask(
  nodes: Nodes,
  task: TaskState,
): (NodeRemoteTaskSummary & Pick<ImageItem, "errorDetails">) | undefined {
  const place = findPlace(nodes, task)?.place;
  const shown = place?.remoteTask;
  return shown?.id === task.id ? { ...shown, errorDetails: place?.errorDetails } : undefined;
}

const replace = (nodes: Nodes, before: CanvasNode, after: CanvasNode): CanvasNode[] =>
  (before === after ? nodes : nodes.map((node) => (node === before ? after : node))) as CanvasNode[];

type State = Pick<ImageItem, "errorDetails"> & Partial<Pick<ImageItem, "status">>;

function stateOf({ status, error }: TaskState): State {
  if (isActiveRemoteStatus(status)) return { status: "loading", errorDetails: undefined };
  return status === "succeeded" ? { errorDetails: undefined } : { status: "error", errorDetails: error || status };
}

/** A node of several pictures is as far as the best of them. */
function statusOfItems(items: readonly ImageItem[]): Pick<NodeMetadata, "status" | "errorDetails"> {
  if (items.some((item) => item.status === "success")) return { status: "success", errorDetails: undefined };
  if (items.some((item) => item.status !== "error")) return { status: "loading", errorDetails: undefined };
  return { status: "error", errorDetails: items[0]?.errorDetails };
}

function withState(node: CanvasNode, task: TaskState): CanvasNode {
  const state = { ...stateOf(task), remoteTask: summarize(task) };
  const { images = [] } = node.metadata;
  if (!task.target.itemId) return withMetadata(node, state);
  const items = images.map((item) => (item.id === task.target.itemId ? patched(item, state) : item));
  return withMetadata(node, { images: items, remoteTask: undefined, ...statusOfItems(items) });
}

/** The configuration node that a task was started from shows how it goes. */
function mirror(nodes: Nodes, target: CanvasNode, { target: { sourceNodeId } }: TaskState): CanvasNode[] {
  const source = nodes.find((node) => node.id === sourceNodeId && node.type === "config");
  const { status, errorDetails } = target.metadata;
  return source ? replace(nodes, source, withMetadata(source, { status, errorDetails })) : (nodes as CanvasNode[]);
}

const isWaitingFor = ({ metadata }: CanvasNode, sourceId: string): boolean =>
  [metadata, ...(metadata.images ?? [])].some(
    ({ remoteTask }) => remoteTask?.sourceNodeId === sourceId && isActiveRemoteStatus(remoteTask.status),
  );

/** The result's node was deleted: the configuration node that asked for it waits for nothing any more. */
function releaseSource(nodes: Nodes, { status, target: { sourceNodeId } }: TaskState): CanvasNode[] {
  const source = nodes.find((node) => node.id === sourceNodeId && node.type === "config");
  const isOver = !isActiveRemoteStatus(status) && source?.metadata.status === "loading";
  if (!source || !isOver || nodes.some((node) => isWaitingFor(node, source.id))) return nodes as CanvasNode[];
  return replace(nodes, source, withMetadata(source, { status: "idle", errorDetails: undefined }));
}

/** Writes how a task goes into its place. The same list comes back when there is nothing to change. */
export function applyTaskStateToNodes(nodes: Nodes, task: TaskState): CanvasNode[] {
  const found = findPlace(nodes, task);
  const shown = found?.place.remoteTask;
  // What has arrived stays, whatever is said about its task afterwards.
  const isDelivered = shown?.id === task.id && shown.status === "succeeded";
  if (!found) return releaseSource(nodes, task);
  if (isDelivered && task.status !== "succeeded") return nodes as CanvasNode[];
  const changed = withState(found.node, task);
  return mirror(replace(nodes, found.node, changed), changed, task);
}

const sameFile = (a: AssetRef | undefined, b: AssetRef | undefined): boolean =>
  a?.backend === "project-file" &&
  b?.backend === "project-file" &&
  a.assetId === b.assetId &&
  a.revision === b.revision;

const holds = (
  { content, storageKey, assetRef }: Partial<Pick<ImageItem, "content" | "storageKey" | "assetRef">>,
  media: StoredMedia,
): boolean =>
  sameFile(assetRef, media.assetRef) || (media.storageKey ? storageKey === media.storageKey : content === media.url);

/** Whether the task's place shows this very medium. */
export function isTaskOutputShown(nodes: Nodes, task: TaskState, output: StoredMedia): boolean {
  const node = findPlace(nodes, task)?.node;
  if (!node) return false;
  const places = task.capability === "image" ? [node.metadata, ...(node.metadata.images ?? [])] : [node.metadata];
  return places.some((place) => holds(place, output));
}

function withOutput(node: CanvasNode, task: TaskState, output: StoredMedia): CanvasNode {
  switch (task.capability) {
    case "image":
      return deliverPicture(node, task.target.itemId, output);
    case "video":
      return deliverFilm(node, output);
    case "audio":
      return showSound(node, output);
  }
}

export interface TaskDelivery {
  projectId: string;
  canvasId: string;
  task: TaskState;
  output?: { capability: RemoteMediaTask["capability"]; value: StoredMedia };
}

/** Puts a result and its task's state into the place that waits for it; once, however often it comes. */
export function applyTaskDelivery(nodes: Nodes, { task, output }: Pick<TaskDelivery, "task" | "output">): CanvasNode[] {
  if (!output) return applyTaskStateToNodes(nodes, task);
  const found = findPlace(nodes, task);
  if (!found || (found.place.remoteTask?.id === task.id && found.place.remoteTask.status === "succeeded")) {
    return nodes as CanvasNode[];
  }
  const done: TaskState = { ...task, status: "succeeded", progress: 100, phase: undefined, error: undefined };
  const changed = withState(withOutput(found.node, task, output.value), done);
  return mirror(replace(nodes, found.node, changed), changed, done);
}
