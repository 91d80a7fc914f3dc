/*
 * Clicks buttons by name and reads who owns the keys after each click. The canvas and the key
 * follower are made once for the module and released after the test, so a second test here would
 * need its own.
 */
import { afterEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { followKeyOwner, keyOwner } from "../../ui/controls/key-owner.ts";
import { createBoard } from "../open/board.ts";
import { CanvasContext } from "../open/canvas-context.ts";
import { openCanvas } from "../open/open-canvas.ts";
import { TopControls } from "./top-controls.tsx";

const canvas = openCanvas({
  projectId: "p",
  canvasId: "c",
  content: createBoard().getState(),
  viewport: { x: 0, y: 0, k: 1 },
});
/**
 * Has to run before the first click, as the owner is read from what it follows.
 */
const stop = followKeyOwner();
afterEach(() => {
  stop();
  canvas.dispose();
});

test("the view's buttons leave the keys to the canvas, those that open something beside it don't", async () => {
  await render(
    <CanvasContext value={canvas}>
      <TopControls>
        <button type="button">agent</button>
      </TopControls>
    </CanvasContext>,
  );
  const ownerAfter = async (name: string) => {
    await page.getByRole("button", { name }).click();
    return keyOwner();
  };
  expect(await ownerAfter("agent")).toBe("beside");
  // The names are Chinese labels, so the test relies on that language. The "agent" clicks in
  // between make each "canvas" a real change.
  expect(await ownerAfter("重置视图")).toBe("canvas");
  expect(await ownerAfter("agent")).toBe("beside");
  expect(await ownerAfter("打开小地图")).toBe("canvas");
});
