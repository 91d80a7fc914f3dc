import type { CameraAngle } from "../../generation/camera-angle.ts";

export const ANGLE_RANGES = {
  horizontalAngle: { min: -60, max: 60, step: 1 },
  pitchAngle: { min: -45, max: 45, step: 1 },
  cameraDistance: { min: 1, max: 10, step: 0.1 },
} as const;
export type AngleField = keyof typeof ANGLE_RANGES;

export const DEFAULT_CAMERA_ANGLE: CameraAngle = {
  horizontalAngle: 0,
  pitchAngle: 9,
  cameraDistance: 4.8,
  wideAngle: false,
};

const SMALLEST = 0.72;
const LARGEST = 1.08;

/** Tilts a flat picture so that it tells from where the new one will look. */
export function cameraTiltTransform({ horizontalAngle, pitchAngle, cameraDistance, wideAngle }: CameraAngle): string {
  const wanted = LARGEST - cameraDistance * 0.035 - (wideAngle ? 0.08 : 0);
  const scale = Math.min(LARGEST, Math.max(SMALLEST, wanted));
  return `perspective(520px) rotateY(${horizontalAngle * -0.45}deg) rotateX(${pitchAngle * 0.35}deg) scale(${scale})`;
}

/** The camera after the picture was pulled that far, in pixels of the screen: its front follows the hand. */
export function pullCamera(from: CameraAngle, dx: number, dy: number): CameraAngle {
  const pulled = (field: AngleField, by: number) => {
    const { min, max } = ANGLE_RANGES[field];
    return Math.min(max, Math.max(min, Math.round(from[field] + by)));
  };
  return { ...from, horizontalAngle: pulled("horizontalAngle", -dx / 3), pitchAngle: pulled("pitchAngle", -dy / 3) };
}
