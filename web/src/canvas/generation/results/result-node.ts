import { randomId } from "../../../lib/ids.ts";
import { isBuiltinNodeType, NODE_TYPE_DEFAULTS } from "../../../project/model/node-types.ts";
import { rectOf, rectsOverlap, roomAt, TITLE_HEIGHT, uncoveringSpot } from "../../../project/ops/node-placement.ts";
import type { CanvasNode, Connection, NodeMetadata, Point, Rect, Size } from "../../../types/canvas.ts";
import { isTextOf } from "../../../ui/i18n/runtime.ts";
import { firstCharacters } from "../../../ui/shared/format.ts";
import type { CanvasContent } from "../../open/board.ts";
import { originalTitle } from "../../open/gestures/clipboard.ts";
import { connectionBetween } from "../lineage.ts";
import { findNode, type Run } from "../run.ts";

/** How far a result stands from the node that it came from. */
export const GAP = 96;
/** More than a title takes: what is put just below another node is clear of it. */
const GAP_BELOW = TITLE_HEIGHT + 4;
const TITLE_LENGTH = 32;

export interface NewResult {
  type: "image" | "video" | "audio" | "text";
  /** The title of a result that has no prompt. */
  fallbackTitle: string;
  prompt: string;
  size: Size;
  metadata: NodeMetadata;
  /** Audio stands on the height of its source's middle, everything else begins at the same height. */
  isCentred?: boolean;
  /** A plain line from the source when nothing else is said. */
  connect?: (source: CanvasNode, resultId: string) => Connection[];
}

/** An empty node of the same kind is filled itself. One whose medium has no address yet isn't empty. */
const isFilledItself = ({ type, metadata }: CanvasNode, wanted: string): boolean =>
  type === wanted && !metadata.content && !metadata.storageKey && !metadata.assetRef;

/** Right of the source, at the height of its upper edge or of its middle. */
function spotBeside(source: CanvasNode | undefined, { type, size, isCentred }: NewResult): Point {
  const { position, width, height } = source ?? { position: { x: 0, y: 0 }, ...size };
  const leastWidth = type === "image" || type === "text" ? NODE_TYPE_DEFAULTS.text.width : 0;
  return {
    x: position.x + Math.max(width, leastWidth) + GAP,
    y: position.y + (isCentred ? (height - size.height) / 2 : 0),
  };
}

/**
 * The spot itself, or the first one below the earlier results of the same source. Where other nodes stand, the nearest
 * free one: below all of them it would be far out of sight.
 */
export function freeResultSpot(
  spot: Point,
  size: Size,
  sourceId: string | undefined,
  { nodes, connections }: Pick<CanvasContent, "nodes" | "connections">,
  cover?: Rect,
): Point {
  const earlier = new Set(connections.flatMap((line) => (line.fromNodeId === sourceId ? line.toNodeId : [])));
  const below = freeSpotBelow(
    spot,
    size,
    nodes.filter(({ id }) => earlier.has(id)),
  );
  return uncoveringSpot(nodes, below, size, cover);
}

/** The spot itself, or the first one below it where nothing stands and no title is hidden. */
export function freeSpotBelow({ x, y }: Point, { width, height }: Size, nodes: readonly CanvasNode[]): Point {
  const shown = nodes.filter(({ type }) => type !== "group").map(rectOf);
  const inTheWay = () => shown.filter((rect) => rectsOverlap(roomAt({ x, y }, { width, height }), rect));
  for (let taken = inTheWay(); taken.length > 0; taken = inTheWay()) {
    y = Math.max(...taken.map((rect) => rect.y + rect.height)) + GAP_BELOW;
  }
  return { x, y };
}

export const titleOf = (prompt: string): string => firstCharacters(prompt, TITLE_LENGTH);

/** The program's own names for empty nodes. Whoever speaks Chinese hasn't loaded the English words. */
const ENGLISH_NAME = /^(?:Generated )?(?:Image|Video|Audio|Text)$/;

