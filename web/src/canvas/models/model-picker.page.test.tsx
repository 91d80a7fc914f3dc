/*
 * Drives the model picker in a real browser, by mouse and keyboard, against the real configuration
 * store. The small Picker wrapper holds the chosen value, so a choice shows on the button as it
 * would in a panel. The store and the language are shared by the whole page, so both are set back
 * after each test.
 */
import { useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import "../../app/styles.css";
import { useAiConfigStore, useLocalAiConfig } from "../../generation/config/ai-config-store.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { normalizeAiConfig } from "../../generation/config/normalize.ts";
import { Notices } from "../../ui/controls/notify.tsx";
import { ModelPicker, type ModelPickerProps } from "./model-picker.tsx";

// The texts looked for below are the English ones, so the language must be set before anything is
// rendered.
beforeEach(async () => {
  setUiLanguage("en-US");
  await page.viewport(900, 700);
});
afterEach(async () => {
  useAiConfigStore.setState({ config: DEFAULT_AI_CONFIG });
  setUiLanguage("zh-CN");
  await page.viewport(414, 896);
});

/**
 * Takes the starting value once and then keeps its own, while the configuration comes live from
 * the store.
 */
function Picker({ value: first, ...props }: Omit<ModelPickerProps, "config" | "onChange">) {
  const config = useLocalAiConfig();
  const [value, setValue] = useState(first);
  return <ModelPicker {...props} config={config} value={value} onChange={setValue} />;
}

test("models are found by name or provider, and one becomes the default without being chosen", async () => {
  const image = (name: string) => ({ name, capability: "image" });
  const channels = [
    { id: "a", name: "Home", models: [image("gpt-image-2")] },
    { id: "b", name: "Away", models: [image("flux-9"), image("other")] },
  ];
  // A model reference reads "channel id::model name", so "b::flux-9" is flux-9 of the channel
  // Away.
  useAiConfigStore.setState({ config: normalizeAiConfig({ channels, imageModel: "a::gpt-image-2" }) });
  await render(
    <>
      <Picker value="a::gpt-image-2" capability="image" />
      <Picker value="" capability="video" placeholder="Second" />
      <Notices />
    </>,
  );
  await page.getByRole("button", { name: "gpt-image-2" }).click();
  // Typed without a click into the field, which has the focus as soon as the list opens. The
  // capitals show that case doesn't matter.
  await userEvent.keyboard("AWAY");
  const rows = page.getByRole("region", { name: "Away" });
  await expect.element(rows.getByText("flux-9")).toBeVisible();
  // The provider's name alone matched, so Away keeps its models and the group without a match is
  // gone, heading and all.
  expect(page.getByRole("region", { name: "Home" }).elements()).toEqual([]);

  // The first such button in the group belongs to flux-9.
  await rows.getByRole("button", { name: "Set as default" }).first().click();
  await expect.element(page.getByText("flux-9 is now the default Image model")).toBeVisible();
  expect(useAiConfigStore.getState().config.imageModel).toBe("b::flux-9");
  // The list is still open here: making a model the default neither chose it nor closed anything.
  await rows.getByRole("button", { name: "other" }).click();
  const chosen = page.getByRole("button", { name: "other（Away）" });
  await expect.element(chosen).toHaveAttribute("data-state", "closed");

  await chosen.click();
  // Two models are left under "away", so Enter takes neither and the list stays.
  await userEvent.keyboard("away{Enter}");
  await expect.element(rows).toBeVisible();
  // Now flux-9 is the only one left and Enter takes it. The focus goes back to the button, and the
  // same key press must not open the list again.
  await userEvent.keyboard("{Control>}a{/Control}flux{Enter}");
  const found = page.getByRole("button", { name: "flux-9（Away）" });
  await expect.element(found).toHaveFocus();
  await expect.element(found).toHaveAttribute("data-state", "closed");
});

test("one picker is open at a time, and one without any model leads to the providers", async () => {
  const onMissingConfig = vi.fn();
  const config = normalizeAiConfig({ channels: [{ id: "a", name: "Home", models: [] }] });
  useAiConfigStore.setState({ config });
  const extra = [{ value: "x", label: "Extra" }];
  await render(
    <>
      <Picker value="" capability="image" placeholder="First" extraOptions={extra} onMissingConfig={onMissingConfig} />
      <Picker value="" capability="image" placeholder="Second" onMissingConfig={onMissingConfig} />
    </>,
  );
  // The extra option is enough to keep onMissingConfig quiet, though the text about missing models
  // still shows because the channels have none.
  await page.getByRole("button", { name: "First" }).click();
  await expect.element(page.getByText("No matching Image models")).toBeVisible();
  expect(onMissingConfig).not.toHaveBeenCalled();
  // Without extra options the click reports the missing models and opens the list all the same,
  // which closes the first one.
  await page.getByRole("button", { name: "Second" }).click();
  expect(onMissingConfig).toHaveBeenCalledOnce();
  await expect.element(page.getByRole("button", { name: "First" })).toHaveAttribute("data-state", "closed");
  expect(page.getByRole("dialog").elements()).toHaveLength(1);
  await page.getByRole("button", { name: "Manage providers" }).click();
  // The second call comes from the button in the list's footer, which closes the list as well.
  expect(onMissingConfig).toHaveBeenCalledTimes(2);
  expect(page.getByRole("dialog").elements()).toEqual([]);
});

test("the models of a plan are searched as well", async () => {
  // The values are the labels in lower case, so "Fox" has the value "fox".
  const models = ["Lantern", "Lantern Pro", "Fox"].map((label) => ({ value: label.toLowerCase(), label }));
  await render(<Picker value="lantern" capability="image" currentLabel="Plan" extraOptions={models} extraOnly />);
  await page.getByRole("button", { name: "Plan" }).click();
  await userEvent.keyboard("none");
  await expect.element(page.getByText("No matching Image models")).toBeVisible();
  // "fo" is found in Fox alone, so Enter chooses it.
  await userEvent.keyboard("{Control>}a{/Control}fo{Enter}");
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  // The button still reads "Plan", as currentLabel goes before the name of the chosen model; only
  // the pressed row tells what was taken.
  await page.getByRole("button", { name: "Plan" }).click();
  await expect.element(page.getByRole("button", { name: "Fox" })).toHaveAttribute("aria-pressed", "true");
});
