import type { CanvasHost } from "../open/host-contract.ts";

/** From where a picture's subject is to be seen. */
export interface CameraAngle {
  /** Degrees, to the right of the subject's front or, below 0, to the left. */
  horizontalAngle: number;
  /** Degrees above the height of the eyes or, below 0, under it. */
  pitchAngle: number;
  /** From 1, close, to 10. */
  cameraDistance: number;
  wideAngle: boolean;
}

/** The angle in words, for the user and for the model. */
export function cameraAngleLabel(t: CanvasHost["t"], angle: CameraAngle): string {
  const { horizontalAngle: turn, pitchAngle: pitch, cameraDistance, wideAngle } = angle;
  const sided = (
    value: number,
    [none, above, below]: readonly ["front" | "level", "rotateRight" | "topDown", "rotateLeft" | "lowAngle"],
  ) => t(`canvas.generation.${value === 0 ? none : value > 0 ? above : below}`, { angle: Math.abs(value) });
  return t("canvas.generation.angleLabel", {
    horizontal: sided(turn, ["front", "rotateRight", "rotateLeft"]),
    pitch: sided(pitch, ["level", "topDown", "lowAngle"]),
    distance: cameraDistance.toFixed(1),
    lens: t(wideAngle ? "canvas.editors.wide" : "canvas.editors.standard"),
  });
}
