import type { AgentCanvasChange, RecordChanges } from "../../lib/desktop/agent-canvas.ts";
import type { CanvasNode, CanvasSnapshot } from "../../types/canvas.ts";

/** Packing many nodes at once would hold the page. */
const NODES_AT_ONCE = 100;

/** The records that aren't the same as before, which were never changed in place; nothing when all are. */
function changedRecords<Item extends { id: string }>(
  before: readonly Item[],
  after: readonly Item[],
): RecordChanges<Item> | undefined {
  if (before === after) return undefined;
  const known = new Set(before);
  const changed = after.filter((record) => !known.has(record));
  const isInPlace = before.length === after.length && after.every(({ id }, index) => id === before[index]?.id);
  return changed.length === 0 && isInPlace
    ? undefined
    : { changed, ...(!isInPlace && { ids: after.map(({ id }) => id) }) };
}

const sameTexts = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((text, index) => text === b[index]);

export type CanvasChange = Omit<AgentCanvasChange, "nodes"> & { nodes?: RecordChanges<CanvasNode> };

/** What changed between two looks at a canvas, in pieces; none when nothing did. Without a first look it is all new. */
export function canvasChanges(before: CanvasSnapshot | undefined, after: CanvasSnapshot): CanvasChange[] {
  const { title, selectedNodeIds, viewport, viewportSize } = after;
  const nodes = changedRecords(before?.nodes ?? [], after.nodes);
  const connections = changedRecords(before?.connections ?? [], after.connections);
  const isSize = (one = viewportSize) => one.width === viewportSize.width && one.height === viewportSize.height;
  const last: CanvasChange = {
    ...(title !== before?.title && { title }),
    ...(!sameTexts(selectedNodeIds, before?.selectedNodeIds ?? []) && { selectedNodeIds }),
    ...(viewport !== before?.viewport && { viewport }),
    ...((!before || !isSize(before.viewportSize)) && { viewportSize }),
    ...(connections && { connections }),
  };
  // Where it belongs is told with each piece: after a move an empty one says so.
  const isMoved = before !== undefined && before.projectId !== after.projectId;
  if (!nodes && !isMoved && Object.keys(last).length === 0) return [];

  const pieces: CanvasChange[] = [];
  const { changed = [], ...order } = nodes ?? {};
  let rest = changed;
  for (; rest.length > NODES_AT_ONCE; rest = rest.slice(NODES_AT_ONCE)) {
    pieces.push({ nodes: { changed: rest.slice(0, NODES_AT_ONCE) }, isUnfinished: true });
  }
  pieces.push({ ...last, ...(nodes && { nodes: { changed: rest, ...order } }) });
  return before ? pieces : pieces.map((piece, index) => (index === 0 ? { ...piece, isNew: true } : piece));
}
