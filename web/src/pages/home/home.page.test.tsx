/*
 * Runs the home page in a real browser, with a small router and the real stores, and checks what a
 * start, a suggestion and added files leave behind. The tests act through keyboard, clicks and
 * drop events, then read the draft, the projects and the prompts handed to the agent panel
 * straight from their stores. Those stores are shared by the tests, so that each one relies on the
 * cleaning done after the one before.
 */
import { createMemoryRouter, RouterProvider } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { useAgentPanelStore } from "../../agent/state/panel-store.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { Notices } from "../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import "../../app/styles.css";
import { useHomeDraftStore } from "./draft-store.ts";
import { HomePage } from "./home-page.tsx";

// The mock is lifted above the imports, so that the page loads with an agent bridge and the
// composer isn't blocked.
vi.mock("../../ui/shared/bridge.ts", () => ({ HAS_DESKTOP_BRIDGE: false, HAS_AGENT_BRIDGE: true }));

/**
 * These are the getState functions themselves: each call reads the state of that moment, where a
 * state kept from earlier would not show later changes.
 */
const store = useProjectStore.getState;
const draft = useHomeDraftStore.getState;
const box = () => page.getByRole("textbox", { name: /What would you like to create/ });
const button = (name: string) => page.getByRole("button", { name, exact: true });

/**
 * Draws the page with a plain paragraph in place of the canvas and gives back a function that
 * reads the current path. The focus is awaited because the tests type at once, without a click
 * into the box.
 */
async function open() {
  const router = createMemoryRouter([
    { path: "/", element: <HomePage /> },
    { path: "/canvas/*", element: <p>canvas</p> },
  ]);
  await render(
    <>
      <RouterProvider router={router} />
      <Notices />
    </>,
  );
  await expect.element(box()).toHaveFocus();
  return () => router.state.location.pathname;
}

beforeEach(async () => {
  setUiLanguage("en-US");
  // The project picker is disabled until the projects have been read.
  await expect.poll(() => store().hydrated).toBe(true);
});
afterEach(() => {
  store().deleteProjects(store().projects.map(({ id }) => id));
  useAgentPanelStore.setState({ handed: {} });
  draft().resetDraft();
  setUiLanguage("zh-CN");
});

test("a new project takes the prompt into its one canvas, however often it is sent", async () => {
  const address = await open();
  await button("Select work project").click();
  await button("New project").click();
  await page.getByPlaceholder("Project name").fill("Summer");
  await userEvent.keyboard("{Enter}");
  await expect.element(button("Current project: Summer")).toBeVisible();
  // The user goes on writing.
  await expect.element(box()).toHaveFocus();
  // The second Enter comes without a wait and falls into the start that the first began, where the
  // lock turns it away. Without that there would be two canvases.
  await userEvent.keyboard("Draw a lantern{Enter}{Enter}");
  await expect.poll(address).toMatch(/^\/canvas/);
  const [project, ...more] = store().projects;
  expect(more).toEqual([]);
  expect(project?.canvases.map(({ title }) => title)).toEqual(["Draw a lantern"]);
  const canvasId = project?.canvases[0]?.id ?? "";
  expect(useAgentPanelStore.getState().handed).toEqual({
    [canvasId]: { text: "Draw a lantern", attachments: [], send: true },
  });
  expect(draft()).toMatchObject({ prompt: "", target: null });
});

// A prompt for another canvas is handed over beforehand; after the failed start it must be the
// only one left.
test("what can't be opened leaves the draft, and no prompt behind", async () => {
  const { projectId } = store().createProject("Film");
  useAgentPanelStore.getState().submitPrompt("other", "Stays");
  // The failed start logs its error, which is expected here and kept out of the output.
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  await open();
  const create = vi.spyOn(store(), "createCanvas").mockImplementationOnce(() => {
    throw new Error("full");
  });
  draft().setTarget({ projectId });
  await userEvent.keyboard("A film{Enter}");
  await expect.element(page.getByText("Your input has been kept")).toBeVisible();
  expect(draft().prompt).toBe("A film");
  expect(Object.keys(useAgentPanelStore.getState().handed)).toEqual(["other"]);
  await expect.element(box()).toHaveFocus();
  create.mockRestore();
  log.mockRestore();

  // The draft still points at the project just deleted. The next Enter is stopped by the check
  // before any work, with a message of its own, and choosing no project clears the target but
  // keeps the prompt.
  store().deleteProjects([projectId]);
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByText("The selected project no longer exists")).toBeVisible();
  await button("Select work project").click();
  await button("No project").click();
  expect(draft()).toMatchObject({ prompt: "A film", target: null });
});

test("a suggestion takes the place of what was written, and undo brings that back", async () => {
  await open();
  await userEvent.keyboard("a fox");
  await page.getByRole("button", { name: "Using the imported 3D model" }).first().click();
  expect(draft().prompt).toMatch(/^Using the imported 3D model/);
  // The first z takes back the typed mark, the second the whole suggestion.
  await userEvent.keyboard("!{Control>}zz{/Control}");
  expect(draft().prompt).toBe("a fox");
});

test("files that finish loading after a reset don't reach the new draft", () => {
  const { draftId, resetDraft, appendAttachments } = draft();
  const file = { id: "a", name: "a.png", kind: "image", mimeType: "image/png", file: new Blob() } as const;
  // If the draft had the number 4, it now has 5: files for 4 are dropped, files for 5 arrive.
  resetDraft();
  appendAttachments(draftId, [file]);
  expect(draft().attachments).toEqual([]);
  appendAttachments(draftId + 1, [file]);
  expect(draft().attachments).toEqual([file]);
});

test("files can be dropped beside the composer, each is taken once", async () => {
  await open();
  // The handlers run before dispatchEvent returns, so that defaultPrevented tells at once whether
  // the drop was taken.
  const drop = (target: Element, name: string) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["x"], name));
    const event = new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true });
    target.dispatchEvent(event);
    return event.defaultPrevented;
  };
  expect(drop(page.getByRole("heading").element(), "a.txt")).toBe(true);
  expect(drop(box().element(), "b.txt")).toBe(true);
  // An unsupported file is taken as a drop too, but never becomes an attachment.
  expect(drop(box().element(), "c.psd")).toBe(true);
  await expect.poll(() => draft().attachments.map(({ name }) => name)).toEqual(["a.txt", "b.txt"]);
});
