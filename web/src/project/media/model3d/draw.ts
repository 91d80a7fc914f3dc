import { PerspectiveCamera, WebGLRenderer } from "three";
import { type Model3dCameraPose, model3dViewPoses, poseToCameraPosition } from "../../../lib/model3d-pose.ts";
import { SerialQueues } from "../../../lib/serial-queues.ts";
import type { Size } from "../../../types/canvas.ts";
import { readAsDataUrl } from "../data-url.ts";
import type { Model3dView } from "../model3d-views.ts";
import type { Model } from "./model.ts";

/** The longer side of a view. */
const VIEW_EDGE = 1024;
/** Pixels that only a model over the whole window needs. */
const HUGE = 4_000_000;

let renderer: WebGLRenderer | undefined;
const drawn = new Set<() => void>();

/** Browsers keep few contexts, and lose the first ones of a board full of models: all are drawn in this one. */
function theRenderer(): WebGLRenderer {
  if (renderer) return renderer;
  renderer = new WebGLRenderer({ alpha: true, antialias: true });
  renderer.setClearColor(0, 0);
  renderer.setScissorTest(true);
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

/** A new size costs more than many drawings: what is drawn takes a corner of it, and only a huge one is given back. */
function makeRoom(shared: WebGLRenderer, width: number, height: number): void {
  const { domElement: room } = shared;
  const isHuge = room.width * room.height > HUGE && width * height < HUGE;
  if (!isHuge && room.width >= width && room.height >= height) return;
  shared.setSize(isHuge ? width : Math.max(width, room.width), isHuge ? height : Math.max(height, room.height), false);
}

export function draw(
  { scene }: Model,
  camera: PerspectiveCamera,
  paper: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
): void {
  const { width, height } = paper.canvas;
  const shared = theRenderer();
  makeRoom(shared, width, height);
  shared.setViewport(0, 0, width, height);
  shared.setScissor(0, 0, width, height);
  shared.render(scene, camera);
  paper.globalCompositeOperation = "copy";
  const { domElement } = shared;
  paper.drawImage(domElement, 0, domElement.height - height, width, height, 0, 0, width, height);
}

/** One after another: reading a picture back halts the page, which must have its turn in between. */
const turns = new SerialQueues();

/** The four views of a model, for those who can't turn it; nothing when it has gone meanwhile. */
export function drawViews(
  model: Model,
  pose: Model3dCameraPose | undefined,
  { width, height }: Size,
): Promise<Pick<Model3dView, "id" | "dataUrl">[] | undefined> {
  const scale = VIEW_EDGE / Math.max(width, height);
  const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale));
  return turns.run("views", async () => {
    const paper = canvas.getContext("2d");
    if (!paper) throw new Error("no canvas to draw on");
    const camera = cameraFor(model, canvas);
    const views: Pick<Model3dView, "id" | "dataUrl">[] = [];
    for (const view of model3dViewPoses(pose)) {
      if (model.isDisposed) return undefined;
      aim(camera, model, view.pose);
      draw(model, camera, paper);
      views.push({ id: view.id, dataUrl: await readAsDataUrl(await canvas.convertToBlob()) });
    }
    return views;
  });
}
