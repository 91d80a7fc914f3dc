import { boundingBoxOf, rectOf, TITLE_HEIGHT } from "../../../project/ops/node-placement.ts";
import type { Point, Rect, Viewport } from "../../../types/canvas.ts";
import { afterDoubleClick } from "../../../ui/controls/double-click.ts";
import { keyOwner } from "../../../ui/controls/key-owner.ts";
import type { OpenCanvas } from "../open-canvas.ts";

/** Kept free around a panel, in pixels of the screen. */
const MARGIN = 16;
/** The canvas's own toolbar stands along the lower edge. */
const LOWER_BAR = 84;
/** The toolbar of a node, and what it keeps free between itself and the edges. */
export const TOOLBAR_HEIGHT = 48;
export const TOOLBAR_EDGE = 12;
/** Between a node and its toolbar stands the node's title, which grows with the zoom. */
export const toolbarGap = (zoom: number): number => Math.max(14, TITLE_HEIGHT * zoom + 6);
const upperBar = (zoom: number): number => TOOLBAR_EDGE + TOOLBAR_HEIGHT + toolbarGap(zoom);
const REVEAL_MS = 200;

/** What an open panel covers of the canvas, in the world. */
export function panelArea({ board, camera, frames }: OpenCanvas, nodeId: string): Rect | undefined {
  const node = board.node(nodeId);
  const panel = frames.element(nodeId)?.querySelector<HTMLElement>(".node-panel");
  if (!node || !panel) return undefined;
  const { k } = camera.get();
  const width = panel.offsetWidth / k;
  const { position } = node;
  return {
    x: position.x + (node.width - width) / 2,
    y: position.y + node.height,
    width,
    height: (MARGIN + panel.offsetHeight) / k,
  };
}

/** Moves the view just as far as the panel of a node needs to be seen whole. */
export function revealPanel({ board, camera, frames }: OpenCanvas, nodeId: string): void {
  const node = board.node(nodeId);
  const panel = frames.element(nodeId)?.querySelector<HTMLElement>(".node-panel");
  if (!node || !panel) return;
  const view = camera.get();
  const { width, height } = camera.surface();
  const middle = view.x + (node.position.x + node.width / 2) * view.k;
  const half = panel.offsetWidth / 2 + MARGIN;
  const top = view.y + node.position.y * view.k;
  const edge = top + node.height * view.k;
  const room = height - (edge + MARGIN + panel.offsetHeight + LOWER_BAR);
  const x = Math.max(0, half - middle) || Math.min(0, width - half - middle);
  // From above the view its node comes along, as far as there is room.
  const y = edge < 0 ? Math.min(room, upperBar(view.k) - top) : Math.min(0, room);
  if (x || y) camera.flyTo({ ...view, x: view.x + x, y: view.y + y }, REVEAL_MS);
}

/** Where a node was brought into view last: its panel may follow from there. */
let broughtTo: Viewport | null = null;

/** How far a view has to move for the area of nodes to be seen with a toolbar; of a large one, the upper left. */
function shiftTo(
  { camera }: Pick<OpenCanvas, "camera">,
  { x: left, y: top, width, height }: Rect,
  view = camera.get(),
): Point {
  const surface = camera.surface();
  const shift = (start: number, size: number, least: number, most: number) =>
    Math.max(least - start, Math.min(0, most - start - size * view.k));
  return {
    x: shift(view.x + left * view.k, width, MARGIN, surface.width - MARGIN),
    y: shift(view.y + top * view.k, height, upperBar(view.k), surface.height - LOWER_BAR),
  };
}

function flyBy({ camera }: Pick<OpenCanvas, "camera">, { x, y }: Point): void {
  if (!x && !y) return;
  const view = camera.get();
  broughtTo = { ...view, x: view.x + x, y: view.y + y };
  camera.flyTo(broughtTo, REVEAL_MS);
}

/** Moves the view just as far as the area of nodes needs to be seen. */
export const revealNodes = (canvas: Pick<OpenCanvas, "camera">, area: Rect): void =>
  flyBy(canvas, shiftTo(canvas, area));

/**
 * Shows as much of a new result as there is room for beside its source, which stays whole with its panel, unless no part
 * of the result would be seen: whoever sees nothing come presses "Generate" again, and pays again.
 */
export function revealResult(canvas: OpenCanvas, sourceId: string, resultId: string): void {
  if (sourceId === resultId) return;
  const before = canvas.camera.get();
  afterDoubleClick(() => {
    if (canvas.camera.get() === before) revealBeside(canvas, sourceId, resultId);
  });
}

