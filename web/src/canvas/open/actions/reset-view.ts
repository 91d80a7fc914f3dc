import { nodesBounds } from "../../../project/graph/groups.ts";
import type { CanvasNode, Point } from "../../../types/canvas.ts";
import type { OpenCanvas } from "../open-canvas.ts";

const middleOf = ({ position, width, height }: CanvasNode): Point => ({
  x: position.x + width / 2,
  y: position.y + height / 2,
});

/**
 * Shows the world's origin in full size. Where its middle would be empty, with at most a corner of a node somewhere, it
 * shows the middle of the board instead, or the node that is nearest to it.
 */
export function resetView({ board, camera, frames }: OpenCanvas): void {
  const { width, height } = camera.surface();
  const { nodes } = board.getState();
  const isEmptyAt = ({ x, y }: Point) => {
    const area = { x: x - width / 4, y: y - height / 4, width: width / 2, height: height / 2 };
    // From within, a group looks like the bare canvas.
    return ![...frames.find(area)].some((id) => board.node(id)?.type !== "group");
  };
  const centreOfBoard = (): Point => {
    const { left, top, right, bottom } = nodesBounds(nodes);
    const middle = { x: (left + right) / 2, y: (top + bottom) / 2 };
    if (!isEmptyAt(middle)) return middle;
    const distance = ({ x, y }: Point) => Math.hypot(x - middle.x, y - middle.y);
    return nodes.map(middleOf).reduce((nearest, one) => (distance(one) < distance(nearest) ? one : nearest));
  };
  const origin = { x: 0, y: 0 };
  const { x, y } = nodes.length > 0 && isEmptyAt(origin) ? centreOfBoard() : origin;
  camera.set({ x: width / 2 - x, y: height / 2 - y, k: 1 });
  board.set({ contextMenu: null });
}
