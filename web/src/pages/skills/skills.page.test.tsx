/*
 * Runs the skills page in a real browser against a stubbed desktop bridge. The bridge answers from
 * two variables, the found skills and the diagnostics, which are filled before each test and read
 * at each scan. The stores are the program's real ones and outlive a test, so the hook after each
 * test puts part of their state back. Questions and Notices are rendered beside the page, since
 * confirmations and messages appear in them.
 */
import { createMemoryRouter, RouterProvider } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import { useSkillsStore } from "../../agent/skills/skills-store.ts";
import { useAgentPanelStore } from "../../agent/state/panel-store.ts";
import type { SkillListItem, SkillSnapshotResult } from "../../lib/desktop/skills.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { Notices } from "../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { buildFileTree } from "./file-tree.tsx";
import { SkillsPage } from "./skills-page.tsx";

/**
 * A valid, writable skill of the app unless `more` says otherwise; its fields are spread last and
 * so win over the defaults.
 */
const skill = (name: string, more: Partial<SkillListItem> = {}): SkillListItem => ({
  name,
  description: `When ${name}`,
  path: `/skills/${name}`,
  source: "app",
  manualOnly: false,
  readonly: false,
  valid: true,
  error: null,
  ...more,
});
let found: SkillListItem[];
let diagnostics: string[];
/**
 * Reads both variables when it is called, so a test can change them before it opens the page and a
 * deletion shows in the next scan.
 */
const scan = async (): Promise<SkillSnapshotResult> => ({
  fresh: true,
  snapshot: { revision: 0, skills: found, sources: [], diagnostics },
});
const bridge = {
  configure: vi.fn(scan),
  scan,
  // The details are built from the name alone, so what a test gave in `more` is not in them.
  read: async (name: string) => ({ ...skill(name), instructions: "Do it", files: ["SKILL.md"] }),
  remove: vi.fn(async (name: string) => {
    // Really takes the skill away, so that a scan after the deletion no longer finds it.
    found = found.filter((one) => one.name !== name);
    return { ok: true };
  }),
  pickFolder: async () => "/picked",
  importSkill: vi.fn(),
};

// The bridge must be stubbed before the page renders, as the page looks for it while drawing, and
// the project store must be hydrated or the button that creates a skill stays disabled.
beforeEach(async () => {
  setUiLanguage("en-US");
  await page.viewport(1200, 800);
  found = [
    skill("lumavane-director", { displayName: "导演", description: "拍短片时使用" }),
    skill("grid", { displayName: "Grid", shortDescription: "Nine Pictures" }),
    skill("film", { source: "agentsGlobal", readonly: true, manualOnly: true }),
  ];
  diagnostics = [];
  vi.stubGlobal("lumavane", { skills: bridge });
  useProjectStore.setState({ hydrated: true });
});
afterEach(async () => {
  vi.unstubAllGlobals();
  // Without this the next test would begin with a loaded store and could see the cards of the last
  // one before its own scan is done.
  useSkillsStore.setState({ loaded: false, skills: [] });
  setUiLanguage("zh-CN");
  await page.viewport(414, 896);
});

/**
 * With `exact`, "Delete" in the confirmation is not mixed up with "Delete Skill" in the dialog.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
/**
 * Counts the cards by their label, so other buttons on the page are left out.
 */
const cards = () => page.getByRole("button", { name: /^View .* details$/ });
async function open() {
  const routes = [
    { path: "/", element: <SkillsPage /> },
    { path: "*", element: null },
  ];
  // The second route takes any other path and draws nothing, so a test can watch the page navigate
  // to a canvas without drawing one.
  const router = createMemoryRouter(routes);
  await render(
    <>
      <RouterProvider router={router} />
      <Questions />
      <Notices />
    </>,
  );
  return router;
}

