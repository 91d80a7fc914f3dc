/*
 * Checks on which side of its anchor a popover 356 wide opens, and how far it may grow, with one
 * table row for each situation.
 */
import { expect, test } from "vitest";
import { popoverBox } from "./popover-placement.ts";

const anchorAt = (left: number, top: number) => ({ left, right: left + 32, top, bottom: top + 32, width: 32 });
const view = { w: 1024, h: 800 };

// In the first row the right edges line up: 980 + 32 - 356 = 656. `bottom` counts from the lower
// edge of the view: 800 - 660 + 8 = 148.
test.each([
  [
    "opens upwards when only there is room",
    "bottomLeft",
    anchorAt(980, 660),
    view,
    { left: 656, bottom: 148, maxHeight: 636 },
  ],
  [
    "stays when neither side has room",
    "bottomLeft",
    anchorAt(0, 200),
    { w: 1024, h: 400 },
    { left: 12, top: 240, maxHeight: 260 },
  ],
  [
    "opens downwards when only there is room",
    "topRight",
    anchorAt(500, 100),
    view,
    { left: 176, top: 140, maxHeight: 644 },
  ],
  ["is centred on its anchor", "top", anchorAt(500, 600), view, { left: 338, bottom: 208, maxHeight: 576 }],
] as const)("a popover %s", (_, placement, anchor, window, box) => {
  expect(popoverBox(placement, anchor, 356, window)).toEqual(box);
});
