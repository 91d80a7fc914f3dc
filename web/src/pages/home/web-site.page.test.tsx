/*
 * Runs the home page without a mocked bridge, as a plain browser shows it: a suggestion still
 * fills the composer, sending leads nowhere, and an empty canvas can be opened all the same.
 */
import { createMemoryRouter, RouterProvider } from "react-router";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { useAgentPanelStore } from "../../agent/state/panel-store.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import "../../app/styles.css";
import { HomePage } from "./home-page.tsx";

test("the web site has no agent, but canvases", async () => {
  setUiLanguage("en-US");
  const router = createMemoryRouter([
    { path: "/", element: <HomePage /> },
    { path: "/canvas/*", element: <p>canvas</p> },
  ]);
  await render(<RouterProvider router={router} />);
  await page.getByRole("button", { name: "Posters" }).click();
  await page.getByRole("button", { name: /Design a jazz festival/ }).click();
  await expect.element(page.getByRole("textbox")).toHaveTextContent("Design a jazz festival poster");
  await expect.element(page.getByText("Desktop app only")).toBeVisible();
  // The text is there, but without an agent bridge the composer is blocked, so that no project is
  // made for it.
  await userEvent.keyboard("{Enter}");
  expect(useProjectStore.getState().projects).toEqual([]);

  await page.getByRole("button", { name: "Start with Canvas" }).click();
  await expect.element(page.getByText("canvas", { exact: true })).toBeVisible();
  // Opening an empty canvas hands nothing to the agent, even though the draft still holds the
  // suggestion.
  expect(useAgentPanelStore.getState().handed).toEqual({});
});
