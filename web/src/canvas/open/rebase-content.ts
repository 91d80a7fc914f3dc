import { patched } from "../../project/model/node-results.ts";
import type { CanvasNode, Connection, ImageItem, NodeField, NodeMetadata, TextItem } from "../../types/canvas.ts";
import { isActiveRemoteStatus } from "../../types/remote-task.ts";
import { type CanvasContent, CONTENT_FIELDS } from "./board.ts";
import { compareNodes, type NodeChanges } from "./node-changes.ts";
import { type FieldRebase, rebaseFields } from "./rebase-fields.ts";
import { rebaseScript } from "./rebase-script.ts";

type Item = ImageItem | TextItem;

/**
 * The runs that a node is part of: its own task and those of its pictures. A result belongs into an older record
 * only where that record waits for the same runs, or the two are otherwise at rest alike.
 */
function runsOf({ metadata }: CanvasNode): string {
  const tasks = [metadata.remoteTask, ...(metadata.images ?? []).map((item) => item.remoteTask)];
  const ids = tasks.flatMap((task) => (task && isActiveRemoteStatus(task.status) ? [task.id] : []));
  return `${metadata.status === "loading"}|${ids.join()}`;
}

/** Items that the change touched take their new form; what is only in the old record stays as it was. */
function rebaseItems(own: readonly Item[], before: readonly Item[], after: readonly Item[]): Item[] {
  const old = new Map(before.map((item) => [item.id, item]));
  const next = new Map(after.map((item) => [item.id, item]));
  const kept = own.flatMap((item) => {
    const changed = next.get(item.id);
    if (!changed) return old.has(item.id) ? [] : [item];
    return [changed === old.get(item.id) ? item : changed];
  });
  const known = new Set(own.map((item) => item.id));
  return [...kept, ...after.filter((item) => !old.has(item.id) && !known.has(item.id))];
}

/** Lists that weren't there yet are taken as a whole. */
const rebaseList = (own: unknown, before: unknown, after: unknown) =>
  ([own, before, after].every(Array.isArray)
    ? rebaseItems(own as Item[], before as Item[], after as Item[])
    : after) as never;

/** The views that a model was given leave its camera to whoever turned it. */
const rebaseModel = (own: unknown, before: unknown, after: unknown) =>
  [own, before, after].every((value) => typeof value === "object" && value !== null)
    ? rebaseFields(own as object, before as object, after as object)
    : own;

const METADATA: FieldRebase<NodeMetadata> = {
  images: rebaseList,
  texts: rebaseList,
  script: rebaseScript,
  model3d: rebaseModel,
};

const MEDIUM = [
  "content",
  "storageKey",
  "assetRef",
  "naturalWidth",
  "naturalHeight",
  "bytes",
  "mimeType",
  "durationMs",
] as const satisfies readonly NodeField[];
const SHOWN = [...MEDIUM, "primaryImageId", "primaryTextId"] as const;
const fieldsOf = (source: object, fields: readonly NodeField[]): NodeMetadata =>
  Object.fromEntries(fields.map((field) => [field, Reflect.get(source, field)]));
const itemsOf = ({ texts = [], images = [] }: NodeMetadata): Item[] => [...texts, ...images];

const isSameMedium = (a: NodeMetadata, b: NodeMetadata): boolean =>
  Boolean(a.storageKey || a.assetRef) && a.storageKey === b.storageKey && a.assetRef === b.assetRef;

/** What a node shows goes together: nothing of it comes into a state that shows something else. */
function rebaseMetadata(own: NodeMetadata, before: NodeMetadata, after: NodeMetadata): NodeMetadata {
  const metadata = rebaseFields(own, before, after, { inner: METADATA });
  const isPrimary = ({ id }: Item) => id === own.primaryTextId || id === own.primaryImageId;
  const primary = itemsOf(metadata).find((item) => item.content && isPrimary(item));
  if (primary && !itemsOf(own).includes(primary)) {
    return patched(metadata, { ...fieldsOf(own, SHOWN), ...fieldsOf(primary, MEDIUM) });
  }
  if (after.content === before.content) return metadata;
  // A new address is only for those who show the same.
  const isElsewhere = own.content !== before.content && isSameMedium(before, after);
  return patched(metadata, fieldsOf(isElsewhere ? own : after, SHOWN));
}

