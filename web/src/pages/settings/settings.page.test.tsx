/*
 * Drives the settings dialog in a real browser, by clicks and keys on accessible names, and checks
 * the outcome both on the screen and in the AI config store. The store outlives a single test, so
 * the hooks put the default config back before and after each one. Tests that need other providers
 * set them before openSettings, which renders the dialog and waits for its content. Provider edits
 * reach the store's models through Save, while deletions and preferences are checked without it.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import "../../app/styles.css";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { normalizeAiConfig } from "../../generation/config/normalize.ts";
import { standInUser } from "../../generation/shared/stand-ins.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { Notices } from "../../ui/controls/notify.tsx";
import { SettingsDialog } from "./settings-dialog.tsx";

/**
 * Reads the store anew on each call, so an assertion after a click sees the present config and not
 * an earlier snapshot.
 */
const config = () => useAiConfigStore.getState().config;
/**
 * Without exact, a role query also matches parts of longer names, and a short name such as Edit or
 * Save could find several buttons.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });

// The dialog loads its content when it first opens, which takes long where every module is a file of its own.
beforeAll(() => import("./settings-body.tsx"), 30_000);
// The locators look for English text, so the language has to be set before anything is rendered.
beforeEach(async () => {
  setUiLanguage("en-US");
  await page.viewport(1200, 800);
  useAiConfigStore.setState({ config: DEFAULT_AI_CONFIG });
});
// Undoes what a test may have left behind, a replaced fetch and an open dialog included, so that
// the next one does not start with them.
afterEach(async () => {
  vi.unstubAllGlobals();
  useAiConfigStore.setState({ config: DEFAULT_AI_CONFIG, isConfigOpen: false });
  setUiLanguage("zh-CN");
  await page.viewport(414, 896);
});

/**
 * Notices and Questions are mounted beside the dialog because the tests look for its messages and
 * for the discard question there. A new QueryClient for each render keeps cached answers from
 * passing between tests.
 */
async function openSettings() {
  await render(
    <QueryClientProvider client={new QueryClient()}>
      <SettingsDialog />
      <Notices />
      <Questions />
    </QueryClientProvider>,
  );
  // The dialog is opened through the store, as no button for it is rendered here.
  useAiConfigStore.getState().openConfigDialog();
  await expect.element(button("Add provider")).toBeVisible();
}

async function addProvider(name: string) {
  await button("Add provider").click();
  await page.getByRole("menuitem", { name }).click();
}

test("a provider is added with its address and key, and its models are chosen from its own list", async () => {
  const user = standInUser("settings-1");
  await openSettings();
  await addProvider("Custom provider");
  await expect.element(page.getByLabelText("Provider name")).toHaveValue("Provider 2");
  // The key can be pasted at once.
  await expect.element(page.getByLabelText("API Key")).toHaveFocus();
  await userEvent.keyboard("settings-1");
  // As many type it: the key must not go to the page's own server.
  await page.getByLabelText("API endpoint").fill(user.url.replace("http://", " "));
  await button("Select models").click();
  // This name is added by hand before the list is fetched, and the final assertion shows that
  // fetching keeps it.
  await page.getByPlaceholder("Enter a model name").fill("gpt-hidden");
  await userEvent.keyboard("{Enter}");
  await button("Fetch model list").click();
  await expect.element(page.getByText("Fetched 4 models")).toBeVisible();
  // An array has to match in length too, so this also proves that exactly one request was made.
  expect(await user.requests()).toMatchObject([
    { method: "GET", path: "/v1/models", headers: { authorization: "Bearer settings-1" } },
  ]);
  await page.getByLabelText("gpt-image-2").click();
  await page.getByLabelText("gpt-5.5").click();
  await button("Confirm").click();
  await expect.element(page.getByText("Image models 1")).toBeVisible();
  await expect.element(page.getByText("Text models 2")).toBeVisible();
  // The new provider is already in the store, but Confirm has only changed the draft: its models
  // stay empty there until Save.
  expect(config().channels[1]?.models).toEqual([]);
  await button("Save").click();
  // The address was typed with a leading space and without its scheme, yet the full one is stored.
  // The hand-added model comes first, and gpt-5.5 precedes gpt-image-2 although it was ticked
  // later, so the order is not that of the clicks.
  expect(config().channels[1]).toMatchObject({
    name: "Provider 2",
    baseUrl: user.url,
    apiKey: "settings-1",
    models: [
      { name: "gpt-hidden", capability: "text" },
      { name: "gpt-5.5", capability: "text" },
      { name: "gpt-image-2", capability: "image" },
    ],
  });
});

