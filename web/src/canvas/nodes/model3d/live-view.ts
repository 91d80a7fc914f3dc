import { OrbitControls } from "three/addons/controls/OrbitControls.js";
import {
  cameraPoseFromPosition,
  DEFAULT_3D_CAMERA_POSE,
  isSamePose,
  type Model3dCameraPose,
} from "../../../lib/model3d-pose.ts";
import { aim, cameraFor, draw, onContextRestored } from "../../../project/media/model3d/draw.ts";
import type { Model } from "../../../project/media/model3d/model.ts";

export { drawViews } from "../../../project/media/model3d/draw.ts";
export { loadModel } from "../../../project/media/model3d/model.ts";

/** How much of a turn is left after each frame: soft at its end, and yet the model stays under the hand. */
const DAMPING = 0.25;
const MAX_PIXEL_RATIO = 2;

export interface LiveView {
  /** Looks at the model from there, unless the user is turning it. */
  look(pose: Model3dCameraPose | undefined): void;
  /** How large the canvas is shown: 1 is its own size. */
  zoom(scale: number): void;
  end(): void;
}

/** Shows a model that turns under the hand. It is drawn only when something moved; `onTurn` hears where it came to rest. */
export function showModel(
  canvas: HTMLCanvasElement,
  model: Model,
  { pose, onTurn }: { pose: Model3dCameraPose | undefined; onTurn(pose: Model3dCameraPose): void },
): LiveView {
  const paper = canvas.getContext("2d");
  if (!paper) throw new Error("no canvas to draw on");
  const camera = cameraFor(model, { width: 1, height: 1 });
  const controls = new OrbitControls(camera, canvas);
  controls.enableDamping = true;
  controls.dampingFactor = DAMPING;
  // A pose tells nothing of a model that was pushed aside.
  controls.enablePan = false;
  controls.target.copy(model.centre);

  let frame = 0;
  let isHeld = false;
  let scale = 1;
  let known = pose ?? DEFAULT_3D_CAMERA_POSE;

  const drawNow = () => draw(model, camera, paper);
  /** What is left of a glide would turn the model much later, with the next drawing. */
  const stopGliding = () => {
    controls.enableDamping = false;
    controls.update();
    controls.enableDamping = true;
  };
  const tellTurn = () => {
    stopGliding();
    const now = cameraPoseFromPosition(camera.position, model.centre, model.radius);
    if (isSamePose(now, known)) return;
    known = now;
    onTurn(now);
  };
  const drawSoon = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      const isMoving = controls.update();
      drawNow();
      if (!isMoving && !isHeld) tellTurn();
    });
  };
  const resize = () => {
    const ratio = Math.min(MAX_PIXEL_RATIO, devicePixelRatio * scale);
    const width = Math.max(1, Math.round(canvas.clientWidth * ratio));
    const height = Math.max(1, Math.round(canvas.clientHeight * ratio));
    if (canvas.width !== width) canvas.width = width;
    if (canvas.height !== height) canvas.height = height;
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
    drawNow();
  };

  controls.addEventListener("change", drawSoon);
  controls.addEventListener("start", () => {
    isHeld = true;
    // The hand moves on the screen, the canvas may be shown larger or smaller.
    controls.rotateSpeed = canvas.clientHeight / (canvas.getBoundingClientRect().height || 1);
  });
  controls.addEventListener("end", () => {
    isHeld = false;
    drawSoon();
  });
  aim(camera, model, known);
  controls.update();
  const sizes = new ResizeObserver(resize);
  sizes.observe(canvas);
  const stopFollowing = onContextRestored(drawNow);

  return {
    look(next = DEFAULT_3D_CAMERA_POSE) {
      if (isHeld || isSamePose(next, known)) return;
      stopGliding();
      known = next;
      aim(camera, model, next);
      drawSoon();
    },
    zoom(next) {
      if (next === scale) return;
      scale = next;
      resize();
    },
    end() {
      sizes.disconnect();
      stopFollowing();
      // Whoever turns a model and leaves at once has turned it.
      tellTurn();
      cancelAnimationFrame(frame);
      controls.dispose();
      model.dispose();
    },
  };
}
