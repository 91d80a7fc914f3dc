/*
 * Tests how results are named and where they are put on the canvas. The naming test separates
 * titles that somebody gave from those the program made up. The placement tests check limits
 * rather than exact positions wherever something is in the way, so spacing may change as long as
 * nothing is covered and the result stays near.
 */
import { expect, test } from "vitest";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { rectsOverlap } from "../../../project/ops/node-placement.ts";
import type { Rect } from "../../../types/canvas.ts";
import { freeResultSpot, freeSpotBelow, givenName } from "./result-node.ts";

test("an empty node keeps the name that somebody gave it, and no name of the program's own, in whatever language", () => {
  // The prompt is "a cat", which is why that title and its copy count as the program's own.
  const nameOf = (title: string) =>
    givenName({ ...createCanvasNode("image", { x: 0, y: 0 }, { prompt: "a cat" }), title });
  const own = ["", "图片", "Image", "Image Copy", "Generated Image", "Generated Image Copy", "a cat", "a cat Copy"];
  expect(own.map(nameOf)).toEqual(own.map(() => undefined));
  const given = ["Hero", "Image 2", "图片墙", "Hero Copy"];
  expect(given.map(nameOf)).toEqual(given);
});

test("what is put below others hides neither them nor a title", () => {
  const node = (y: number, height: number, type = "image") => ({
    ...createCanvasNode(type, { x: 0, y: 0 }),
    position: { x: 0, y },
    width: 340,
    height,
  });
  const size = { width: 420, height: 236 };
  const titles = 28;
  // The gaps are 60, 27.8 and 339.9 high. Only the last takes a height of 236 with 28 for a title
  // on either side, so y must lie between 788.1 and 836.
  const column = [node(0, 240), node(300, 192.3), node(520.1, 240), node(1100, 240)];
  // The group spans the whole column; if it counted as an obstacle, the spot would end up below
  // 5000.
  const { x, y } = freeSpotBelow({ x: 0, y: 0 }, size, [...column, node(0, 5000, "group")]);
  expect(x).toBe(0);
  expect(y).toBeGreaterThan(760.1 + titles);
  expect(y + size.height).toBeLessThan(1100 - titles);
  expect(freeSpotBelow({ x: 500, y: 3 }, size, column)).toEqual({ x: 500, y: 3 });
});

test("a result among many nodes stands near its source, and below the earlier ones where there is room", () => {
  const node = (id: string, x: number, y: number) => ({
    ...createCanvasNode("image", { x: 0, y: 0 }),
    id,
    position: { x, y },
    width: 640,
    height: 400,
  });
  const size = { width: 340, height: 240 };
  const place = (nodes: ReturnType<typeof node>[], made: string[] = [], cover?: Rect) => {
    const connections = made.map((toNodeId) => ({ id: toNodeId, fromNodeId: "source", toNodeId }));
    return freeResultSpot({ x: 736, y: 0 }, size, "source", { nodes, connections }, cover);
  };
  expect(place([node("source", 0, 0)])).toEqual({ x: 736, y: 0 });
  const second = place([node("source", 0, 0), node("first", 736, 0)], ["first"]);
  expect(second.x).toBe(736);
  expect(second.y).toBeGreaterThan(400);

  // The right column covers x from 690 to 1330 with gaps of 50 between rows, too narrow for a
  // height of 240. Going below all ten rows would mean a y beyond 4450, which the limit of 700
  // rules out.
  const photos = Array.from({ length: 10 }, (_, row) => [
    node(`a${row}`, 0, row * 450),
    node(`b${row}`, 690, row * 450),
  ]);
  const { x, y } = place([node("source", 0, 0), ...photos.flat()]);
  expect(Math.hypot(x - 736, y)).toBeLessThan(700);
  // It doesn't come beneath an open panel.
  const cover = { x: x - 50, y: y - 50, ...size };
  const uncovered = place([node("source", 0, 0), ...photos.flat()], [], cover);
  expect(rectsOverlap({ ...uncovered, ...size }, cover)).toBe(false);
  expect(Math.hypot(uncovered.x - 736, uncovered.y)).toBeLessThan(1000);
});
