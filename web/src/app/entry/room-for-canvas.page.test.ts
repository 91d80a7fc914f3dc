/*
 * Opens both panels in a wide and in a narrow window and follows which of them stays, using the
 * real stores.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { useAgentPanelStore as agent } from "../../agent/state/panel-store.ts";
import { useResourcesPanelStore as resources } from "../../canvas/resources/panel-store.ts";
import { keepRoomForCanvas } from "./room-for-canvas.ts";

test("in a narrow window the panel that is opened last stays, in a wide one both", async () => {
  const open = () => [agent.getState().open, resources.getState().panelOpen];
  await page.viewport(1280, 800);
  // At 1280 pixels 784 remain beside the sidebar and this panel, at 1000 only 504, and the
  // resources take their width from that.
  agent.setState({ open: true, width: 440 });
  const stop = keepRoomForCanvas();
  resources.getState().openPanel();
  expect(open()).toEqual([true, true]);
  await page.viewport(1000, 700);
  // Shrinking the window closes the resources, whichever was opened last.
  await expect.poll(open).toEqual([true, false]);
  resources.getState().openPanel();
  expect(open()).toEqual([false, true]);
  agent.getState().setOpen(true);
  expect(open()).toEqual([true, false]);
  stop();
});
