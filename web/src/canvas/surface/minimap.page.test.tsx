/*
 * Mounts the real surface and map over one open canvas and drives them with browser input. The two
 * gestures share that canvas, and the camera is compared with its starting value after each, so
 * the drag has to come before the click that moves the view.
 */
import { afterEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { createBoard } from "../open/board.ts";
import { CanvasContext } from "../open/canvas-context.ts";
import { type OpenCanvas, openCanvas } from "../open/open-canvas.ts";
import { CanvasSurface } from "./canvas-surface.tsx";
import { Minimap } from "./minimap.tsx";
import "../../app/styles.css";

let canvas: OpenCanvas;
afterEach(() => canvas.dispose());

test("a node that is dragged over the map moves no view; a press on the map does", async () => {
  await page.viewport(1000, 800);
  const nodes = [createCanvasNode("text", { x: 300, y: 500 })];
  const content = { ...createBoard().getState(), nodes };
  // With k at 1 and no shift, world and screen distances are equal.
  canvas = openCanvas({ projectId: "p", canvasId: "c", content, viewport: { x: 0, y: 0, k: 1 } });
  canvas.board.set({ tool: "select" });
  await render(
    <CanvasContext value={canvas}>
      <div style={{ position: "fixed", inset: 0 }}>
        <CanvasSurface Frame={() => <p>node</p>} onDropFiles={() => undefined} />
        <Minimap />
      </div>
    </CanvasContext>,
  );
  const map = page.elementLocator(document.querySelector("[data-slot=minimap]") as HTMLElement);
  await userEvent.dragAndDrop(page.getByText("node"), map);
  // Proves that the node really followed the pointer; without it an unmoved camera would say
  // nothing.
  expect(canvas.board.getState().nodes[0]?.position.x).toBeGreaterThan(500);
  expect(canvas.camera.get()).toEqual({ x: 0, y: 0, k: 1 });
  // The click lands in the middle of the map, where the only node is.
  await map.click();
  expect(canvas.camera.get()).not.toEqual({ x: 0, y: 0, k: 1 });
});