test("skills are found by what they are for, in the user's language, and by their state", async () => {
  // Two shapes: the first names no skill that was found and is shown as it is, the second names
  // the skill grid of the app and becomes a button that leads to it.
  diagnostics = ["[app] name is wrong: /skills/x/SKILL.md", "app/grid: Too long"];
  await open();
  await expect.element(page.getByText("3 visible Skills")).toBeVisible();
  const search = page.getByPlaceholder("Search by name or purpose");
  // The space and the capitals must not matter. The word is not in the skill's own texts above,
  // which are Chinese, yet the card is found under its English name.
  await search.fill(" STORYBOARD");
  await expect.element(button("View Director details")).toBeVisible();
  expect(cards().elements()).toHaveLength(1);
  await page.getByRole("combobox", { name: "Status" }).click();
  await page.getByRole("option", { name: "Manual only" }).click();
  await expect.element(page.getByText("No matching Skills")).toBeVisible();
  await button("Clear filters").click();
  expect(cards().elements()).toHaveLength(3);

  await button("2 Skill diagnostics").click();
  await expect.element(page.getByText("[app] name is wrong: /skills/x/SKILL.md")).toBeVisible();
  // The id app/grid is shown as the source's label and the display name, and a click puts that
  // display name into the search, which leaves one card of three.
  await button("Built-in · Grid：Too long").click();
  await expect.element(search).toHaveValue("Grid");
  expect(cards().elements()).toHaveLength(1);
});

test("one of the user's own is deleted; one from elsewhere is only used", async () => {
  const router = await open();
  await button("View Grid details").click();
  await expect.element(page.getByText("Do it")).toBeVisible();
  await button("Delete Skill").click();
  await button("Delete").click();
  await expect.element(button("View Grid details")).not.toBeInTheDocument();
  expect(bridge.remove).toHaveBeenCalledWith("grid");

  await button("View film details").click();
  await expect.element(page.getByText(/read-only in the app/)).toBeVisible();
  await expect.element(button("Delete Skill")).not.toBeInTheDocument();
  // A double click, to prove that the second click starts nothing: the count of canvases at the
  // end must be one.
  await button("Use this Skill").dblClick();
  await vi.waitFor(() => expect(router.state.location.pathname).toMatch("/canvas/"));
  const canvasId = router.state.location.pathname.split("/").at(-1) ?? "";
  expect(useProjectStore.getState().findCanvas(canvasId)?.canvas.title).toBe("/film");
  // The command waits in the panel store under the id of the new canvas, where its agent fetches
  // it.
  expect(useAgentPanelStore.getState().takeHanded(canvasId, true)).toMatchObject({ text: "/film" });
  // Counts over all projects in the store, which the hooks don't empty, so another test that makes
  // a canvas before this one would change the number.
  expect(useProjectStore.getState().projects.flatMap(({ canvases }) => canvases)).toHaveLength(1);
});

test("a folder without a skill is told of, and the choice of sources is kept", async () => {
  await open();
  await button("Import").click();
  await button("Select local Skill").click();
  const confirm = page.getByRole("dialog").getByRole("button", { name: "Import" });
  // A null from the bridge stands for a folder without SKILL.md. The dialog stays open after it,
  // so the same button can be pressed again for the second answer.
  bridge.importSkill.mockResolvedValueOnce(null);
  await confirm.click();
  await expect.element(page.getByText("This folder has no SKILL.md")).toBeVisible();
  bridge.importSkill.mockResolvedValueOnce({ name: "grid" });
  await confirm.click();
  await expect.element(page.getByText("Skill created")).toBeVisible();
  expect(bridge.importSkill).toHaveBeenLastCalledWith("/picked");

  await button("Skill source settings").click();
  await page.getByRole("checkbox", { name: "Agents global" }).click();
  // The preferences lie under `state` in the stored JSON. The fallback lets a missing entry fail
  // at the expectation and not in the parser.
  const kept = JSON.parse(localStorage.getItem("lumavane:skill_sources") ?? "{}");
  expect(kept.state.sourcePreferences).toMatchObject({ agentsGlobal: true, piGlobal: false });
  // Waits, because the bridge may be told later than the click. It must get the same preferences
  // that were stored.
  await vi.waitFor(() => expect(bridge.configure).toHaveBeenLastCalledWith(kept.state.sourcePreferences));
  // The snapshot lists no sources, so each card shows the default for its key. More than one can
  // read like this, as the app's own source is always enabled, hence `first`.
  await expect.element(page.getByText("Enabled · Not found · 0 Skills").first()).toBeVisible();
});

// Entries keep the order in which they came, a folder stands where its first file was met, and
// each path runs from the root: c.md has a/b/c.md.
test("files stand in their folders", () => {
  expect(buildFileTree(["SKILL.md", "a/b/c.md", "a/d.md"])).toEqual([
    { name: "SKILL.md", path: "SKILL.md" },
    {
      name: "a",
      path: "a",
      children: [
        { name: "b", path: "a/b", children: [{ name: "c.md", path: "a/b/c.md" }] },
        { name: "d.md", path: "a/d.md" },
      ],
    },
  ]);
});
