import { customAlphabet } from "nanoid";
import { composed } from "../../../lib/composed.ts";
import { isForRoom } from "../../../lib/storage/no-room.ts";
import { nodeCentre } from "../../../project/graph/groups.ts";
import { storeCanvasImage, storeCanvasMedia, storeCanvasModelFile } from "../../../project/media/project-assets.ts";
import { buildAudioMetadata, buildImageMetadata, buildVideoMetadata } from "../../../project/model/node-metadata.ts";
import { fitSizeInBox } from "../../../project/model/node-size.ts";
import { getNodeTypePreset, NODE_TYPE_DEFAULTS } from "../../../project/model/node-types.ts";
import type { CanvasNode, NodeMetadata, Point, Size } from "../../../types/canvas.ts";
import { notify, notifyWhile } from "../../../ui/controls/notify.tsx";
import { type MessageKey, translate } from "../../../ui/i18n/runtime.ts";
import { measureImage } from "../../images/image-work.ts";
import { isPicture, tellNotShown } from "../../images/not-shown.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { addInFreePlace, type ContentUpdate } from "../view/free-place.ts";
import { assetTarget } from "./asset-target.ts";
import { awaitArrival, type LateArrival } from "./in-hand.ts";
import { selectOnly } from "./selection.ts";

export const MEDIA_NODE_MAX_WIDTH = 420;
export const MEDIA_NODE_MAX_HEIGHT = 420;
/** A whole folder of photographs, read together, would fill the memory. */
const FILES_AT_ONCE = 4;
const suffix = customAlphabet("0123456789abcdefghijklmnopqrstuvwxyz", 5);

export const isAudioFile = ({ type, name }: File): boolean => type.startsWith("audio/") || /\.(mp3|wav)$/i.test(name);
/** For file choosers. Systems know no type for them, so the name tells. */
export const MODEL_FILES = ".glb,.gltf";
const isModelFile = ({ name }: File): boolean => /\.(glb|gltf)$/i.test(name);
const isDroppableMediaFile = (file: File): boolean =>
  isPicture(file) || file.type.startsWith("video/") || isAudioFile(file) || isModelFile(file);

/** The files that a canvas can show. The user is told when there are others, folders too. */
export function takeMediaFiles(files: readonly File[]): File[] {
  const media = files.filter(isDroppableMediaFile);
  if (media.length < files.length) notify("warning", translate("videoWorkbench.unsupportedFiles"));
  return media;
}

type Kind = "image" | "video" | "audio" | "3d";
function kindOf(file: File): Kind {
  if (isModelFile(file)) return "3d";
  return isAudioFile(file) ? "audio" : file.type.startsWith("video/") ? "video" : "image";
}

class NotShown extends Error {
  readonly file: string;

  constructor(file: string, options: ErrorOptions) {
    super(translate("common.imageNotShown", { name: file }), options);
    this.file = file;
  }
}

/** Stores a file and tells what a node that shows it looks like. */
export async function storeMediaFile(
  canvas: Pick<OpenCanvas, "projectId" | "canvasId">,
  file: File,
  nodeId?: string,
): Promise<{ type: Kind; size: Size; metadata: NodeMetadata }> {
  const type = kindOf(file);
  const target = assetTarget(canvas, { type: "canvas-import", nodeId }, { name: file.name, mimeType: file.type });
  if (type === "image") {
    const measured = await measureImage(file).catch((cause: unknown) => {
      throw new NotShown(file.name, { cause });
    });
    const stored = await storeCanvasImage(file, target, measured);
    return { type, size: fitSizeInBox(stored.width ?? 0, stored.height ?? 0), metadata: buildImageMetadata(stored) };
  }
  if (type === "3d") {
    const { url: content, storageKey, assetRef, bytes, mimeType } = await storeCanvasModelFile(file, target);
    const model3d = { name: composed(file.name), content, storageKey, assetRef, bytes, mimeType };
    return { type, size: getNodeTypePreset(type), metadata: { content, model3d, status: "success" } };
  }
  const stored = await storeCanvasMedia(file, target);
  if (type === "audio") return { type, size: NODE_TYPE_DEFAULTS.audio, metadata: buildAudioMetadata(stored) };
  const size = fitSizeInBox(stored.width || 1280, stored.height || 720, MEDIA_NODE_MAX_WIDTH, MEDIA_NODE_MAX_HEIGHT);
  return { type, size, metadata: buildVideoMetadata(stored) };
}

