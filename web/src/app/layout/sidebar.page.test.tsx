/*
 * Drives the real sidebar in a browser, with pointer, keyboard and window size, against the shared
 * project store. Each test makes its data through store actions, mounts the bar beside a page area
 * with open(), and then checks the bar's data-collapsed attribute, the rows or the router's path.
 * The hooks wait for the store before a test and remove its projects afterwards, since the tests
 * work on one store.
 */
import { createMemoryRouter, Route, RouterProvider, Routes } from "react-router";
import { afterEach, beforeEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { CanvasPage } from "../../canvas/page/canvas-page.tsx";
import { getImageBlob, uploadImage } from "../../project/media/image-store.ts";
import { HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import "../styles.css";
import { Questions } from "../../ui/controls/confirm.tsx";
import { AppSidebar } from "./app-sidebar.tsx";
import { SIDEBAR_HOVER_OUT_MS } from "./use-sidebar-width.ts";

const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>`;
/**
 * Actions are taken from the store once; state that changes is read anew through getState() where
 * it is needed.
 */
const { createProject, createHomeCanvas, deleteProjects, updateCanvasNodes } = useProjectStore.getState();
const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

beforeEach(async () => {
  setUiLanguage("en-US");
  await page.viewport(1200, 800);
  // Projects may be added once the store reports that it is hydrated, so no test begins earlier.
  await expect.poll(() => useProjectStore.getState().hydrated).toBe(true);
});
afterEach(async () => {
  deleteProjects(useProjectStore.getState().projects.map(({ id }) => id));
  setUiLanguage("zh-CN");
  await page.viewport(414, 896);
});

/**
 * Mounts the sidebar under a memory router that starts at the given path. The canvas page is the
 * real one because it navigates by itself when its canvas goes, and Questions is there to show the
 * dialog that confirm() asks for.
 */
async function open(path: string) {
  const element = (
    <div style={{ height: 600 }}>
      <AppSidebar />
      <main>
        page
        <Routes>
          <Route path="/canvas/:projectId/:canvasId" element={<CanvasPage />} />
          <Route path="*" element={null} />
        </Routes>
      </main>
      <Questions />
    </div>
  );
  const router = createMemoryRouter([{ path: "*", element }], { initialEntries: [path] });
  const screen = await render(<RouterProvider router={router} />);
  const bar = screen.getByRole("navigation");
  // path is a function, so that expect.poll reads the present address at each try.
  return { screen, router, bar, path: () => router.state.location.pathname };
}

test("the bar widens under the pointer, stays wide for its open menu or when pinned, never in a narrow window", async () => {
  const { screen, bar } = await open("/");
  await expect.element(bar).toHaveAttribute("data-collapsed", "true");
  await bar.hover();
  await expect.element(bar).toHaveAttribute("data-collapsed", "false");
  await screen.getByRole("button", { name: "Settings" }).click();
  await screen.getByText("page").hover();
  // Waits 300 + 50 = 350 ms, past the hover delay, so a bar that is still wide is held by the open
  // menu and not by a timer yet to fire.
  await wait(SIDEBAR_HOVER_OUT_MS + 50);
  await expect.element(bar).toHaveAttribute("data-collapsed", "false");
  // The pointer already rests on the page text, so closing the menu starts the leave timer and the
  // bar narrows.
  await userEvent.keyboard("{Escape}");
  await expect.element(bar).toHaveAttribute("data-collapsed", "true");

  await bar.hover();
  const pin = screen.getByRole("button", { name: "Collapse sidebar" });
  await pin.click();
  await screen.getByText("page").hover();
  await wait(SIDEBAR_HOVER_OUT_MS + 50);
  await expect.element(bar).toHaveAttribute("data-collapsed", "false");
  // 800 px is under the 820 px limit, which overrules the pin.
  await page.viewport(800, 800);
  await expect.element(bar).toHaveAttribute("data-collapsed", "true");
  await page.viewport(1200, 800);
  // The pin outlived the narrow window, so this click takes it off. Unpinning drops the hover as
  // well, and the bar narrows although the pointer is still on it.
  await pin.click();
  await expect.element(bar).toHaveAttribute("data-collapsed", "true");
});

test("a project row opens its canvases without leaving the page, and opens by itself for the canvas shown", async () => {
  const { projectId, canvasId } = createProject("Posters");
  const { screen, bar, router, path } = await open("/projects");
  await bar.hover();
  const row = screen.getByRole("button", { name: "Posters" });
  await row.click();
  await expect.element(row).toHaveAttribute("aria-expanded", "true");
  expect(path()).toBe("/projects");
  await row.click();
  await expect.element(row).toHaveAttribute("aria-expanded", "false");
  // The row was closed just before, so what opens it now is the navigation.
  await router.navigate(`/canvas/${projectId}/${canvasId}`);
  await expect.element(row).toHaveAttribute("aria-expanded", "true");
  await row.hover();
  await screen.getByRole("button", { name: "New canvas" }).click();
  await expect.poll(path).not.toBe(`/canvas/${projectId}/${canvasId}`);
  // createProject made the first canvas and the button the second.
  expect(useProjectStore.getState().projects[0]?.canvases).toHaveLength(2);
});

test("a canvas without a project moves to one and stays open there; deleting the one that is shown leads home, and its pictures go", async () => {
  const { projectId } = createProject("Posters");
  const { screen, bar, path, router } = await open("/projects");
  const addCanvas = () => {
    const made = createHomeCanvas();
    if (!made.ok) throw new Error("no canvas");
    return made.canvasId;
  };
  const show = async (canvasId: string) => {
    // The page's "Add node" button shows that the canvas is really mounted, so its own reaction to
    // a move or deletion is part of the test.
    await router.navigate(`/canvas/${HOME_PROJECT_ID}/${canvasId}`);
    await expect.element(screen.getByRole("button", { name: "Add node" })).toBeVisible();
  };
  // Widens the bar, opens the row's menu and clicks the named items in turn, for example the
  // submenu and then a project. Canvases share the default title, so last() picks the final link
  // in document order.
  const choose = async (...names: string[]) => {
    await bar.hover();
    await screen.getByRole("link", { name: "Untitled canvas" }).last().hover();
    await screen.getByRole("button", { name: "More actions" }).click();
    for (const name of names) await screen.getByRole("menuitem", { name }).click();
  };
  // This canvas is not on screen when it is moved, and the move leads to it all the same.
  const first = addCanvas();
  await choose("Move to project", "Posters");
  await expect.poll(path).toBe(`/canvas/${projectId}/${first}`);
  await screen.getByRole("main").hover();
  // The row vanished together with its open menu; the bar can narrow only if the row itself
  // reported the menu as closed.
  await expect.element(bar).toHaveAttribute("data-collapsed", "true");

  const shown = addCanvas();
  await show(shown);
  await bar.hover();
  // Posters opened itself when its canvas was shown and stays open, so this click folds it before
  // the next move.
  await screen.getByRole("button", { name: "Posters" }).click();
  await choose("Move to project", "Posters");
  await expect.poll(path).toBe(`/canvas/${projectId}/${shown}`);
  // The canvas page leaves by itself when its canvas goes. The second look after 300 ms catches
  // such a late navigation overriding the one to the new address.
  await wait(300);
  expect(path()).toBe(`/canvas/${projectId}/${shown}`);

  const last = addCanvas();
  const { storageKey = "" } = await uploadImage(new Blob([PICTURE], { type: "image/svg+xml" }));
  // The node ties the uploaded picture to the canvas through storageKey, which the last line uses
  // to ask whether the picture went with it.
  updateCanvasNodes(HOME_PROJECT_ID, last, () => [
    { id: "a", type: "image", title: "", position: { x: 0, y: 0 }, width: 99, height: 99, metadata: { storageKey } },
  ]);
  await show(last);
  await choose("Delete");
  await screen.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await expect.poll(path).toBe("/");
  await wait(300);
  expect(path()).toBe("/");
  expect(await getImageBlob(storageKey)).toBeNull();
});
