/** From where a model is seen. */
export interface Model3dCameraPose {
  /** Degrees about the vertical axis: 0 looks from +z at the model, 90 from +x. */
  azimuth: number;
  /** Degrees above the model's middle. */
  elevation: number;
  /** The distance as a multiple of the model's radius. */
  distanceRatio: number;
}
export interface Point3 {
  x: number;
  y: number;
  z: number;
}

export const DEFAULT_3D_CAMERA_POSE: Model3dCameraPose = { azimuth: 0, elevation: 13, distanceRatio: 2.6 };
/** The views that stay when the model is turned. From straight above there would be no up and down. */
export const MODEL3D_VIEW_POSES = {
  left: { azimuth: -90, elevation: 15, distanceRatio: 2.6 },
  right: { azimuth: 90, elevation: 15, distanceRatio: 2.6 },
  top: { azimuth: 0, elevation: 80, distanceRatio: 2.6 },
} satisfies Record<string, Model3dCameraPose>;

/** What was stored, or came from elsewhere, may be no pose. */
export function isPose(value: unknown): value is Model3dCameraPose {
  const { azimuth, elevation, distanceRatio } = (value ?? {}) as Model3dCameraPose;
  return [azimuth, elevation, distanceRatio].every(Number.isFinite) && distanceRatio > 0;
}

const toRadians = (degrees: number): number => (degrees * Math.PI) / 180;
const toDegrees = (radians: number): number => (radians * 180) / Math.PI;

/** The same direction between -180 and 180; a half turn keeps its sign. */
export function normalizeAzimuth(degrees: number): number {
  const turned = ((((degrees + 180) % 360) + 360) % 360) - 180;
  return turned === -180 && degrees > 0 ? 180 : turned;
}

export function poseToCameraPosition(centre: Point3, radius: number, pose: Model3dCameraPose): Point3 {
  const distance = Math.max(Number.EPSILON, radius) * pose.distanceRatio;
  const [azimuth, elevation] = [toRadians(pose.azimuth), toRadians(pose.elevation)];
  const flat = distance * Math.cos(elevation);
  return {
    x: centre.x + flat * Math.sin(azimuth),
    y: centre.y + distance * Math.sin(elevation),
    z: centre.z + flat * Math.cos(azimuth),
  };
}

export function cameraPoseFromPosition(position: Point3, centre: Point3, radius: number): Model3dCameraPose {
  const [x, y, z] = [position.x - centre.x, position.y - centre.y, position.z - centre.z];
  const distance = Math.max(Number.EPSILON, Math.hypot(x, y, z));
  return {
    azimuth: normalizeAzimuth(toDegrees(Math.atan2(x, z))),
    elevation: toDegrees(Math.asin(Math.min(1, Math.max(-1, y / distance)))),
    distanceRatio: distance / Math.max(Number.EPSILON, radius),
  };
}

export const model3dViewPoses = (primary: Model3dCameraPose = DEFAULT_3D_CAMERA_POSE) =>
  [
    { id: "primary", pose: primary },
    { id: "left", pose: MODEL3D_VIEW_POSES.left },
    { id: "right", pose: MODEL3D_VIEW_POSES.right },
    { id: "top", pose: MODEL3D_VIEW_POSES.top },
  ] as const;

/** Less than this nobody sees, while a pose that went through a camera has lost its last digits. */
const SAME_DEGREES = 0.01;
const SAME_RATIO = 0.001;
export const isSamePose = (
  a: Model3dCameraPose = DEFAULT_3D_CAMERA_POSE,
  b: Model3dCameraPose = DEFAULT_3D_CAMERA_POSE,
): boolean =>
  Math.abs(normalizeAzimuth(a.azimuth - b.azimuth)) < SAME_DEGREES &&
  Math.abs(a.elevation - b.elevation) < SAME_DEGREES &&
  Math.abs(a.distanceRatio - b.distanceRatio) < SAME_RATIO;
