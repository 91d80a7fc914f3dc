/*
 * Pins the conversion between a camera's place and its pose: how azimuths wrap, known values in
 * each direction, and round trips about an off-centre model.
 */
import { expect, test } from "vitest";
import { cameraPoseFromPosition, isSamePose, normalizeAzimuth, poseToCameraPosition } from "./model3d-pose.ts";

const ORIGIN = { x: 0, y: 0, z: 0 };

test("a direction is named the same however often the camera went round", () => {
  // 190 becomes (370 % 360) - 180 = -170, while 540 lands on -180 and turns to 180 because the
  // input was positive.
  expect([180, -180, 190, 540, -190, 0].map(normalizeAzimuth)).toEqual([180, -180, -170, 180, 170, 0]);
});

test("a pose leads to its place and back, also about a model that stands elsewhere", () => {
  const { x, y, z } = poseToCameraPosition(ORIGIN, 1, { azimuth: 90, elevation: 0, distanceRatio: 2 });
  // The cosine of 90 degrees leaves about 1e-16 instead of 0, hence the rounding; adding 0 turns a
  // -0 into 0, which toEqual tells apart.
  expect([x, y, z].map((value) => Math.round(value * 1e6) / 1e6 + 0)).toEqual([2, 0, 0]);
  expect(cameraPoseFromPosition({ x: 0, y: 0, z: 5 }, ORIGIN, 2)).toEqual({
    azimuth: 0,
    elevation: 0,
    distanceRatio: 2.5,
  });
  const centre = { x: 3, y: -20, z: 7 };
  for (const pose of [
    { azimuth: -135, elevation: 62, distanceRatio: 0.4 },
    { azimuth: 179.9, elevation: -89, distanceRatio: 9 },
  ]) {
    expect(isSamePose(cameraPoseFromPosition(poseToCameraPosition(centre, 0.02, pose), centre, 0.02), pose)).toBe(true);
  }
  const behind = { azimuth: 180, elevation: 0, distanceRatio: 1 };
  expect(isSamePose(behind, { ...behind, azimuth: -180 })).toBe(true);
});
