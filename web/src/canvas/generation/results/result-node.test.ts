import { expect, test } from "vitest";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { freeSpotBelow } from "./result-node.ts";

test("what is put below others hides neither them nor a title", () => {
  const node = (y: number, height: number, type = "image") => ({
    ...createCanvasNode(type, { x: 0, y: 0 }),
    position: { x: 0, y },
    width: 340,
    height,
  });
  const size = { width: 420, height: 236 };
  const titles = 28;
  const column = [node(0, 240), node(300, 192.3), node(520.1, 240), node(1100, 240)];
  const { x, y } = freeSpotBelow({ x: 0, y: 0 }, size, [...column, node(0, 5000, "group")]);
  expect(x).toBe(0);
  expect(y).toBeGreaterThan(760.1 + titles);
  expect(y + size.height).toBeLessThan(1100 - titles);
  expect(freeSpotBelow({ x: 500, y: 3 }, size, column)).toEqual({ x: 500, y: 3 });
});
