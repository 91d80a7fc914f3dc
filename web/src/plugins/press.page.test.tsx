/*
 * Clicks on plug-in content in a real browser and checks what the canvas makes of it. One node
 * type shows a text field that stops pointerdown from bubbling, the other an iframe, whose inner
 * events don't reach the page round it. The canvas must select the node in both cases, without
 * relying on a bubbling press.
 */
import { afterEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { NodeFrame } from "../canvas/nodes/node-frame.tsx";
import { createBoard } from "../canvas/open/board.ts";
import { CanvasContext } from "../canvas/open/canvas-context.ts";
import { openCanvas } from "../canvas/open/open-canvas.ts";
import { CanvasSurface } from "../canvas/surface/canvas-surface.tsx";
import { registerNodeTypes, unregisterNodeTypes } from "../project/model/node-registry.ts";
import type { CanvasNode } from "../types/canvas.ts";
import { guardDefinition } from "./guard-definition.tsx";
import "../app/styles.css";

afterEach(() => unregisterNodeTypes("p"));

const Field = () => (
  <textarea aria-label="field" defaultValue="hello" onPointerDown={(event) => event.stopPropagation()} />
);
const Page = () => <iframe title="page" srcDoc="<p>" />;

test("a press on what a plug-in shows selects its node, opens no panel and leaves the caret there", async () => {
  const size = { width: 1, height: 1 };
  const types = { field: Field, page: Page };
  registerNodeTypes(
    Object.entries(types).map(([type, Content]) =>
      guardDefinition({ type, title: type, defaultSize: size, Content }, "p"),
    ),
    "p",
  );
  // Nodes are 240 wide and start 280 apart, so they span x from 20 to 820 without overlapping and
  // fit the 1000 wide viewport at scale 1.
  const node = (id: string, type: string, x: number): CanvasNode => ({
    id,
    type,
    title: id,
    position: { x, y: 100 },
    width: 240,
    height: 160,
    metadata: {},
  });
  const nodes = [node("a", "page", 20), node("b", "page", 300), node("c", "field", 580)];
  const content = { ...createBoard().getState(), nodes };
  const canvas = openCanvas({ projectId: "p", canvasId: "c", content, viewport: { x: 0, y: 0, k: 1 } });
  await page.viewport(1000, 500);
  await render(
    <CanvasContext value={canvas}>
      <div style={{ position: "fixed", inset: 0 }}>
        <CanvasSurface Frame={NodeFrame} onDropFiles={() => undefined} />
      </div>
    </CanvasContext>,
  );
  // The selected ids followed by the node whose panel is open, null for none.
  const chosen = () => [...canvas.board.getState().selectedNodeIds, canvas.board.getState().dialogNodeId];
  const field = page.getByRole("textbox", { name: "field" });
  await userEvent.click(field);
  await expect.poll(chosen).toEqual(["c", null]);
  // Typed at whatever has the focus: landing behind "hello" shows that selecting the node took
  // neither focus nor caret.
  await userEvent.keyboard("!");
  await expect.element(field).toHaveValue("hello!");
  const pages = page.getByTitle("page");
  await userEvent.click(pages.first());
  await expect.poll(chosen).toEqual(["a", null]);
  // The focus is already inside the first frame here, so going straight from one frame to another
  // must be noticed as well.
  await userEvent.click(pages.last());
  await expect.poll(chosen).toEqual(["b", null]);
  canvas.dispose();
});
