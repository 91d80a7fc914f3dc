/*
 * Runs startPrompt against the real project and panel stores and checks both the place it returns
 * and the prompt left there. One test walks through all cases in order, so later expectations
 * build on the projects made earlier.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { useAgentPanelStore } from "./panel-store.ts";
import { startPrompt } from "./start-prompt.ts";

const store = useProjectStore.getState;
const titleOf = (canvasId = "") => store().findCanvas(canvasId)?.canvas.title;
/**
 * The stores are module-wide, so their contents would otherwise leak between tests.
 */
const reset = () => {
  useAgentPanelStore.setState({ handed: {} });
  useProjectStore.setState({ projects: [] });
};
beforeEach(reset);
afterEach(reset);

test("a prompt goes to the canvas that it is meant for, else to a new one", () => {
  const place = store().createProject("Film");
  const before = store().projects;
  // Blank text without files returns null and leaves the projects untouched.
  expect([startPrompt("  ", { target: place }), store().projects]).toEqual([null, before]);

  expect(startPrompt(" draw ", { target: place })).toEqual(place);
  expect(useAgentPanelStore.getState().handed).toEqual({
    [place.canvasId]: { text: "draw", attachments: [], send: true },
  });
  expect(titleOf(place.canvasId)).toBe("draw");

  // One character over the limit: 41 become 40 and an ellipsis.
  const beside = startPrompt("x".repeat(41), { target: { projectId: place.projectId } });
  expect([beside?.projectId, titleOf(beside?.canvasId)]).toEqual([place.projectId, `${"x".repeat(40)}…`]);

  const attachment = { id: "a", name: "cat.png", kind: "image", mimeType: "image/png", file: new Blob() } as const;
  // An unknown project and a missing target both lead to the home project.
  const homes = [{ target: { projectId: "gone" } }, { attachments: [attachment] }].map((options, index) =>
    startPrompt(index === 0 ? "One" : "", options),
  );
  expect(homes.map((home) => [home?.projectId, titleOf(home?.canvasId)])).toEqual([
    [HOME_PROJECT_ID, "One"],
    [HOME_PROJECT_ID, "cat.png"],
  ]);
  // Film and one home project, shared by both prompts.
  expect(store().projects).toHaveLength(2);
});
