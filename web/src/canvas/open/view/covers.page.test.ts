/*
 * Fills all places for cover making, then looks away from the covers that still wait.
 */
import { expect, test } from "vitest";
import { coverOf } from "./covers.ts";

const picture = (name: string) => ({
  kind: "image" as const,
  url: `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><title>${name}</title></svg>`,
});

test("of the covers that wait for their turn only those are made that are still looked at", async () => {
  // Four run at once, so the next ones must wait.
  const first = ["a", "b", "c", "d"].map((name) => coverOf(picture(name)));
  let isLookedAt = true;
  const left = coverOf(picture("left"), () => isLookedAt);
  const shared = coverOf(picture("shared"), () => isLookedAt);
  // This asker never looks away, so the shared cover is still made.
  void coverOf(picture("shared"));
  isLookedAt = false;
  expect(await Promise.all(first)).toEqual(first.map(() => expect.stringMatching(/^blob:/)));
  expect(await left).toBe("");
  expect(await shared).toMatch(/^blob:/);
  // An empty result isn't kept, so asking again starts anew.
  expect(await coverOf(picture("left"))).toMatch(/^blob:/);
});
