import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { cleanup, render } from "vitest-browser-react";
import { Questions } from "../../ui/controls/confirm.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { type Studio, StudioContext } from "../studio-context.ts";
import { EntityDrawer } from "./entity-drawer.tsx";
import "../../app/styles.css";

const onClose = vi.fn();
const studio = { host: { projectId: () => "p" } } as unknown as Studio;

const open = () =>
  render(
    <StudioContext value={studio}>
      <EntityDrawer group="character" onKeep={() => {}} onClose={onClose} />
      <Questions />
    </StudioContext>,
  );
const role = page.getByRole("textbox", { name: "Role" });
const question = page.getByRole("alertdialog", { name: "Discard this edit?" });

beforeAll(() => setUiLanguage("en-US"));
beforeEach(() => {
  onClose.mockClear();
});

test("Escape asks before it throws away what was written, and goes back to it when the answer is no", async () => {
  await open();
  await role.fill("villain");
  await userEvent.keyboard("{Escape}");
  await expect.element(question).toBeVisible();
  await userEvent.keyboard("{Escape}");
  await expect.element(question).not.toBeInTheDocument();
  await expect.element(role).toHaveFocus();
  await expect.element(role).toHaveValue("villain");
  expect(onClose).not.toHaveBeenCalled();

  await userEvent.keyboard("{Escape}");
  await page.getByRole("button", { name: "Discard" }).click();
  await expect.poll(() => onClose.mock.calls.length).toBe(1);
});

test("what was written is there again when the form went away unasked, until it is closed", async () => {
  for (const value of ["", "villain"]) {
    await open();
    await expect.element(role).toHaveValue(value);
    await role.fill("villain");
    await cleanup();
  }
  await open();
  await page.getByRole("button", { name: "Cancel" }).click();
  await cleanup();
  await open();
  await expect.element(role).toHaveValue("");
});

test("Cancel closes at once, and so does Escape where nothing was written", async () => {
  await open();
  await userEvent.keyboard("{Escape}");
  expect(onClose).toHaveBeenCalledOnce();
  await role.fill("villain");
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(onClose).toHaveBeenCalledTimes(2);
  await expect.element(question).not.toBeInTheDocument();
});
