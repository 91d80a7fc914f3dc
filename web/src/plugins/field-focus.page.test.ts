/*
 * Checks two promises to plug-ins' text fields: when a field asks for the focus, and what undo
 * does with text written through a node's context.
 */
import { expect, test } from "vitest";
import { renderHook } from "vitest-browser-react";
import { useFieldRef } from "../../../plugins/src/sdk/node-texts.ts";
import { createNodeContext } from "../canvas/nodes/node-context.ts";
import { createBoard } from "../canvas/open/board.ts";
import { COMMIT_DELAY } from "../canvas/open/history.ts";
import { openCanvas } from "../canvas/open/open-canvas.ts";
import type { NodeContext } from "../project/model/node-context.ts";
import { createCanvasNode } from "../project/model/node-factory.ts";
import { getPluginRuntime } from "./runtime.ts";

test("the field of a node that comes into view open leaves the keyboard where it is", async () => {
  getPluginRuntime();
  // The hook gives a ref only when the field should take the focus, so undefined means that the
  // keyboard is left alone.
  const takesFocus = (props?: { editing: boolean }) =>
    useFieldRef({ node: { metadata: props } } as unknown as NodeContext) !== undefined;
  // Open from the first render gives no ref; only the change from closed to open does.
  const { result, rerender } = await renderHook(takesFocus, { initialProps: { editing: true } });
  expect(result.current).toBe(false);
  await rerender({ editing: false });
  await rerender({ editing: true });
  expect(result.current).toBe(true);
});

test("undo takes back what was written into a node, and leaves its field closed", async () => {
  const note = createCanvasNode("note", { x: 0, y: 0 }, { content: "" });
  const content = { ...createBoard().getState(), nodes: [note] };
  const canvas = openCanvas({ projectId: "p", canvasId: "c", content, viewport: { x: 0, y: 0, k: 1 } });
  const { updateMetadata } = createNodeContext(canvas, note);
  // Written without a pause, the three changes are one step for undo. It takes back the text but
  // must not bring back the open field.
  for (const patch of [{ editing: true }, { content: "hello" }, { editing: false }]) updateMetadata(patch);
  canvas.history.undo();
  expect(canvas.board.node(note.id)?.metadata).toMatchObject({ content: "", editing: false });

  for (const storageKey of ["one", "two"]) {
    updateMetadata({ content: storageKey, storageKey });
    // Waiting longer than the delay makes each write a step of its own, so the undo below takes
    // back "two" and stops at "one".
    await new Promise((committed) => setTimeout(committed, COMMIT_DELAY + 20));
  }
  canvas.history.undo();
  expect(canvas.board.node(note.id)?.metadata.content).toBe("one");
  canvas.dispose();
});
