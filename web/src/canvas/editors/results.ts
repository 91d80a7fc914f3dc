/*
 * Turns the picture of a node into new image nodes beside it: a crop, an upscaled picture or the
 * pieces of a grid. Each way in hands its own work to edit, which reads the source file, awaits
 * the made and stored results and only then has them placed in one edit of the canvas. So a
 * failure on the way leaves no node behind, just a notice and a false. Since the user goes on
 * meanwhile, the source is looked up anew when the results are placed, and selection and view
 * change only if the results are still awaited.
 */
import { nodeId } from "../../lib/ids.ts";
import { keptRef, resolveCanvasAssetUrl, storeCanvasImage } from "../../project/media/project-assets.ts";
import { downloadRemoteMedia } from "../../project/media/remote-download.ts";
import { buildImageMetadata, typedPromptOf } from "../../project/model/node-metadata.ts";
import { fitSizeInBox } from "../../project/model/node-size.ts";
import type { CanvasNode, Point, Size } from "../../types/canvas.ts";
import type { StoredMedia } from "../../types/media.ts";
import { notify, notifyWhile } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { freeResultSpot } from "../generation/results/result-node.ts";
import type { CropRect, GridSplitSpec, MadePicture, UpscaleSpec } from "../images/contract.ts";
import { cropImage, splitImage, upscaleImage } from "../images/image-work.ts";
import { connect, RESULT_GAP } from "../open/actions/add-node.ts";
import { canvasHost, lentCanvas } from "../open/canvas-host.ts";
import { assetTarget } from "../open/gestures/asset-target.ts";
import { awaitArrival } from "../open/gestures/in-hand.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";
import { revealNodes } from "../open/view/reveal-panel.ts";

/** A crop is shown at least this wide, or its panel would have no room. */
const LEAST_WIDTH = 220;
/** But no taller than this, or than its picture: a narrow one would reach out of the window. */
const MOST_HEIGHT = 640;
const TILE_GAP = 16;
const STORED_AT_ONCE = 4;

type Canvas = Pick<OpenCanvas, "canvasId">;
/** A new node, whose place counts from the upper left of all results. */
type Result = Omit<CanvasNode, "id" | "type">;

/**
 * Builds a result without id or type, which place adds. The mentions come along only together with
 * a typed prompt.
 */
function edited(source: CanvasNode, title: string, stored: StoredMedia, size: Size, position: Point): Result {
  const prompt = typedPromptOf(source.metadata);
  const { mentions } = source.metadata;
  return { title, ...size, position, metadata: { ...buildImageMetadata(stored), ...(prompt && { prompt, mentions }) } };
}

const store = (host: CanvasHost, source: CanvasNode, { blob, width, height }: MadePicture): Promise<StoredMedia> =>
  storeCanvasImage(
    blob,
    assetTarget({ projectId: host.projectId(), canvasId: host.canvasId }, { type: "derived", nodeId: source.id }),
    { width, height },
  );

/** Puts the results right of their source, where nothing stands yet, as one step of undo. Whoever waits sees them. */
function place(host: CanvasHost, source: CanvasNode, results: readonly Result[], isAwaited: boolean): void {
  const made = results.map((one): CanvasNode => ({ ...one, id: nodeId("image"), type: "image" }));
  const ids = made.map(({ id }) => id);
  // The extent of all results as one block, which works because their positions count from its
  // upper left: two pieces 150 wide at 0 and 166 make it 316 wide.
  const all = {
    width: Math.max(...made.map((one) => one.position.x + one.width)),
    height: Math.max(...made.map((one) => one.position.y + one.height)),
  };
  host.edit(({ nodes, connections }) => {
    // The source may have been moved or deleted during the work. If it is gone, its old place
    // still serves to set the results down, but nothing is connected to it.
    const origin = nodes.find(({ id }) => id === source.id);
    const { position, width } = origin ?? source;
    const beside = { x: position.x + width + RESULT_GAP, y: position.y };
    const corner = freeResultSpot(beside, all, source.id, { nodes, connections });
    // All are shifted by the same corner, so the pieces keep their layout among themselves.
    const added = made.map((one) => ({
      ...one,
      position: { x: corner.x + one.position.x, y: corner.y + one.position.y },
    }));
    return {
      nodes: [...nodes, ...added],
      connections: [...connections, ...(origin ? added.map((node) => connect(origin, node)) : [])],
      ...(isAwaited && { selectedNodeIds: ids }),
    };
  });
  // The results stand on the canvas either way; selection, view and panel stay as the user has
  // them when nobody waits.
  if (!isAwaited) return;
  const canvas = lentCanvas(host.canvasId);
  // Read back from the board, since the corner was found only within the edit. The first result
  // has to lie at 0, 0 for its position to be that of the whole block.
  const first = canvas?.board.node(ids[0]);
  if (canvas && first) revealNodes(canvas, { ...first.position, ...all });
  host.selectConnection(null);
  // A panel belongs to one node, so several results name none.
  host.openPanel(ids.length === 1 ? (ids[0] ?? null) : null);
}

