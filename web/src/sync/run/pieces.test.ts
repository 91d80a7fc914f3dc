/*
 * Checks that taking a value apart and joining it gives an equal value, in pieces of limited size.
 */
import { expect, test } from "vitest";
import { joiner, type Piece, takeApart } from "./pieces.ts";

test("a large value comes in small pieces and is the same again", () => {
  const nodes = Array.from({ length: 2_000 }, (_, index) => ({ id: index, metadata: { content: "x".repeat(50) } }));
  const value = {
    data: { projects: [{ title: "a", canvases: [{ nodes }, { nodes: [] }] }], empty: {} },
    files: [null],
  };
  const { add, value: whole } = joiner();
  const pieces: Piece[] = [...takeApart(value)];
  // Cloned as it would be on its way from a worker.
  for (const piece of pieces) add(structuredClone(piece));
  expect(whole()).toEqual(value);
  expect(Math.max(...pieces.map((piece) => JSON.stringify(piece).length))).toBeLessThan(100_000);

  // JSON.parse makes a real field of this name, where an object literal would set the prototype.
  // Its list is large enough to be opened separately.
  const hostile = JSON.parse(`{"__proto__":{"list":[${Array(3_000).fill(1).join()}]}}`);
  const other = joiner();
  for (const piece of takeApart(hostile)) other.add(piece);
  expect(other.value()).toEqual({});
  expect(Object.getPrototypeOf({})).not.toHaveProperty("list");
});
