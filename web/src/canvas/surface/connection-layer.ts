/*
 * Keeps the SVG lines between nodes in step with the board, the camera and nodes that are being
 * dragged, without React. Resting lines are drawn for an area larger than the window, so small
 * pans need no work, and they are redrawn when the view leaves that area or the zoom changes much.
 * Lines of dragged nodes move to one shared path until the drag ends. The paths that take the
 * pointer are brought up to date after the camera has come to rest. Mounting returns the function
 * that undoes all of this.
 */
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { Connection, Rect } from "../../types/canvas.ts";
import type { Board } from "../open/board.ts";
import type { Derived } from "../open/derived.ts";
import type { Camera } from "../open/view/camera.ts";
import { FAR_ZOOM, type FrameLayer } from "../open/view/frame-layer.ts";
import { contains } from "../open/view/spatial-index.ts";
import { type Curve, curveBetween, curvePath, curveReaches, sourceAnchor, targetAnchor } from "./connection-curve.ts";
import { impliedLines } from "./implied-lines.ts";

/** The lines take the pointer again this long after the view stood still. */
const REST = 100;
/** From afar, lines that begin in one tile are one path. */
const LINE_TILE = 4096;
const SVG = "http://www.w3.org/2000/svg";

/**
 * The id is that of the connection or, from afar, the key of a tile whose lines share one path.
 */
interface Line {
  id: string;
  d: string;
}

/**
 * Adds the given share on each side: with 0.5, a box 800 wide becomes 1600 wide and begins 400
 * further left.
 */
const grown = (box: Rect, by: number): Rect => ({
  x: box.x - box.width * by,
  y: box.y - box.height * by,
  width: box.width * (1 + 2 * by),
  height: box.height * (1 + 2 * by),
});

/**
 * Draws the connections near the view; the moving ones share a path, and the few in focus stand out. Each that can be
 * read also gets a wide invisible path with `data-connection-id`, which takes the pointer.
 */