test("Escape asks before it throws away a key that was typed", async () => {
  await openSettings();
  await addProvider("Zhipu");
  const key = page.getByLabelText("API Key");
  await expect.element(key).toHaveFocus();
  await userEvent.keyboard("settings-4{Escape}");
  await expect.element(page.getByRole("alertdialog", { name: "Discard this edit?" })).toBeVisible();
  // The second Escape answers the question only: the dialog stays open and focus returns to the
  // key.
  await userEvent.keyboard("{Escape}");
  await expect.element(key).toHaveFocus();
  // Once the field is emptied there is nothing to lose, so the same Escape closes the form without
  // asking.
  await userEvent.keyboard("{Control>}a{/Control}{Delete}{Escape}");
  await expect.element(key).not.toBeInTheDocument();
});

test("whoever lacked a key is told so, and is back with models that can be asked once it is saved", async () => {
  await openSettings();
  await button("Close").click();
  // The first dialog has to be out of the document before the next opens, or the focus checked
  // below would not be that of a fresh opening.
  await expect.poll(() => document.querySelector("[role=dialog]")).toBeNull();
  // Plays the element that had focus when the settings were called up. Focus has to come back to
  // it after saving.
  const asking = document.body.appendChild(document.createElement("button"));
  asking.focus();
  useAiConfigStore.getState().openConfigDialog(true);
  await expect.element(page.getByText("Configure a model and API key first")).toBeVisible();
  await addProvider("Zhipu");
  await expect.element(page.getByLabelText("API Key")).toHaveFocus();
  await userEvent.keyboard("settings-3");
  await button("Save").click();
  await expect.element(page.getByText("Settings saved. You can continue creating")).toBeVisible();
  expect(useAiConfigStore.getState().isConfigOpen).toBe(false);
  await expect.poll(() => document.activeElement).toBe(asking);
  asking.remove();
  // The provider's id is not known beforehand, so it is read back to build the reference, which
  // has the form provider id, two colons, model name. Only the image model is expected to move to
  // the new provider; the audio model keeps its default.
  const { id } = config().channels[1] ?? {};
  expect(config()).toMatchObject({ imageModel: `${id}::glm-image`, audioModel: DEFAULT_AI_CONFIG.audioModel });
});

test("a service without a list of models takes nothing away", async () => {
  const { url } = standInUser("");
  // Models are given here as plain names. After normalizeAiConfig they are objects, which is why
  // the last assertion reads their name.
  const channel = { id: "a", apiKey: "settings-2", baseUrl: `${url}/nothing`, models: ["first"] };
  useAiConfigStore.setState({ config: normalizeAiConfig({ channels: [channel] }) });
  await openSettings();
  await button("Edit").click();
  await button("Select models").click();
  // The search text does not match my-model, which is added next. The added model must
  // nevertheless be found in the list, and ticked.
  await page.getByPlaceholder("Search models").fill("first");
  await page.getByPlaceholder("Enter a model name").fill("my-model");
  await userEvent.keyboard("{Enter}");
  await button("Fetch model list").click();
  await expect
    .element(page.getByText("The endpoint was not found (404). Check the Base URL and selected model."))
    .toBeVisible();
  await expect.element(page.getByLabelText("my-model")).toBeChecked();
  await button("Confirm").click();
  await button("Save").click();
  expect(config().channels[0]?.models.map(({ name }) => name)).toEqual(["first", "my-model"]);
});

