/*
 * Turns one frame of a video node into an image node that stands to the right of the video and is
 * connected to it. The video's address is resolved, the frame is taken and stored as an image, and
 * its stored size then decides how large the node is and where it goes. The board is edited only
 * after all of that, so a failure on the way adds no node and ends in a notice.
 */
import { nodeId } from "../../../lib/ids.ts";
import { resolveCanvasAssetUrl, storeCanvasImage } from "../../../project/media/project-assets.ts";
import { buildImageMetadata } from "../../../project/model/node-metadata.ts";
import { fitSizeInBox } from "../../../project/model/node-size.ts";
import { rectsOverlap } from "../../../project/ops/node-placement.ts";
import type { CanvasNode, Point, Size } from "../../../types/canvas.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import type { MessageKey } from "../../../ui/i18n/runtime.ts";
import { translate } from "../../../ui/i18n/runtime.ts";
import { assetTarget } from "../gestures/asset-target.ts";
import { MEDIA_NODE_MAX_HEIGHT, MEDIA_NODE_MAX_WIDTH } from "../gestures/import-files.ts";
import { awaitArrival } from "../gestures/in-hand.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { nodeRect } from "../view/node-extent.ts";
import { addResults, connect, RESULT_GAP } from "./add-node.ts";
import { captureVideoFrame, type FrameChoice } from "./video-frame.ts";

const GAP_BELOW = 24;
const TITLES: Record<FrameChoice, MessageKey> = {
  first: "canvas.videoFrames.firstTitle",
  last: "canvas.videoFrames.lastTitle",
  current: "canvas.videoFrames.currentTitle",
};

/** Right of the film, below whatever stands there already. */
export function frameSpot(film: CanvasNode, size: Size, nodes: readonly CanvasNode[]): Point {
  // The middles of film and picture are level at first: a film at y 100 with height 300 and a
  // picture 200 high give y 150. If a node is in the way, the next try is 150 + 200 + 24 = 374,
  // and so on down the same column. Groups count as obstacles here too.
  const x = film.position.x + film.width + RESULT_GAP;
  let y = film.position.y + (film.height - size.height) / 2;
  while (nodes.some((node) => rectsOverlap({ x, y, ...size }, nodeRect(node)))) y += size.height + GAP_BELOW;
  return { x, y };
}

/** From afar a film has no player, and stands at its beginning. */
const playerOf = (canvas: OpenCanvas, id: string) =>
  canvas.frames.element(id)?.querySelector<HTMLVideoElement>("video[data-canvas-video]");

async function addFrame(canvas: OpenCanvas, filmId: string, which: FrameChoice): Promise<void> {
  const film = canvas.board.node(filmId);
  if (film?.type !== "video" || !film.metadata.content) throw new Error("no film to capture from");
  // Begun before the first wait, so that it covers the whole capture; the answer is asked for only
  // when the node is added.
  const arrival = awaitArrival(canvas.board);
  const url = await resolveCanvasAssetUrl(film.metadata.assetRef, film.metadata.content);
  // The player's time is read after the address is resolved, and counts as 0 when there is no
  // player.
  const frame = await captureVideoFrame(url, which, playerOf(canvas, filmId)?.currentTime ?? 0);
  const stored = await storeCanvasImage(frame, assetTarget(canvas, { type: "derived", nodeId: film.id }));
  const size = fitSizeInBox(stored.width ?? 0, stored.height ?? 0, MEDIA_NODE_MAX_WIDTH, MEDIA_NODE_MAX_HEIGHT);
  // The film is looked up again for the position, because it may have been moved during the waits;
  // if it is gone, its earlier state serves.
  const node: CanvasNode = {
    id: nodeId("image"),
    type: "image",
    title: translate(TITLES[which], { name: film.title || translate("assets.kinds.video") }),
    ...size,
    position: frameSpot(canvas.board.node(film.id) ?? film, size, canvas.board.getState().nodes),
    metadata: buildImageMetadata(stored),
  };
  addResults(canvas, [node], [connect(film, node)], arrival.isAwaited());
}

/** Adds a picture node with one frame of the film. */
export async function captureFrameNode(canvas: OpenCanvas, filmId: string, which: FrameChoice): Promise<void> {
  // Errors end here, so callers get a promise that fulfils either way and learn of a failure only
  // through the notice.
  try {
    await addFrame(canvas, filmId, which);
    notify("success", translate("canvas.videoFrames.captured"));
  } catch (error) {
    console.error("[canvas] frame capture failed:", error);
    notify("error", translate("canvas.videoFrames.failed"));
  }
}
