/*
 * Drives the notices about saving through a small store and checks that each appears and goes with
 * its cause.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { createStore } from "zustand/vanilla";
import type { ProjectState } from "../../project/store/project-store.ts";
import { Notices } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { showSaveNotices } from "./save-notices.ts";

test("a problem with saving is shown as long as it lasts", async () => {
  await render(<Notices />);
  // Three fields are enough, since the code under test only reads the state and subscribes to it.
  const projects = createStore<Pick<ProjectState, "hydrationStatus" | "saveFailed" | "restored">>(() => ({
    hydrationStatus: "success",
    saveFailed: true,
    restored: false,
  }));
  const stop = showSaveNotices(projects);
  const failed = page.getByText(translate("projects.saving.failed"));
  // The notice comes a second after the problem, so the expectation has to wait for it.
  await expect.element(failed).toBeVisible();
  projects.setState({ saveFailed: false });
  await expect.element(failed).not.toBeInTheDocument();
  projects.setState({ hydrationStatus: "degraded" });
  await expect.element(page.getByText(translate("projects.saving.damaged"))).toBeVisible();
  projects.setState({ hydrationStatus: "success" });
  // Both changes call the listeners, though the value is the same the second time; the user is
  // told only once.
  for (let times = 0; times < 2; times += 1) projects.setState({ restored: true });
  await expect.element(page.getByText(translate("projects.saving.restored"))).toBeVisible();
  stop();
});