/** Through the address that the canvas shows: the file needn't be read from the disk again. */
async function fileOf({ metadata }: CanvasNode): Promise<Blob> {
  try {
    return await downloadRemoteMedia(await resolveCanvasAssetUrl(keptRef(metadata), metadata.content));
  } catch (error) {
    // The user gets a readable message through the notice in edit, while the cause stays in the
    // log.
    throw new Error(translate("common.imageReadFailed"), { cause: error });
  }
}

/** Makes pictures out of that of a node, while the user goes on. */
async function edit(
  { canvasId }: Canvas,
  source: CanvasNode,
  make: (file: Blob, host: CanvasHost) => Promise<readonly Result[]>,
): Promise<boolean> {
  const host = canvasHost(canvasId);
  const board = lentCanvas(canvasId)?.board;
  // Begun before the work, so that it covers all the time the user has to turn elsewhere.
  const arrival = board && awaitArrival(board);
  try {
    const making = fileOf(source).then((file) => make(file, host));
    const results = await notifyWhile(making, translate("canvas.editors.working"));
    // Awaited only if the canvas still has the board it had at the start. Without a board at the
    // start there is no arrival, and the result is false.
    place(host, source, results, lentCanvas(canvasId)?.board === board && arrival?.isAwaited() === true);
    return true;
  } catch (error) {
    console.error("[canvas] a picture could not be edited:", error);
    notify("error", error instanceof Error ? error.message : translate("common.imageReadFailed"));
    return false;
  }
}

export const cropToNode = (canvas: Canvas, source: CanvasNode, rect: CropRect): Promise<boolean> =>
  edit(canvas, source, async (file, host) => {
    const made = await cropImage(file, rect);
    const ratio = made.width / made.height;
    const tallest = Math.max(MOST_HEIGHT, source.height);
    // The last bound is the width at which the height reaches the tallest allowed. A crop of 100 x
    // 400 from a node of 400 x 300 has a ratio of 0.25: the least width asks for 220, but 640 *
    // 0.25 allows 160, so the node becomes 160 x 640.
    const width = Math.min(source.width, Math.max(made.width, LEAST_WIDTH), tallest * ratio);
    const stored = await store(host, source, made);
    return [edited(source, "Cropped Image", stored, { width, height: width / ratio }, { x: 0, y: 0 })];
  });

export const upscaleToNode = (canvas: Canvas, source: CanvasNode, spec: UpscaleSpec): Promise<boolean> =>
  edit(canvas, source, async (file, host) => {
    const made = await upscaleImage(file, spec);
    const stored = await store(host, source, made);
    return [edited(source, "Upscaled Image", stored, fitSizeInBox(made.width, made.height), { x: 0, y: 0 })];
  });

/** Each piece is a node, as large in the source's node as it was in the picture. */
export async function splitToNodes(canvas: Canvas, source: CanvasNode, spec: GridSplitSpec): Promise<void> {
  const name = source.title || translate("assets.kinds.image");
  const results: Result[] = [];
  const isDone = await edit(canvas, source, async (file, host) => {
    const tiles = await splitImage(file, spec);
    // The far corner of the last piece is taken for the size of the whole picture, so the lower
    // right piece has to come last.
    const last = tiles.at(-1)?.box ?? { x: 0, y: 0, width: 1, height: 1 };
    // Node units for each pixel: a picture 1200 wide in a node 300 wide gives 0.25. A piece 600
    // wide at x 600 in column 1 is then 150 wide and lies at 150 + 16 = 166.
    const across = source.width / (last.x + last.width);
    const down = source.height / (last.y + last.height);
    // One iterator shared by all workers: each takes the next piece nobody has taken, so none is
    // stored twice and at most four are stored at a time.
    const waiting = tiles.entries();
    const work = async () => {
      for (const [i, { row, column, box, ...made }] of waiting) {
        const title = translate("canvas.projectPage.splitTitle", { name, row: row + 1, column: column + 1 });
        const size = { width: box.width * across, height: box.height * down };
        const position = { x: box.x * across + column * TILE_GAP, y: box.y * down + row * TILE_GAP };
        // Set by index, not pushed, since the stores may finish in another order than they began.
        results[i] = edited(source, title, await store(host, source, made), size, position);
      }
    };
    // One failed store rejects the whole, and edit then places none of the pieces.
    await Promise.all(Array.from({ length: STORED_AT_ONCE }, work));
    return results;
  });
  if (isDone) notify("success", translate("canvas.projectPage.splitSuccess", { count: results.length }));
}
