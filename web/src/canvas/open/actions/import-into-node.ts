import { isAtWork } from "../../../lib/script/node-picture.ts";
import type { CanvasNode, NodeMetadata, Point } from "../../../types/canvas.ts";
import {
  awaitFiles,
  awaitUpload,
  importFilesAt,
  makeNode,
  takeMediaFiles,
  tellFailures,
} from "../gestures/import-files.ts";
import { selectOnly } from "../gestures/selection.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { addInFreePlace } from "../view/free-place.ts";
import { centreBeside } from "./add-node.ts";
import { chooseFiles } from "./choose-files.ts";

/** What told how the old medium was made says nothing of the new one. */
const FORGOTTEN: NodeMetadata = {
  freeResize: false,
  images: undefined,
  primaryImageId: undefined,
  generationType: undefined,
  model: undefined,
  size: undefined,
  quality: undefined,
  count: undefined,
  references: undefined,
  mask: undefined,
};
const NO_PLACE: NodeMetadata = {
  storageKey: undefined,
  assetRef: undefined,
  errorDetails: undefined,
  remoteTask: undefined,
  derivedFromAssetId: undefined,
};

/** What a node holds, apart from the addresses, which change by themselves. */
const filesOf = ({ metadata }: CanvasNode): string =>
  JSON.stringify([metadata, ...(metadata.images ?? [])].map(({ storageKey, assetRef }) => [storageKey, assetRef]));

/**
 * The node shows the file from now on, and becomes a node of the file's kind. Where something is made for it before the
 * file is stored, that is paid for and stays: the file stands beside it.
 */
async function fillNode(canvas: OpenCanvas, before: CanvasNode, file: File): Promise<void> {
  const { id } = before;
  const { board, history } = canvas;
  const arrival = awaitUpload(canvas);
  const made = await makeNode(canvas, file, id);
  const isAwaited = arrival.isAwaited();
  const now = board.node(id);
  if (now && (isAtWork(now) || filesOf(now) !== filesOf(before))) {
    addInFreePlace(canvas, made, { near: centreBeside(now, made), isRevealed: false, change: arrival.change });
    return;
  }
  const { type, title, width, height, metadata } = made;
  const size = { width, height };
  const fill = (node: CanvasNode): CanvasNode => ({
    ...node,
    type,
    ...size,
    title,
    position:
      type === "image"
        ? node.position
        : {
            x: node.position.x + (node.width - size.width) / 2,
            y: node.position.y + (node.height - size.height) / 2,
          },
    metadata: { ...node.metadata, ...NO_PLACE, ...metadata, ...(type === "image" && FORGOTTEN) },
  });
  const fillAll = (nodes: readonly CanvasNode[]) => nodes.map((node) => (node.id === id ? fill(node) : node));
  if (now) arrival.change(({ nodes }) => ({ nodes: fillAll(nodes) }));
  // Undo or redo may bring it back.
  else history.settleDeleted(fillAll);
  if (!isAwaited || !board.node(id)) return;
  selectOnly(board, [id], board.getState().dialogNodeId);
  arrival.taken();
}

/** Puts the first file into the node, if there is one that waits for nothing, and makes nodes of the others. */
export async function importFilesIntoNode(
  canvas: OpenCanvas,
  files: readonly File[],
  { nodeId, at }: { nodeId?: string; at?: Point } = {},
): Promise<void> {
  const media = takeMediaFiles(files);
  const [first, ...others] = media;
  if (!first) return;
  const node = canvas.board.node(nodeId);
  // What is being made for a node is paid for, and comes there.
  const fills = node && !isAtWork(node) ? [fillNode(canvas, node, first)] : [];
  const adding = [Promise.allSettled(fills), importFilesAt(canvas, fills.length > 0 ? others : media, at)];
  tellFailures((await awaitFiles(canvas, Promise.all(adding))).flat(), "assets.importFailed");
}

/** Lets the user choose files for a node, or for nodes of their own. */
export const requestUpload = async (canvas: OpenCanvas, nodeId?: string): Promise<void> =>
  importFilesIntoNode(canvas, await chooseFiles(), { nodeId });