interface Upload extends LateArrival {
  /** Changes the canvas, once the file is stored. */
  change: ContentUpdate;
}

/** When the user has gone back since, and may redo, a file comes like a result: a step of its own would end that. */
export function awaitUpload({ board, history }: Pick<OpenCanvas, "board" | "history">): Upload {
  const couldRedo = history.canRedo();
  return {
    ...awaitArrival(board),
    change: (update) => (couldRedo || !history.canRedo() ? board.edit(update) : board.settle(update)),
  };
}

/** Stores a file and makes its node, which has no place yet. The file may be meant for another node. */
export async function makeNode(canvas: OpenCanvas, file: File, nodeId?: string): Promise<CanvasNode> {
  const id = `${kindOf(file)}-${Date.now()}-${suffix()}`;
  const { type, size, metadata } = await storeMediaFile(canvas, file, nodeId ?? id);
  const { width, height } = size;
  return { id, type, title: composed(file.name), position: { x: 0, y: 0 }, width, height, metadata };
}

/** Tells of files for as long as they take to come in. */
export async function awaitFiles<T>({ board }: OpenCanvas, coming: Promise<T>): Promise<T> {
  const count = (more: number) => board.set(({ filesComing }) => ({ filesComing: filesComing + more }));
  count(1);
  try {
    return await notifyWhile(coming, translate("canvas.sidePanel.addingAssets"));
  } finally {
    count(-1);
  }
}

/** Tells which files weren't taken, and why; whether there were any. */
export function tellFailures(results: readonly PromiseSettledResult<unknown>[], otherwise: MessageKey): boolean {
  const reasons: unknown[] = results.flatMap((result) => (result.status === "rejected" ? [result.reason] : []));
  tellNotShown(reasons.flatMap((reason) => (reason instanceof NotShown ? reason.file : [])));
  const other = reasons.find((reason) => !(reason instanceof NotShown));
  if (other !== undefined) {
    console.error("[canvas] import failed:", other);
    notify("error", translate(isForRoom(other) ? "canvas.projectPage.noRoom" : otherwise));
  }
  return reasons.length > 0;
}

/** Adds nodes one by one: the first on the point, if there is one, and each further one in the free place beside. */
function addInTurn(canvas: OpenCanvas, { change, isAwaited }: Upload, at: Point | undefined) {
  let first: CanvasNode | undefined;
  const addOn = ({ x, y }: Point, made: CanvasNode): CanvasNode => {
    const node = { ...made, position: { x: x - made.width / 2, y: y - made.height / 2 } };
    change(({ nodes }) => ({ nodes: [...nodes, node] }));
    return node;
  };
  return (made: CanvasNode): CanvasNode => {
    if (first) return addInFreePlace(canvas, made, { near: nodeCentre(first), isRevealed: false, change });
    first = at ? addOn(at, made) : addInFreePlace(canvas, made, { isRevealed: isAwaited(), change });
    return first;
  };
}

/**
 * Imports files in their order, whichever is read first; one that can't be read is passed over. The last one comes to
 * hand, with its panel unless it is a sound.
 */
export async function importFilesAt(
  canvas: OpenCanvas,
  files: readonly File[],
  at?: Point,
): Promise<PromiseSettledResult<CanvasNode>[]> {
  const { board } = canvas;
  const arrival = awaitUpload(canvas);
  const add = addInTurn(canvas, arrival, at);
  const results: Promise<PromiseSettledResult<CanvasNode>>[] = [];
  const waiting = files.entries();
  const work = async () => {
    for (const [i, file] of waiting) {
      const making = Promise.allSettled([makeNode(canvas, file)]);
      results[i] = Promise.all([making, results[i - 1]]).then(([[made]]) =>
        made.status === "fulfilled" ? { ...made, value: add(made.value) } : made,
      );
      await making;
    }
  };
  await Promise.all(Array.from({ length: FILES_AT_ONCE }, work));
  const settled = await Promise.all(results);
  const added = settled.flatMap((result) => (result.status === "fulfilled" ? (board.node(result.value.id) ?? []) : []));
  const last = added.at(-1);
  if (last && arrival.isAwaited()) {
    selectOnly(board, [last.id], last.type === "audio" ? null : last.id);
    arrival.taken();
  }
  return settled;
}
