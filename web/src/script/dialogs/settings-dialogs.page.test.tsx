/*
 * Runs the picture and film dialogs in a real browser page, against a bridge that answers with a
 * made-up list of plan models. The tests click through a dialog as a user would and then check two
 * things: the settings handed to onConfirm, and the general config in the store, from which a
 * later dialog begins. As that store and the window are shared between tests, they are put back
 * after each one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import "../../app/styles.css";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { forgetManagedModels } from "../../generation/sources/managed-models.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import { ImageSettingsDialog } from "./image-settings-dialog.tsx";
import { VideoSettingsDialog } from "./video-settings-dialog.tsx";

// The bridge on window, the models taken from it, the config and the language outlive a test. If
// one were left, the next test would start from another's plan or look for buttons in the wrong
// language.
afterEach(async () => {
  await forgetManagedModels();
  delete window.lumavane;
  useAiConfigStore.setState({ config: DEFAULT_AI_CONFIG });
  setUiLanguage("zh-CN");
});

test("a picture is made with the plan's model that was chosen, and the next one begins with it", async () => {
  setUiLanguage("en-US");
  const models = ["Quick", "Fine"].map((name) => ({ id: name, name, capability: "image", execution: "remote_task" }));
  window.lumavane = { managedModels: { listModels: async () => models } } as unknown as LumavaneBridge;
  const { credentialModes } = DEFAULT_AI_CONFIG;
  // Only the picture credentials are switched to the plan; the other modes stay as in the
  // defaults.
  useAiConfigStore.setState({
    config: { ...DEFAULT_AI_CONFIG, credentialModes: { ...credentialModes, image: "lumavane" } },
  });
  const onConfirm = vi.fn();
  // A count of 3 is given on purpose: with isSingle the dialog has to hand on 1, as checked below.
  const settings = { count: 3 };
  await render(
    <ImageSettingsDialog title="Picture" hint="" isSingle {...{ settings, onConfirm }} onClose={() => {}} />,
  );
  await page.getByRole("button", { name: "Quick" }).click();
  await page.getByRole("button", { name: "Fine" }).click();
  await page.getByRole("button", { name: "Start generation" }).click();
  expect(onConfirm).toHaveBeenCalledWith(expect.objectContaining({ model: "Fine", count: 1 }));
  // The choice is kept in the general config too, not just handed over, which is what makes the
  // next dialog begin with it.
  expect(useAiConfigStore.getState().config.managedModels.image).toBe("Fine");
});

test("on the plan the next pictures begin with what was chosen for these, not with what they began with", async () => {
  setUiLanguage("en-US");
  const slot = { field: "image", kind: "image", required: true, accept_types: [] };
  // Index 0 gets no slot, so "text only" can't be given pictures. The other two have a required
  // image slot and can't do without one.
  const models = ["text only", "edit", "gpt-image-2/image-to-image"].map((id, index) => ({
    ...{ id, name: id, capability: "image", execution: "remote_task", input_slots: index > 0 ? [slot] : [] },
  }));
  window.lumavane = { managedModels: { listModels: async () => models } } as unknown as LumavaneBridge;
  const { credentialModes, managedModels } = DEFAULT_AI_CONFIG;
  const config = { ...DEFAULT_AI_CONFIG, managedModels: { ...managedModels, image: "text only" } };
  useAiConfigStore.setState({ config: { ...config, credentialModes: { ...credentialModes, image: "lumavane" } } });
  const made: unknown[] = [];
  const ask = async (isSingle: boolean, chosen?: string) => {
    // Notes the model handed over together with the general one at that moment, so that a choice
    // stored too late would show.
    const onConfirm = ({ model }: NodeMetadata) =>
      made.push([model, useAiConfigStore.getState().config.managedModels.image]);
    // The script's own model takes no pictures either.
    const settings = isSingle ? {} : { model: "text only" };
    const dialog = await render(
      <ImageSettingsDialog {...{ isSingle, settings, onConfirm }} title="" hint="" onClose={() => {}} />,
    );
    if (chosen) {
      // The button of the select bears the name of the present model, so this also checks that the
      // dialog began with gpt-image-2.
      await page.getByRole("button", { name: "gpt-image-2" }).click();
      await page.getByRole("button", { name: chosen }).click();
    }
    await page.getByRole("button", { name: "Start generation" }).click();
    // Without unmounting, the next round would find two dialogs, and two buttons of the same name.
    await dialog.unmount();
  };
  await ask(false);
  await ask(false, "edit");
  await ask(false);
  await ask(true);
  // Round one falls back to the redrawing model, as "text only" takes no pictures, and stores
  // nothing because nothing was picked. Round two stores "edit", and round three begins with it.
  // The single picture goes back to "text only", since "edit" needs a picture, yet the stored
  // choice stays "edit".
  expect(made).toEqual([
    ["gpt-image-2/image-to-image", "text only"],
    ["edit", "edit"],
    ["edit", "edit"],
    ["text only", "edit"],
  ]);
});

test("a film's shape is handed on as it is ordered, also where the general one is for pictures", async () => {
  setUiLanguage("en-US");
  // A square is a shape for pictures; the film dialog has to show and hand on 1280x720 instead of
  // passing it through.
  useAiConfigStore.setState({ config: { ...DEFAULT_AI_CONFIG, size: "1:1" } });
  const onConfirm = vi.fn();
  await render(
    <VideoSettingsDialog title="" hint="" confirmText="Go" settings={{}} onConfirm={onConfirm} onClose={() => {}} />,
  );
  await expect.element(page.getByRole("button", { name: "Landscape" })).toHaveAttribute("aria-pressed", "true");
  await page.getByRole("button", { name: "Go" }).click();
  expect(onConfirm).toHaveBeenCalledWith(expect.objectContaining({ size: "1280x720" }));
});