function revealBeside(canvas: OpenCanvas, sourceId: string, resultId: string): void {
  const { board, camera } = canvas;
  const [source, result] = [board.node(sourceId), board.node(resultId)];
  const view = camera.get();
  const stays = source && boundingBoxOf([rectOf(source), panelArea(canvas, sourceId) ?? rectOf(source)]);
  if (!stays || !result) return;
  const { width, height } = camera.surface();
  const [left, top] = [view.x + stays.x * view.k, view.y + stays.y * view.k];
  const wanted = shiftTo(canvas, rectOf(result));
  const within = (by: number, least: number, most: number) =>
    Math.max(Math.min(0, least), Math.min(by, Math.max(0, most)));
  const x = within(wanted.x, MARGIN - left, width - MARGIN - left - stays.width * view.k);
  const y = within(wanted.y, upperBar(view.k) - top, height - LOWER_BAR - top - stays.height * view.k);
  const isSeen = Math.abs(wanted.x - x) < result.width * view.k && Math.abs(wanted.y - y) < result.height * view.k;
  flyBy(canvas, isSeen ? { x, y } : wanted);
}

/**
 * Shows nodes that have come without a press: all of them where there is room, or else the first one whole. They come
 * beside the node whose panel is open, unless that is one of them.
 */
export function revealMade(canvas: OpenCanvas, nodeIds: readonly string[]): void {
  const { board, camera } = canvas;
  const { dialogNodeId } = board.getState();
  const made = nodeIds.flatMap((id) => board.node(id) ?? []);
  const [first] = made;
  const area = boundingBoxOf(made.map(rectOf));
  if (!first || !area) return;
  if (dialogNodeId && !nodeIds.includes(dialogNodeId)) {
    revealBeside(canvas, dialogNodeId, first.id);
    return;
  }
  const view = camera.get();
  const all = shiftTo(canvas, area);
  const rest = shiftTo(canvas, rectOf(first), { ...view, x: view.x + all.x, y: view.y + all.y });
  flyBy(canvas, { x: all.x + rest.x, y: all.y + rest.y });
}

/**
 * Brings each panel that opens into view. Whoever has moved something since, or works elsewhere, is left in peace.
 * The panel of a node that was just added comes at once, as soon as it is drawn.
 */
export function revealOpenedPanels(canvas: OpenCanvas): () => void {
  const { board, camera, frames } = canvas;
  let stopWaiting = () => {};
  const unlisten = board.subscribe((state, { dialogNodeId }) => {
    const id = state.dialogNodeId;
    if (id === dialogNodeId) return;
    stopWaiting();
    if (!id || id === state.freshNodeId) return;
    // Its middle: a result that arrives gives its node another size around that.
    const placeNow = () => {
      const node = board.node(id);
      return node && `${Math.round(node.position.x + node.width / 2)} ${Math.round(node.position.y + node.height / 2)}`;
    };
    const [view, place] = [camera.get(), placeNow()];
    const bring = () => {
      const now = camera.get();
      const isStill = now === view || (now.x === broughtTo?.x && now.y === broughtTo.y && now.k === broughtTo.k);
      if (!isStill || placeNow() !== place) return;
      if (board.getState().editor) {
        // A double click on a picture selects it and shows it large: the panel comes once that is closed.
        stopWaiting = board.subscribe(({ editor }) => {
          if (editor) return;
          stopWaiting();
          stopWaiting = afterDoubleClick(bring);
        });
      } else if (keyOwner() !== "focused") revealPanel(canvas, id);
      else if (frames.element(id)?.contains(document.activeElement)) {
        // A text or title is written in the node itself: the panel comes once the user has left it.
        const listening = new AbortController();
        stopWaiting = () => listening.abort();
        const onLeave = () => {
          stopWaiting();
          stopWaiting = afterDoubleClick(bring);
        };
        addEventListener("focusout", onLeave, { signal: listening.signal });
      }
    };
    stopWaiting = afterDoubleClick(bring);
  });
  return () => {
    stopWaiting();
    unlisten();
  };
}

/** Tells of a new size of the surface: an open panel stays whole, unless its node is out of sight by then. */
export function panelKeeper(canvas: OpenCanvas): { resized(): void; stop(): void } {
  const { board, camera } = canvas;
  let timer = 0;
  return {
    resized() {
      clearTimeout(timer);
      const view = camera.get();
      timer = Number(
        setTimeout(() => {
          const { dialogNodeId, editor } = board.getState();
          const node = dialogNodeId && board.node(dialogNodeId);
          if (!node || editor || camera.get() !== view) return;
          const middle = view.x + (node.position.x + node.width / 2) * view.k;
          const edge = view.y + (node.position.y + node.height) * view.k;
          if (middle > 0 && middle < camera.surface().width && edge > 0) revealPanel(canvas, node.id);
        }, REVEAL_MS),
      );
    },
    stop: () => clearTimeout(timer),
  };
}
