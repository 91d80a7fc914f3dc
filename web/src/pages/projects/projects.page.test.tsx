/*
 * Runs the project pages in a real browser against the real project store, with a memory router in
 * place of the address bar. Each test starts from a loaded store, prepares projects through store
 * actions, opens an address and checks what is on screen, where the router went and what the store
 * holds. The store is shared by the tests, so it is emptied after each one.
 */
import { StrictMode } from "react";
import { createMemoryRouter, RouterProvider } from "react-router";
import { afterEach, beforeEach, expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import "../../app/styles.css";
import { getImageBlob, uploadImage } from "../../project/media/image-store.ts";
import { findProjectById, HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { projectCardArtifacts } from "./card-artifacts.ts";
import { ProjectPage } from "./project-page.tsx";
import { ProjectsPage } from "./projects-page.tsx";

/**
 * The getter itself, not its result: `store()` reads the current state at each call, also after a
 * click has changed it.
 */
const store = useProjectStore.getState;
const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>`;

/**
 * Subscribes to the store, so the page follows changes made by a test. Once the project is deleted
 * it draws nothing instead of passing on a missing project.
 */
function ProjectRoute({ id }: { id: string }) {
  const project = useProjectStore((state) => findProjectById(state.projects, id));
  return project && <ProjectPage project={project} />;
}

/**
 * Routes that a test isn't about end in plain text. `StrictMode` makes React run effects twice on
 * mount in development, which puts the once-only handling of the mode query to the test. `address`
 * is a function because the location changes later.
 */
async function open(address: string, projectId = "") {
  const router = createMemoryRouter(
    [
      { path: "/projects", element: <ProjectsPage /> },
      { path: "/projects/:projectId", element: projectId ? <ProjectRoute id={projectId} /> : <p>project</p> },
      { path: "*", element: <p>elsewhere</p> },
    ],
    { initialEntries: [address] },
  );
  const screen = await render(
    <>
      <RouterProvider router={router} />
      <Questions />
    </>,
    { wrapper: StrictMode },
  );
  return { screen, router, address: () => router.state.location.pathname + router.state.location.search };
}

beforeEach(async () => {
  setUiLanguage("en-US");
  // Creating and deleting have to wait until the saved state is loaded.
  await expect.poll(() => store().hydrated).toBe(true);
});
afterEach(() => {
  // Includes the home project, which would otherwise bring its canvases into the next test.
  store().deleteProjects(store().projects.map(({ id }) => id));
  setUiLanguage("zh-CN");
});

test("the address may ask for a new canvas: one project is made, however often the page renders", async () => {
  const { address } = await open("/projects?mode=new");
  await expect.poll(address).toMatch(/^\/canvas\/.+\?mode=new$/);
  // One entry shows that the doubled effect created only once. The title counts from the number of
  // projects: 0 + 1 gives "lumavane 1".
  expect(store().projects.map(({ title }) => title)).toEqual(["lumavane 1"]);
});

test("the latest project is never the hidden one; without any, one is made", async () => {
  // With the home project alone, "recent" finds no candidate and has to create a project.
  store().createHomeCanvas();
  const first = await open("/projects?mode=recent");
  await expect.poll(first.address).toMatch(/^\/projects\/.+\?mode=recent$/);
  const [made] = store().projects;
  expect(made?.id).not.toBe(HOME_PROJECT_ID);
  // The home project is removed and made again, so it is now younger than the other one and must
  // still be passed over.
  store().deleteProjects([HOME_PROJECT_ID]);
  store().createHomeCanvas();
  const second = await open("/projects?mode=recent");
  await expect.poll(second.address).toBe(`/projects/${made?.id}?mode=recent`);
  // The home project and the one made on the first visit: the second visit added none.
  expect(store().projects).toHaveLength(2);
});

test("canvases without a project are links, the newest first; only where there is neither, the page says so", async () => {
  const { screen, router, address } = await open("/projects?mode=choose");
  await expect.element(screen.getByText("No projects yet")).toBeVisible();
  const made = [store().createHomeCanvas(), store().createHomeCanvas()];
  const [older, newer] = made.map((one) => (one.ok ? one.canvasId : ""));
  // Gives the older canvas a name of its own, so the click below can tell the two links apart.
  store().renameCanvas(HOME_PROJECT_ID, older ?? "", "Draft");
  await expect.element(screen.getByText("No projects yet")).not.toBeInTheDocument();
  const links = screen.getByRole("region", { name: "Uncategorized" }).getByRole("link");
  await expect.poll(() => links.all().length).toBe(2);
  await links.getByText("Draft").click();
  expect(address()).toBe(`/canvas/${HOME_PROJECT_ID}/${older}?mode=choose`);
  await router.navigate("/projects");
  // Now the other canvas is the last one changed, and it is expected in first place.
  store().renameCanvas(HOME_PROJECT_ID, newer ?? "", "Poster");
  await expect.element(links.first()).toHaveTextContent("Poster");
  await expect.element(screen.getByRole("link", { name: "canvases" })).not.toBeInTheDocument();
});

test("a project is created with its name and look, and its canvas opens", async () => {
  const { screen, address } = await open("/projects");
  // An empty list shows the button twice, in the header and in the empty state, hence `first`.
  await screen.getByRole("button", { name: "New project" }).first().click();
  await screen.getByRole("button", { name: "film" }).click();
  await screen.getByRole("button", { name: "#ef4444" }).click();
  await screen.getByRole("textbox").fill("  Summer  ");
  await userEvent.keyboard("{Enter}");
  await expect.poll(address).toMatch(/^\/canvas\//);
  expect(store().projects[0]).toMatchObject({ title: "Summer", icon: "film", color: "#ef4444" });
});

test("canvases are renamed and deleted with their pictures, but the last one stays; a deleted project leads to the list", async () => {
  const { projectId } = store().createProject("Posters");
  const { screen, address } = await open(`/projects/${projectId}`, projectId);
  const remove = screen.getByRole("button", { name: "Delete", exact: true });
  // A new project has a single canvas, and that one can't be deleted.
  await expect.element(remove).toBeDisabled();
  const draft = store().createCanvas(projectId, "Draft");
  const { storageKey = "" } = await uploadImage(new Blob([PICTURE], { type: "image/svg+xml" }));
  // Ties the uploaded picture to the second canvas, so deleting that canvas leaves the picture
  // without a user.
  store().updateCanvasNodes(projectId, draft, () => [
    { id: "a", type: "image", title: "", position: { x: 0, y: 0 }, width: 1, height: 1, metadata: { storageKey } },
  ]);
  await screen.getByRole("button", { name: "Edit" }).first().click();
  // The header's input for a new canvas has the same label and comes first in the page, so `last`
  // picks the rename field. Three spaces must end as "Untitled canvas".
  await screen.getByRole("textbox", { name: "New canvas name" }).last().fill("   ");
  await userEvent.keyboard("{Enter}");
  await expect.element(screen.getByText("Untitled canvas")).toBeInTheDocument();
  await remove.first().click();
  const question = screen.getByRole("alertdialog", { name: "Delete canvas “Untitled canvas”?" });
  await question.getByRole("button", { name: "Delete" }).click();
  await expect.element(remove).toBeDisabled();
  // Polled because the picture is read from storage asynchronously and may go a moment after the
  // canvas.
  await expect.poll(() => getImageBlob(storageKey)).toBeNull();

  await screen.getByRole("button", { name: "More project actions" }).click();
  await screen.getByRole("menuitem", { name: "Delete project" }).click();
  await screen.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await expect.poll(address).toBe("/projects");
  expect(store().projects).toEqual([]);
});

test("a card shows the two newest pictures, the newest last", () => {
  const { projectId, canvasId } = store().createProject("Posters");
  const image = (id: string, metadata: CanvasNode["metadata"]): CanvasNode => ({
    ...{ id, type: "image", title: id, position: { x: 0, y: 0 }, width: 1, height: 1 },
    metadata,
  });
  // Four images go in, but the one without content or key is skipped and "a" is older than the two
  // that fit, so "b" and "c" remain. Only "b" has a storage key and thus an asset reference.
  store().updateCanvasNodes(projectId, canvasId, () => [
    image("a", { content: "a.png" }),
    image("b", { storageKey: "image:b" }),
    image("empty", {}),
    image("c", { content: "c.png" }),
  ]);
  const project = findProjectById(store().projects, projectId);
  expect(project && projectCardArtifacts(project).map(({ title, assetRef }) => [title, assetRef])).toEqual([
    ["b", { backend: "indexeddb", storageKey: "image:b" }],
    ["c", undefined],
  ]);
});
