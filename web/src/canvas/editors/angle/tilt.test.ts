/*
 * Checks the numbers in the transform of the board and the limits of a pull.
 */
import { expect, test } from "vitest";
import { cameraTiltTransform, DEFAULT_CAMERA_ANGLE, pullCamera } from "./tilt.ts";

/**
 * Leaves the turn, the pitch and the scale, in that order; `slice` drops the 520 of the
 * perspective.
 */
const tilt = (angle: Partial<typeof DEFAULT_CAMERA_ANGLE>) =>
  [...cameraTiltTransform({ ...DEFAULT_CAMERA_ANGLE, ...angle }).matchAll(/-?[\d.]+/g)].map(Number).slice(1);

test("the board turns against the camera, and no distance makes it too small to be seen", () => {
  expect(tilt({}).map((value) => Math.round(value * 1000) / 1000)).toEqual([0, 3.15, 0.912]);
  expect([tilt({ horizontalAngle: 60 })[0], tilt({ horizontalAngle: -60 })[0]]).toEqual([-27, 27]);
  // 1.08 - 0.35 - 0.08 would be 0.65, so the lower limit takes over.
  expect(tilt({ cameraDistance: 10, wideAngle: true })[2]).toBe(0.72);
});

test("a pull to the right shows the subject from its left, as far as the camera goes", () => {
  expect(pullCamera(DEFAULT_CAMERA_ANGLE, 90, 27)).toMatchObject({ horizontalAngle: -30, pitchAngle: 0 });
  // Both pulls ask for 300 degrees more and stop at the ends of their ranges.
  expect(pullCamera(DEFAULT_CAMERA_ANGLE, -900, -900)).toMatchObject({ horizontalAngle: 60, pitchAngle: 45 });
});
