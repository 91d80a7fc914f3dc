/*
 * Walks through a ChatGPT sign-in in a real browser page, with a fake bridge in place of the
 * desktop application. The test plays the service: it pushes a status through `tell`, presses what
 * the dialog then shows, and checks what reached the bridge. The steps build on one another and
 * can't be reordered. The last ones check that the model chosen for the agent lands in the source
 * store and can be given up again.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { setUiLanguage } from "../../../ui/i18n/runtime.ts";
import "../../../app/styles.css";
import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { useAiSourceStore } from "../../../generation/sources/ai-source-store.ts";
import type { ChatGptAuthStatus } from "../../../lib/desktop/chatgpt.ts";
import type { LumavaneBridge } from "../../../lib/desktop/types.ts";
import { Notices } from "../../../ui/controls/notify.tsx";
import { SettingsDialog } from "../settings-dialog.tsx";

const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Does nothing until `onStatusChanged` hands it the listener; from then on a call goes straight to
 * the subscriber.
 */
const tell = vi.fn<(status: ChatGptAuthStatus) => void>();
let answerStatus = (_status: ChatGptAuthStatus) => {};
/**
 * Stays open until the test calls `answerStatus`. The executor runs at once, so the placeholder
 * above is replaced before a test starts.
 */
const firstAnswer = new Promise<ChatGptAuthStatus>((resolve) => {
  answerStatus = resolve;
});
const chatgpt = {
  getStatus: () => firstAnswer,
  getModels: async () => [{ id: "m", name: "Model M", supportsImageInput: true }],
  onStatusChanged(listener: (status: ChatGptAuthStatus) => void) {
    tell.mockImplementation(listener);
    return () => {};
  },
  signIn: vi.fn(async () => {}),
  signOut: vi.fn(async () => {}),
  cancelSignIn: vi.fn(async () => {}),
  respond: vi.fn(async () => {}),
};

// Loads the dialog's body beforehand, with 30 seconds for it, so that a slow first import doesn't
// use up the waiting time of the test itself.
beforeAll(() => import("../settings-body.tsx"), 30_000);
beforeEach(async () => {
  setUiLanguage("en-US");
  await page.viewport(1200, 800);
  window.lumavane = { chatgpt } as Partial<LumavaneBridge> as LumavaneBridge;
});
// The bridge, the selection, the open dialog, the language and the viewport outlive the test, so
// each is put back here.
afterAll(async () => {
  delete window.lumavane;
  await useAiSourceStore.getState().select("agent", null);
  useAiConfigStore.setState({ isConfigOpen: false });
  setUiLanguage("zh-CN");
  await page.viewport(414, 896);
});

test("the user signs in step by step, and the agent gets a model of the subscription", async () => {
  await render(
    <QueryClientProvider client={new QueryClient()}>
      <SettingsDialog />
      <Notices />
    </QueryClientProvider>,
  );
  useAiConfigStore.getState().openConfigDialog();
  await button("Account & subscriptions").click();
  // A status told before the section has subscribed would be lost.
  await expect.poll(() => tell.getMockImplementation()).toBeDefined();

  tell({ state: "error", errorCode: "protection_unavailable" });
  await expect.element(page.getByText("This system cannot store sign-in credentials securely.")).toBeVisible();
  // The first answer comes late: it is no longer true.
  answerStatus({ state: "signed-out" });
  // The error state offers this button too, so the press needs no further status.
  await button("Connect").click();
  expect(chatgpt.signIn).toHaveBeenCalledOnce();

  // The labels can stay empty, because `Methods` has its own words for these two ids.
  const options = ["browser", "device_code"].map((id) => ({ id, label: "" }));
  tell({ state: "signing-in", prompt: { id: "1", type: "select", options } });
  await button("Sign in with browser").click();
  expect(chatgpt.respond).toHaveBeenLastCalledWith("1", "browser");
  tell({ state: "signing-in", prompt: { id: "2", type: "manual_code" } });
  // The blanks are there to be trimmed: the bridge must get "code".
  await page.getByLabelText("Authorization code").fill(" code ");
  await userEvent.keyboard("{Enter}");
  expect(chatgpt.respond).toHaveBeenLastCalledWith("2", "code");

  // Keeps a real window from opening and records the call.
  const opened = vi.spyOn(window, "open").mockReturnValue(null);
  const verificationUri = "https://auth.openai.com/codex/device";
  tell({ state: "signing-in", deviceCode: { userCode: "ABCD-1234", verificationUri } });
  await expect.element(page.getByText("ABCD-1234")).toBeVisible();
  await button("Open verification page").click();
  expect(opened).toHaveBeenCalledWith(verificationUri, "lumavane-confirmed-link");
  await button("Cancel").click();
  expect(chatgpt.cancelSignIn).toHaveBeenCalledOnce();

  tell({ state: "signed-in" });
  await expect.element(page.getByText("Connected")).toBeVisible();
  await button("Preferences").last().click();
  const field = page.getByRole("group", { name: "Agent model" });
  await field.getByRole("button").first().click();
  await button("ChatGPT subscription · Model M").click();
  const chosen = () => useAiSourceStore.getState().preferences.selections.agent;
  await expect.poll(chosen).toEqual({ source: "chatgpt", modelId: "m" });
  await expect.element(field.getByText("ChatGPT subscription · Model M")).toBeVisible();

  // Signing out doesn't clear the selection: the field still names the model, by its id "m", and
  // marks it as unavailable until the user chooses something else.
  tell({ state: "signed-out" });
  await expect.element(field.getByText("ChatGPT subscription · m (Unavailable)")).toBeVisible();
  await button("Use custom API").click();
  await expect.poll(chosen).toBeUndefined();
});