export function createConnectionLayer(board: Board, camera: Camera, frames: FrameLayer, derived: Derived) {
  // The world area and the zoom of the last resting drawing; the camera is compared with both to
  // decide whether it still serves.
  let area: Rect = { x: 0, y: 0, width: -1, height: -1 };
  let drawnZoom = 0;
  // Compared by identity, so a new set means that other nodes are moving.
  let movingIds: ReadonlySet<string> | null = null;
  let moving: readonly Connection[] = [];

  // Null when the node at either end is gone. The board still has the old positions during a drag,
  // so the shift is added here; the anchors are fresh objects, and changing them leaves the nodes
  // alone.
  const curveOf = ({ fromNodeId, toNodeId }: Connection): Curve | null => {
    const [from, to] = [board.node(fromNodeId), board.node(toNodeId)];
    if (!from || !to) return null;
    const [start, end] = [sourceAnchor(from), targetAnchor(to)];
    const shift = frames.shifted();
    if (shift?.ids.has(fromNodeId)) {
      start.x += shift.x;
      start.y += shift.y;
    }
    if (shift?.ids.has(toNodeId)) {
      end.x += shift.x;
      end.y += shift.y;
    }
    return curveBetween(start, end);
  };
  const touches = ({ fromNodeId, toNodeId }: Connection, ids: ReadonlySet<string>) =>
    ids.has(fromNodeId) || ids.has(toNodeId);

  const mount = (svg: SVGSVGElement) => {
    const draw = (name: string, parent: SVGElement = svg) => {
      // Elements made without the SVG namespace would not be drawn.
      const element = svg.ownerDocument.createElementNS(SVG, name);
      parent.append(element);
      return element;
    };
    const make = (className: string, parent?: SVGElement) => {
      const path = draw("path", parent);
      path.setAttribute("class", className);
      return path;
    };
    /** Paths that stay as long as their line does: a pan touches only those that come and go. */
    const pathSet = (className: string, attribute?: string) => {
      const group = draw("g");
      const paths = new Map<string, { path: SVGElement; d: string }>();
      return (lines: readonly Line[]) => {
        // Begins with the paths known so far; those that no line claims are removed at the end. An
        // unchanged path is left alone, which spares the DOM during a pan.
        const gone = new Set(paths.keys());
        for (const { id, d } of lines) {
          gone.delete(id);
          const known = paths.get(id);
          if (known?.d === d) continue;
          const path = known?.path ?? make(className, group);
          if (attribute) path.setAttribute(attribute, id);
          path.setAttribute("d", d);
          paths.set(id, { path, d });
        }
        for (const id of gone) {
          paths.get(id)?.path.remove();
          paths.delete(id);
        }
      };
    };
    // The order of these calls is the stacking order: implied lines lie at the bottom, and the
    // wide pointer paths on top of everything.
    const drawImplied = pathSet("canvas-line canvas-line-implied");
    const drawLines = pathSet("canvas-line");
    const restless = make("canvas-line");
    const glow = make("canvas-line-glow");
    const active = make("canvas-line-active");
    const drawHits = pathSet("canvas-line-hit", "data-connection-id");

    let implied: readonly Connection[] = [];
    const findImplied = () => {
      implied = impliedLines(board.getState(), board.node, useScriptEntityStore.getState().entities);
    };
    const drawImpliedNear = () => {
      const lines = implied.flatMap((line) => {
        // Implied lines are left out from afar, and also while one of their ends is being dragged.
        const curve = drawnZoom < FAR_ZOOM || (movingIds && touches(line, movingIds)) ? null : curveOf(line);
        return curve && curveReaches(curve, area) ? [{ id: line.id, d: curvePath(curve) }] : [];
      });
      drawImplied(lines);
    };
    let late: readonly Line[] = [];
    let timer = 0;
    const drawLateHits = () => {
      clearTimeout(timer);
      timer = 0;
      drawHits(late);
    };
    const drawResting = (isPassing = false) => {
      const { k } = camera.get();
      // Half a window more on each side, so the view can move that far before a redraw is due.
      area = grown(camera.visible(), 0.5);
      drawnZoom = k;
      const isFar = k < FAR_ZOOM;
      const near: Line[] = [];
      const tiles = new Map<string, string>();
      for (const line of board.getState().connections) {
        // These are in the shared moving path and would otherwise appear twice, once at the old
        // place.
        if (movingIds && touches(line, movingIds)) continue;
        const curve = curveOf(line);
        if (!curve || !curveReaches(curve, area)) continue;
        const d = curvePath(curve);
        if (!isFar) {
          near.push({ id: line.id, d });
          continue;
        }
        // Rounding down gives negative positions a tile of their own: a start at (5000, -10)
        // belongs to tile 1,-1.
        const tile = `${Math.floor(curve.start.x / LINE_TILE)},${Math.floor(curve.start.y / LINE_TILE)}`;
        tiles.set(tile, (tiles.get(tile) ?? "") + d);
      }
      drawLines(isFar ? [...tiles].map(([id, d]) => ({ id, d })) : near);
      drawImpliedNear();
      // Empty from afar, where single lines can't be picked. During a camera movement the pointer
      // paths wait for the timer.
      late = near;
      if (!isPassing) drawLateHits();
    };
    // Redrawn with each shift, so it keeps to the lines that reach the window itself.
    const drawMoving = () => {
      const visible = camera.visible();
      let d = "";
      for (const line of moving) {
        const curve = curveOf(line);
        if (curve && curveReaches(curve, visible)) d += curvePath(curve);
      }
      restless.setAttribute("d", d);
    };
    const drawActive = () => {
      const state = board.getState();
      const related = derived.related(state).connections;
      let d = "";
      if (related.size > 0 || state.selectedConnectionId) {
        for (const line of state.connections) {
          if (line.id !== state.selectedConnectionId && !related.has(line.id)) continue;
          const curve = curveOf(line);
          if (curve) d += curvePath(curve);
        }
      }
      // Hovering often leads to the same lines again; then neither path is written.
      if (active.getAttribute("d") === d) return;
      active.setAttribute("d", d);
      glow.setAttribute("d", d);
    };
    // When the set changes, lines change between the resting and the moving path. At the end of a
    // drag the set is null, and the resting drawing takes them all back.
    const follow = () => {
      const shift = frames.shifted();
      const ids = shift?.ids ?? null;
      if (ids !== movingIds) {
        movingIds = ids;
        moving = ids ? board.getState().connections.filter((line) => touches(line, ids)) : [];
        drawResting();
      }
      drawMoving();
      drawActive();
    };
    const look = () => {
      const { k } = camera.get();
      // Drawn at zoom 1, the lines last from 0.5 to 2, unless the zoom crosses the bound where
      // single lines become tiles.
      const zoomed = k < drawnZoom / 2 || k > drawnZoom * 2 || k < FAR_ZOOM !== drawnZoom < FAR_ZOOM;
      if (zoomed || !contains(area, camera.visible())) {
        drawResting(true);
        // Not a real timer, just a mark that pointer paths are due, so that the next block starts
        // one.
        timer ||= -1;
      }
      // While paths are due, each camera change starts the wait anew, so they are drawn once the
      // view has been still for the whole time.
      if (timer) {
        clearTimeout(timer);
        timer = Number(setTimeout(drawLateHits, REST));
      }
      // The moving path covers just the window, so it has to follow the camera as well.
      if (moving.length > 0) drawMoving();
    };

    findImplied();
    drawResting();
    drawActive();
    const stop = [
      useScriptEntityStore.subscribe(() => {
        findImplied();
        drawImpliedNear();
      }),
      camera.subscribe(look),
      frames.onShift(follow),
      board.onContent(({ before, after, nodes }) => {
        // Found by identity: a position must be replaced, not changed in place, for its lines to
        // follow.
        const placed = nodes.changed.some(
          (one) =>
            one.before.position !== one.after.position ||
            one.before.width !== one.after.width ||
            one.before.height !== one.after.height,
        );
        const isRewritten = nodes.changed.some((one) => one.before.metadata.script !== one.after.metadata.script);
        const isRelated = nodes.removed.length + nodes.added.length > 0 || before.connections !== after.connections;
        // Implied lines depend on scripts as well as on nodes and connections, so a rewritten
        // script alone is enough to find them again.
        if (isRewritten || isRelated) {
          findImplied();
          drawImpliedNear();
        }
        // Edits that neither move, resize nor relate nodes, such as typing, end here.
        if (!placed && !isRelated) return;
        drawResting();
        drawActive();
      }),
      board.subscribe((state, before) => {
        if (
          state.hoveredNodeId !== before.hoveredNodeId ||
          state.selectedNodeIds !== before.selectedNodeIds ||
          state.selectedConnectionId !== before.selectedConnectionId
        ) {
          drawActive();
        }
      }),
    ];
    return () => {
      // A pending timer would otherwise draw pointer paths into an SVG that is no longer in use.
      clearTimeout(timer);
      for (const end of stop) end();
      // Leaves the element empty, so that mounting again does not stack a second set of paths on
      // the first.
      svg.replaceChildren();
    };
  };
  return { mount };
}
