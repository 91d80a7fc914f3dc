/*
 * Checks that `keepable` returns a writable value itself, and otherwise a copy without loops and
 * bigints.
 */
import { expect, test, vi } from "vitest";
import { keepable } from "./keepable.ts";

test("of what a plug-in keeps only that is left out which can't be written", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const shared = { name: "shared" };
  const whole = { first: shared, second: shared, call: () => 1 };
  expect(keepable(whole)).toBe(whole);
  const loop: Record<string, unknown> = { list: [shared, { deep: [shared] }], again: shared, count: 1n };
  loop.self = loop;
  // In an array a dropped value turns into null, in an object its field vanishes, as `up` does.
  loop.list = [loop.list, { up: loop }, loop, "end"];
  expect(keepable({ loop, text: "kept" })).toEqual({
    loop: { list: [[shared, { deep: [shared] }], {}, null, "end"], again: shared },
    text: "kept",
  });
});
