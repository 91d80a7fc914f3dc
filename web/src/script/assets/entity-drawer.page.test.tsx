/*
 * Checks in a browser what the drawer does with texts that are typed but not kept: when it asks,
 * when it restores them and how it joins them with changes made elsewhere. Half-written texts
 * outlive an unmounted form, and the tests share the group's form. Each test that types something
 * therefore ends by discarding or cancelling, or the next would start with leftovers.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { cleanup, render } from "vitest-browser-react";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { type Studio, StudioContext } from "../studio-context.ts";
import { EntityDrawer } from "./entity-drawer.tsx";
import "../../app/styles.css";

/**
 * Only records the call. Nothing unmounts the drawer, so a test can go on using the form after it
 * was closed.
 */
const onClose = vi.fn();
/**
 * Holds just the part of the studio these tests reach. Pressing "Done" with an empty name would
 * need host.notify too.
 */
const studio = { host: { projectId: () => "p" } } as unknown as Studio;

/**
 * Questions is rendered next to the drawer so that the discard question has a place to appear.
 */
const open = (entityId?: string) =>
  render(
    <StudioContext value={studio}>
      <EntityDrawer entityId={entityId} group="character" onKeep={() => {}} onClose={onClose} />
      <Questions />
    </StudioContext>,
  );
/**
 * Locators look the element up at each use, so these two still work after a cleanup and a new
 * render.
 */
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
  // This second Escape goes to the question and answers it with no.
  await userEvent.keyboard("{Escape}");
  await expect.element(question).not.toBeInTheDocument();
  await expect.element(role).toHaveFocus();
  await expect.element(role).toHaveValue("villain");
  expect(onClose).not.toHaveBeenCalled();

  await userEvent.keyboard("{Escape}");
  await page.getByRole("button", { name: "Discard" }).click();
  // Closing waits for the answer's promise, so the call may come a little after the click.
  await expect.poll(() => onClose.mock.calls.length).toBe(1);
});

test("what was written is there again when the form went away unasked, until it is closed", async () => {
  // The first round finds an empty field and writes into it; the second finds what the first left
  // behind, because cleanup unmounts without closing.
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

test("what was changed meanwhile is never written over", async () => {
  const store = useScriptEntityStore.getState();
  // Passes no id, so a later call finds Tom by his name and changes the same entity.
  const change = (texts: object) => store.upsertEntity({ projectId: "p", group: "character", name: "Tom", ...texts });
  const tom = () => useScriptEntityStore.getState().entities.find(({ name }) => name === "Tom");
  const id = change({ role: "hero", appearance: "tall" });
  // Pictures need a canvas.
  store.mergeEntities((all) => all.map((one) => ({ ...one, refs: [] })));
  await open(id);
  await role.fill("villain");
  await cleanup();
  change({ role: "king", appearance: "small" });
  await open(id);
  // Typing began from "hero", the store now says "king" and the form "villain", so both are shown.
  // Appearance wasn't typed in and simply becomes "small".
  await expect.element(role).toHaveValue("king / villain");
  await expect.element(page.getByText("This was changed elsewhere meanwhile.")).toBeVisible();
  await role.fill("fallen king");
  // While the form is open, too.
  change({ consistency: "red hair" });
  await page.getByRole("button", { name: "Done" }).click();
  const texts = { role: "fallen king", appearance: "small", consistency: "red hair" };
  expect(tom()).toMatchObject(texts);
  // Deleted meanwhile, it is made anew.
  store.removeEntity(id);
  // The drawer still holds Tom's last known texts, but without a stored entity its button now
  // creates one.
  await page.getByRole("button", { name: "Create asset" }).click();
  expect(tom()).toMatchObject(texts);

  await cleanup();
  await open();
  await page.getByRole("textbox", { name: "Name" }).fill("Ann");
  await role.fill("queen");
  await cleanup();
  // Ann comes into being while a new form of that name is half-written, so her role has to turn up
  // beside the typed one.
  change({ name: "Ann", role: "maid" });
  await open();
  await expect.element(role).toHaveValue("queen / maid");
  await page.getByRole("button", { name: "Cancel" }).click();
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
