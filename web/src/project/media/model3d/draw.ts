import { PerspectiveCamera, WebGLRenderer } from "three";
import { type Model3dCameraPose, model3dViewPoses, poseToCameraPosition } from "../../../lib/model3d-pose.ts";
import type { Size } from "../../../types/canvas.ts";
import { readAsDataUrl } from "../data-url.ts";
import type { Model3dView } from "../model3d-views.ts";
import type { Model } from "./model.ts";

/** The longer side of a view. */
const VIEW_EDGE = 1024;

let renderer: WebGLRenderer | undefined;
const drawn = new Set<() => void>();

/** Browsers keep few contexts, and lose the first ones of a board full of models: all are drawn in this one. */
function theRenderer(): WebGLRenderer {
  if (renderer) return renderer;
  renderer = new WebGLRenderer({ alpha: true, antialias: true });
  renderer.setClearColor(0, 0);
  renderer.domElement.addEventListener("webglcontextrestored", () => {
    for (const draw of [...drawn]) draw();
  });
  return renderer;
}

/** Draws anew what was lost with the graphics card's memory. Returns how to stop. */
export function onContextRestored(draw: () => void): () => void {
  drawn.add(draw);
  return () => drawn.delete(draw);
}

/** For models of any size: what is measured in metres or in millimetres is never cut off. */
export function cameraFor({ radius }: Model, { width, height }: Size): PerspectiveCamera {
  return new PerspectiveCamera(45, width / height, radius / 100, radius * 1000);
}

export function aim(camera: PerspectiveCamera, { centre, radius }: Model, pose: Model3dCameraPose): void {
  const { x, y, z } = poseToCameraPosition(centre, radius, pose);
  camera.position.set(x, y, z);
  camera.lookAt(centre);
}

export function draw(
  { scene }: Model,
  camera: PerspectiveCamera,
  paper: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
): void {
  const { width, height } = paper.canvas;
  const shared = theRenderer();
  const { domElement } = shared;
  if (domElement.width !== width || domElement.height !== height) shared.setSize(width, height, false);
  shared.render(scene, camera);
  paper.globalCompositeOperation = "copy";
  paper.drawImage(domElement, 0, 0);
}

/** The four views of a model, for those who can't turn it. */
export async function drawViews(
  model: Model,
  pose: Model3dCameraPose | undefined,
  { width, height }: Size,
): Promise<Pick<Model3dView, "id" | "dataUrl">[]> {
  const scale = VIEW_EDGE / Math.max(width, height);
  const size = { width: Math.round(width * scale), height: Math.round(height * scale) };
  const camera = cameraFor(model, size);
  return Promise.all(
    model3dViewPoses(pose).map(async (view) => {
      const canvas = new OffscreenCanvas(size.width, size.height);
      const paper = canvas.getContext("2d");
      if (!paper) throw new Error("no canvas to draw on");
      aim(camera, model, view.pose);
      draw(model, camera, paper);
      return { id: view.id, dataUrl: await readAsDataUrl(await canvas.convertToBlob()) };
    }),
  );
}
