/*
 * Runs prompts through the real project store and checks where each one lands. One test goes
 * through the cases in turn: a blank prompt, an existing canvas, a project named without a canvas,
 * and a project id that doesn't exist. Later expectations count on the projects that earlier steps
 * left behind.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { translate } from "../../ui/i18n/runtime.ts";
import { consumePendingPrompt, submitPendingPrompt, usePendingPrompt } from "./pending-prompt.ts";
import { HOME_PROJECT_ID } from "./project-records.ts";
import { useProjectStore } from "./project-store.ts";

const store = useProjectStore.getState;
const pending = () => usePendingPrompt.getState().pending;
const titleOf = (canvasId = "") => store().findCanvas(canvasId)?.canvas.title;
const reset = () => {
  consumePendingPrompt();
  useProjectStore.setState({ projects: [] });
};
beforeEach(reset);
afterEach(reset);

test("a prompt from the home page travels with its canvas", () => {
  const place = store().createProject("Film");
  const before = store().projects;
  // The blank prompt returns before a place is looked for, so the title "x" isn't applied and the
  // list keeps its identity.
  expect([submitPendingPrompt("  ", "x", place), pending(), store().projects]).toEqual([null, null, before]);

  expect(submitPendingPrompt(" draw ", " ", place)).toEqual(place);
  expect(pending()).toEqual({ prompt: "draw", ...place });
  expect(titleOf(place.canvasId)).toBe(translate("canvas.canvas.untitled"));

  const beside = submitPendingPrompt("draw", "Beside", { projectId: place.projectId });
  expect([beside?.projectId, titleOf(beside?.canvasId)]).toEqual([place.projectId, "Beside"]);

  const homes = ["One", "Two"].map((title) => submitPendingPrompt("again", title, { projectId: "gone" }));
  expect(homes.map((home) => [home?.projectId, titleOf(home?.canvasId)])).toEqual([
    [HOME_PROJECT_ID, "One"],
    [HOME_PROJECT_ID, "Two"],
  ]);
  // Film and the home project: the second fallback added its canvas to the home project that the
  // first had made.
  expect(store().projects).toHaveLength(2);
});
