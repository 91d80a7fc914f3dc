/*
 * Opens a canvas with a single text node, renders the elements list beside it and follows which
 * side owns the keyboard. The same row is pressed twice: once to go to the node, once while
 * picking for export.
 */
import { afterEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { followKeyOwner, keyOwner } from "../../../ui/controls/key-owner.ts";
import { createBoard } from "../../open/board.ts";
import { CanvasContext } from "../../open/canvas-context.ts";
import { openCanvas } from "../../open/open-canvas.ts";
import { CanvasElementsList } from "./canvas-elements-list.tsx";

const canvas = openCanvas({
  projectId: "p",
  canvasId: "c",
  content: { ...createBoard().getState(), nodes: [createCanvasNode("text", { x: 0, y: 0 }, { content: "Note" })] },
  viewport: { x: 0, y: 0, k: 1 },
});
/**
 * Following starts before anything is rendered, so that the first click already counts; it is
 * stopped together with the canvas.
 */
const stop = followKeyOwner();
afterEach(() => {
  stop();
  canvas.dispose();
});

test("the next keys are for the node that was gone to, not for one that was picked to be exported", async () => {
  await render(
    <CanvasContext value={canvas}>
      <div style={{ height: 400 }} className="flex flex-col">
        <CanvasElementsList />
      </div>
    </CanvasContext>,
  );
  const row = page.getByRole("listitem").getByRole("button", { name: "Note" });
  // A click on the heading first moves the keys away from the canvas, so that the later "canvas"
  // can come from the row alone.
  await page.getByRole("heading").click();
  expect(keyOwner()).toBe("beside");
  await row.click();
  expect([...canvas.board.getState().selectedNodeIds]).toHaveLength(1);
  expect(keyOwner()).toBe("canvas");
  // From here a press on the row toggles its pick and no longer goes to the node, so the keys must
  // stay with the list.
  await page.getByRole("button", { name: "选择" }).click();
  await row.click();
  expect(keyOwner()).toBe("beside");
});
