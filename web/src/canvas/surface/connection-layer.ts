import type { Connection, Rect } from "../../types/canvas.ts";
import type { CanvasDocument } from "../page/canvas-document.ts";
import type { Derived } from "../page/derived.ts";
import type { Camera } from "./camera.ts";
import { type Curve, curveBetween, curvePath, curveReaches, sourceAnchor, targetAnchor } from "./connection-curve.ts";
import { FAR_ZOOM, type FrameLayer } from "./frame-layer.ts";
import { contains } from "./spatial-index.ts";

/** Lines that begin in one tile are one path: the browser passes over those that a part of the screen doesn't show. */
const LINE_TILE = 4096;
const SVG = "http://www.w3.org/2000/svg";

const grown = (box: Rect, by: number): Rect => ({
  x: box.x - box.width * by,
  y: box.y - box.height * by,
  width: box.width * (1 + 2 * by),
  height: box.height * (1 + 2 * by),
});

/**
 * Draws the connections as a few large paths, the moving ones as another, and the few in focus on their own. Lines near
 * the view also get a wide invisible path with `data-connection-id`, which takes the pointer.
 */
export function createConnectionLayer(document: CanvasDocument, camera: Camera, frames: FrameLayer, derived: Derived) {
  let area: Rect = { x: 0, y: 0, width: -1, height: -1 };
  let drawnZoom = 0;
  let movingIds: ReadonlySet<string> | null = null;
  let moving: readonly Connection[] = [];

  const curveOf = ({ fromNodeId, toNodeId }: Connection): Curve | null => {
    const [from, to] = [document.node(fromNodeId), document.node(toNodeId)];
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
    const make = (parent: SVGElement, className: string) => {
      const path = svg.ownerDocument.createElementNS(SVG, "path");
      path.setAttribute("class", className);
      parent.append(path);
      return path;
    };
    const resting = svg.ownerDocument.createElementNS(SVG, "g");
    svg.append(resting);
    const restless = make(svg, "canvas-line");
    const glow = make(svg, "canvas-line-glow");
    const active = make(svg, "canvas-line-active");
    const hits = svg.ownerDocument.createElementNS(SVG, "g");
    svg.append(hits);

    const drawHits = (lines: readonly { id: string; d: string }[]) => {
      const old = new Map([...hits.children].map((path) => [path.getAttribute("data-connection-id"), path]));
      for (const { id, d } of lines) {
        const path = old.get(id) ?? make(hits, "canvas-line-hit");
        old.delete(id);
        path.setAttribute("data-connection-id", id);
        if (path.getAttribute("d") !== d) path.setAttribute("d", d);
      }
      for (const path of old.values()) path.remove();
    };
    const drawResting = () => {
      const { k } = camera.get();
      area = grown(camera.visible(), 0.5);
      drawnZoom = k;
      const near: { id: string; d: string }[] = [];
      const tiles = new Map<string, string>();
      for (const line of document.getState().connections) {
        if (movingIds && touches(line, movingIds)) continue;
        const curve = curveOf(line);
        if (!curve || !curveReaches(curve, area)) continue;
        const d = curvePath(curve);
        const tile = `${Math.floor(curve.start.x / LINE_TILE)},${Math.floor(curve.start.y / LINE_TILE)}`;
        near.push({ id: line.id, d });
        tiles.set(tile, (tiles.get(tile) ?? "") + d);
      }
      const paths = [...tiles.values()];
      while (resting.childElementCount < paths.length) make(resting, "canvas-line");
      while (resting.childElementCount > paths.length) resting.lastElementChild?.remove();
      for (const [i, d] of paths.entries()) resting.children[i]?.setAttribute("d", d);
      drawHits(k < FAR_ZOOM ? [] : near);
    };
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
      const state = document.getState();
      const related = derived.related(state).connections;
      let d = "";
      if (related.size > 0 || state.selectedConnectionId) {
        for (const line of state.connections) {
          if (line.id !== state.selectedConnectionId && !related.has(line.id)) continue;
          const curve = curveOf(line);
          if (curve) d += curvePath(curve);
        }
      }
      if (active.getAttribute("d") === d) return;
      active.setAttribute("d", d);
      glow.setAttribute("d", d);
    };
    const follow = () => {
      const shift = frames.shifted();
      const ids = shift?.ids ?? null;
      if (ids !== movingIds) {
        movingIds = ids;
        moving = ids ? document.getState().connections.filter((line) => touches(line, ids)) : [];
        drawResting();
      }
      drawMoving();
      drawActive();
    };
    const look = () => {
      const { k } = camera.get();
      const zoomed = k < drawnZoom / 2 || k > drawnZoom * 2 || k < FAR_ZOOM !== drawnZoom < FAR_ZOOM;
      if (zoomed || !contains(area, camera.visible())) drawResting();
      if (moving.length > 0) drawMoving();
    };

    drawResting();
    drawActive();
    const stop = [
      camera.subscribe(look),
      frames.onShift(follow),
      document.onContent(({ before, after, nodes }) => {
        const placed = nodes.changed.some(
          (one) =>
            one.before.position !== one.after.position ||
            one.before.width !== one.after.width ||
            one.before.height !== one.after.height,
        );
        if (!placed && nodes.removed.length + nodes.added.length === 0 && before.connections === after.connections)
          return;
        drawResting();
        drawActive();
      }),
      document.subscribe((state, before) => {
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
      for (const end of stop) end();
      svg.replaceChildren();
    };
  };
  return { mount };
}