function rebaseNode(own: CanvasNode, before: CanvasNode, after: CanvasNode): CanvasNode {
  if (own === before) return after;
  if (runsOf(own) !== runsOf(before)) return own;
  return {
    ...own,
    type: after.type === before.type ? own.type : after.type,
    title: after.title === before.title ? own.title : after.title,
    // A result that fits its frame to the picture keeps the middle where it was.
    position: {
      x: own.position.x + after.position.x - before.position.x,
      y: own.position.y + after.position.y - before.position.y,
    },
    width: after.width === before.width ? own.width : after.width,
    height: after.height === before.height ? own.height : after.height,
    metadata: rebaseMetadata(own.metadata, before.metadata, after.metadata),
  };
}

function nodeRebase({ added, removed, changed }: NodeChanges) {
  const gone = new Map(removed.map((node) => [node.id, node]));
  const changes = new Map(changed.map((change) => [change.after.id, change]));
  return (own: readonly CanvasNode[]): readonly CanvasNode[] => {
    // What was removed by itself stays where someone has worked on it since.
    const left = removed.length > 0 ? own.filter((node) => gone.get(node.id) !== node) : own;
    const kept = left.map((node) => {
      const change = changes.get(node.id);
      return change ? rebaseNode(node, change.before, change.after) : node;
    });
    const known = new Set(added.length > 0 ? own.map((node) => node.id) : []);
    const fresh = added.filter((node) => !known.has(node.id));
    const same = fresh.length === 0 && kept.length === own.length && kept.every((node, i) => node === own[i]);
    if (same) return own;
    return fresh.length > 0 ? [...kept, ...fresh] : kept;
  };
}

/** Only lines with both ends stay. */
function rebaseConnections(
  own: readonly Connection[],
  before: readonly Connection[],
  after: readonly Connection[],
  nodes: readonly CanvasNode[],
): readonly Connection[] {
  const old = new Set(before.map((line) => line.id));
  const next = new Set(after.map((line) => line.id));
  const known = new Set(own.map((line) => line.id));
  const present = new Set(nodes.map((node) => node.id));
  const hasEnds = (line: Connection) => present.has(line.fromNodeId) && present.has(line.toNodeId);
  const kept = own.filter((line) => (next.has(line.id) || !old.has(line.id)) && hasEnds(line));
  const fresh = after.filter((line) => !old.has(line.id) && !known.has(line.id) && hasEnds(line));
  return fresh.length === 0 && kept.length === own.length ? own : [...kept, ...fresh];
}

/**
 * Applies what changed from `before` to `after` to other states of the same canvas. A text that streams changes one node
 * of thousands, many times a second and in every step of undo.
 */
export function contentRebase(before: CanvasContent, after: CanvasContent): (own: CanvasContent) => CanvasContent {
  const changes = compareNodes(before.nodes, after.nodes);
  const rebaseNodes = nodeRebase(changes);
  const areLinesSame = before.connections === after.connections && changes.removed.length === 0;
  return (own) => {
    const nodes = own.nodes === before.nodes ? after.nodes : rebaseNodes(own.nodes);
    const isBefore = own.nodes === before.nodes && own.connections === before.connections;
    const rebased = () => rebaseConnections(own.connections, before.connections, after.connections, nodes);
    const connections = areLinesSame ? own.connections : isBefore ? after.connections : rebased();
    const result: CanvasContent = { ...own, nodes, connections };
    for (const field of CONTENT_FIELDS) {
      if (field === "nodes" || field === "connections" || before[field] === after[field]) continue;
      if (own[field] === before[field]) Object.assign(result, { [field]: after[field] });
    }
    return result;
  };
}
export const rebaseContent = (own: CanvasContent, before: CanvasContent, after: CanvasContent): CanvasContent =>
  contentRebase(before, after)(own);