test("without fal's catalogue the built-in endpoints are offered", async () => {
  // Has to be in place before the dialog can ask for the catalogue. The afterEach hook restores
  // the real fetch.
  vi.stubGlobal("fetch", () => Promise.reject(new TypeError("offline")));
  await openSettings();
  await addProvider("fal");
  await button("Select models").click();
  await button("Search").click();
  await expect.element(page.getByText("Showing 36 reviewed built-in endpoints", { exact: false })).toBeVisible();
  // One checkbox stands for each endpoint, so the number on the screen is checked against the list
  // itself.
  expect(page.getByRole("checkbox").elements()).toHaveLength(36);
  // Capitals show that the search ignores case. It narrows the 36 endpoints to 4, and selecting
  // all then takes those 4 and not the hidden ones.
  await page.getByPlaceholder("Search models").fill("KLING");
  await userEvent.keyboard("{Enter}");
  // Reading elements gives the state of one moment and does not wait, so the count is polled until
  // the filter has taken effect.
  await expect.poll(() => page.getByRole("checkbox").elements().length).toBe(4);
  await button("Select all in this list").click();
  await button("Confirm").click();
  await button("Save").click();
  expect(config().channels[1]?.models.map(({ capability }) => capability)).toEqual(Array(4).fill("video"));
});

test("the last provider stays, and default models move on from one that is deleted", async () => {
  const [first] = DEFAULT_AI_CONFIG.channels;
  const other = { id: "other", name: "Other", models: [{ name: "image-2", capability: "image" }] };
  useAiConfigStore.setState({ config: normalizeAiConfig({ ...DEFAULT_AI_CONFIG, channels: [first, other] }) });
  await openSettings();
  // Two providers mean two Delete buttons, hence first. Below, a single one is left and the plain
  // locator is enough.
  await button("Delete").first().click();
  // The image model moves to the remaining provider, whereas the text model becomes empty because
  // that provider offers no text model.
  expect(config()).toMatchObject({ imageModel: "other::image-2", textModel: "", models: ["other::image-2"] });
  await button("Delete").click();
  await expect.element(page.getByText("Keep at least one provider")).toBeVisible();
  expect(config().channels).toHaveLength(1);
});

test("what the browser stores is counted at the first look, and when the user wants it", async () => {
  // The spy still calls the real estimate. One reading of the usage calls it once, so its calls
  // count the readings.
  const count = vi.spyOn(navigator.storage, "estimate");
  await openSettings();
  expect(count).not.toHaveBeenCalled();
  // The second round returns to a tab that already has its report, and must not count again.
  for (const _ of [1, 2]) {
    await button("Local storage").click();
    await expect.element(page.getByText("lumavane data")).toBeVisible();
    await button("Preferences").click();
  }
  expect(count).toHaveBeenCalledOnce();
  await button("Local storage").click();
  await button("Refresh usage").click();
  await expect.poll(() => count.mock.calls.length).toBe(2);
});

test("preferences are kept at once, in the form that is stored", async () => {
  const [first] = DEFAULT_AI_CONFIG.channels;
  const models = [...(first?.models ?? []), { name: "dall-e-3", capability: "image" as const }];
  useAiConfigStore.setState({ config: normalizeAiConfig({ ...DEFAULT_AI_CONFIG, channels: [{ ...first, models }] }) });
  await openSettings();
  await button("Preferences").click();
  await page.getByRole("group", { name: "Default image model" }).getByRole("button").click();
  await userEvent.keyboard("dall");
  await userEvent.keyboard("{ArrowDown}{Enter}");
  // No Save was clicked: the choice is in the store as soon as it is made.
  expect(config().imageModel).toBe("default::dall-e-3");

  const count = page.getByLabelText("Default canvas image count");
  // While typing, the store holds the raw text; leaving the field corrects it. Thus 0 becomes 3,
  // -7 loses its sign, and 20 is cut to 15.
  for (const [typed, kept] of [
    ["0", "3"],
    ["-7", "7"],
    ["20", "15"],
  ]) {
    await count.fill(typed ?? "");
    expect(config().canvasImageCount).toBe(typed);
    await userEvent.tab();
    expect(config().canvasImageCount).toBe(kept);
  }
  await page.getByRole("radio", { name: "Left" }).click();
  expect(config().chatPanelSide).toBe("left");
  // The field is left by closing the dialog instead of by Tab, and must still be corrected. The
  // value before was 15, so the 3 is a fallback and not the previous count.
  await count.fill("");
  await userEvent.keyboard("{Escape}");
  expect(config().canvasImageCount).toBe("3");
});
