/*
 * Drives the folder menu in a browser against a played bridge. The project goes through two
 * choices, one that the host refuses and one that it accepts, and the test looks at the recorded
 * folder and at what the host was asked.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import "../../app/styles.css";
import { findProjectById } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { WorkspaceMenu } from "./workspace-menu.tsx";

const store = useProjectStore.getState;
beforeEach(() => vi.waitFor(() => expect(store().hydrationStatus).toBe("success")));
// Both the window and the project store outlive a test, so they are put back here.
afterEach(() => {
  delete window.lumavane;
  useProjectStore.setState({ projects: [] });
});

test("a project takes no folder of another one, and the files that came while it was chosen go along", async () => {
  const { projectId, canvasId } = store().createProject("p");
  const pickFolder = vi.fn(async () => "/others");
  const relocateWorkspace = vi.fn(async ({ targetPath }: { sourcePath: string; targetPath: string }) =>
    targetPath === "/others" ? { ok: false, error: "not yours" } : { ok: true, path: targetPath },
  );
  window.lumavane = { skills: { pickFolder }, projectAssets: { relocateWorkspace } } as unknown as LumavaneBridge;
  const screen = await render(<WorkspaceMenu canvasId={canvasId} />);
  const change = async () => {
    await screen.getByRole("button").click();
    await screen.getByRole("menuitem", { name: "更改文件夹…" }).click();
  };
  const folder = () => findProjectById(store().projects, projectId)?.workspacePath;
  await change();
  await vi.waitFor(() => expect(relocateWorkspace).toHaveBeenCalledOnce());
  // The project had no folder, and a refusal must leave it without one.
  expect(folder()).toBeUndefined();

  // The folder is recorded while the picker is still open. A source path read before the choice
  // would be undefined here, and "/made" would never be handed to the host.
  pickFolder.mockImplementation(async () => {
    store().setProjectWorkspacePath(projectId, "/made");
    return "/chosen";
  });
  await change();
  await vi.waitFor(() => expect(folder()).toBe("/chosen"));
  expect(relocateWorkspace).toHaveBeenLastCalledWith({ projectId, sourcePath: "/made", targetPath: "/chosen" });
});