/** The name that somebody gave to an empty node, which keeps it. Others are called by their prompt. */
export function givenName({ type, title, metadata: { prompt = "", typedPrompt } }: CanvasNode): string | undefined {
  const isOwn = (name: string) =>
    [titleOf(prompt), titleOf(typedPrompt?.sent ?? "")].includes(name) ||
    ENGLISH_NAME.test(name) ||
    (isBuiltinNodeType(type) && isTextOf(`canvas.nodeTypes.${type}`, name));
  return [title, originalTitle(title)].some(isOwn) ? undefined : title || undefined;
}

/** The node that a generation was started from, while its result is made in another one. */
function startedFrom(node: CanvasNode, { prompt }: Run): CanvasNode {
  const { type, metadata } = node;
  if (!isBuiltinNodeType(type)) return node;
  const rest = { ...metadata, errorDetails: undefined };
  if (type === "config") return { ...node, metadata: { ...rest, status: "loading" } };
  if (type === "text" && !metadata.content) {
    const title = givenName(node) ?? (titleOf(prompt) || "Prompt");
    return { ...node, title, metadata: { ...rest, content: prompt, prompt, status: "success" } };
  }
  // The prompt that made a picture or a text stays with it.
  const keepsPrompt = type === "image" || type === "text";
  // Other pictures of its stack may still be coming.
  const status = metadata.status === "loading" ? "loading" : "success";
  return { ...node, metadata: { ...rest, ...(!keepsPrompt && { prompt }), status } };
}

/** Puts the waiting result on the canvas and answers with its id. Whoever stops the result stops its run. */
export function placeResult(run: Run, result: NewResult): string {
  const { host, source, controller, plan } = run;
  const isSubmitting = plan.mode === "remote_task" || undefined;
  const resultId = putResult(run, { ...result, metadata: { ...result.metadata, isSubmitting } });
  run.resultId = resultId;
  host.aborts.register(resultId, source?.id ?? resultId, controller);
  run.onPlaced?.(resultId);
  if (source && (result.type === "image" || result.type === "text")) {
    showNode(run, run.showsResult ? resultId : source.id);
  }
  return resultId;
}

/**
 * Pictures and texts are tried again and again: their source stays at hand. What was done to a picture is done, and
 * its result comes to hand. Whoever has gone on elsewhere stays there.
 */
function showNode({ host, selection }: Run, nodeId: string): void {
  if (host.getSelection().join() !== selection) return;
  host.select([nodeId]);
  host.selectConnection(null);
  host.openPanel(nodeId);
}

function putResult(run: Run, result: NewResult): string {
  const { host } = run;
  // While the references were read it may have got content, or have gone.
  const source = run.source && findNode(host, run.source.id);
  const promptTitle = titleOf(result.prompt) || result.fallbackTitle;
  const typedPrompt = { text: run.prompt, sent: result.prompt };
  if (source && isFilledItself(source, result.type)) {
    const title = run.title ?? givenName(source) ?? promptTitle;
    host.setNodes((nodes) =>
      nodes.map((node) =>
        node.id === source.id
          ? { ...node, title, metadata: { ...node.metadata, errorDetails: undefined, ...result.metadata, typedPrompt } }
          : node,
      ),
    );
    return source.id;
  }
  const id = `${result.type}-${randomId()}`;
  const { reference3dViews } = source?.metadata ?? {};
  const made = { ...result.metadata, ...(reference3dViews !== undefined && { reference3dViews }) };
  const connections = host.getConnections();
  host.setNodes((nodes) => {
    const spot = spotBeside(source ?? run.source, result);
    const node: CanvasNode = {
      id,
      type: result.type,
      title: run.title ?? promptTitle,
      position: freeResultSpot(spot, result.size, source?.id, { nodes, connections }, run.cover),
      ...result.size,
      // A film that is made from another one gets its references too: the prompt can be sent again as it was typed.
      metadata: source?.type === "video" && result.type === "video" ? { ...made, typedPrompt } : made,
    };
    return [...nodes.map((one) => (one.id === source?.id ? startedFrom(one, run) : one)), node];
  });
  if (source) {
    const connect = result.connect ?? ((from, resultId) => [connectionBetween(from.id, resultId)]);
    const lines = connect(source, id);
    host.setConnections((connections) => [...connections, ...lines]);
  }
  return id;
}
