/*
 * Tests the account tab through the whole settings dialog in a real browser, with a fake desktop
 * bridge in place of the app. A test sets the account state in its store, opens the dialog on that
 * tab, clicks and then checks the page, the calls on the bridge and the saved choice between plan
 * and own keys. Stores, bridge and mocks are shared by the tests, so they are set up before each
 * one and put back afterwards.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { setUiLanguage } from "../../../ui/i18n/runtime.ts";
import "../../../app/styles.css";
import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { DEFAULT_AI_CONFIG } from "../../../generation/config/defaults.ts";
import { type PageAccountState, useAccountStore } from "../../../generation/sources/account-store.ts";
import { forgetManagedModels } from "../../../generation/sources/managed-models.ts";
import type { AccountSnapshot } from "../../../lib/desktop/account.ts";
import type { ManagedModelDescriptor } from "../../../lib/desktop/managed-models.ts";
import type { LumavaneBridge } from "../../../lib/desktop/types.ts";
import { Notices } from "../../../ui/controls/notify.tsx";
import { SettingsDialog } from "../settings-dialog.tsx";

/**
 * Exact, because several labels on the page contain the words of others.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const snapshot: AccountSnapshot = {
  account: { subjectId: "mia", email: "mia@example.com", displayName: "Mia", avatarUrl: null },
  subscription: {
    plan: "pro",
    status: "active",
    currentPeriodEndsAt: "2027-02-01T00:00:00Z",
    cancelAtPeriodEnd: false,
  },
  usage: { balance: 12345, usedUnits: 678, periodStart: "", periodEnd: "" },
  entitlements: [],
  fetchedAt: "",
};
const READY: PageAccountState = { state: "ready", snapshot };
const referral = {
  ...{ enabled: true, code: "mia-1", shareUrl: "https://lumavane.invalid/i/mia-1" },
  ...{ referrerRewardCredits: 100, refereeBonusCredits: 50, invitedCount: 3, revokedCount: 0, earnedCreditsTotal: 300 },
};
/**
 * One model each for text, image and video and none for audio, so the tests also cover a plan that
 * lacks a kind.
 */
const MODELS: ManagedModelDescriptor[] = [
  { id: "words", name: "Plan Text", capability: "text", execution: "direct", input_modalities: ["text"] },
  { id: "picture", name: "Plan Image", capability: "image", execution: "direct" },
  { id: "film", name: "Plan Film", capability: "video", execution: "remote_task" },
];
/**
 * Makes a new mock at each call, so the calls of the four actions are counted apart.
 */
const act = () => vi.fn(async () => {});
const account = {
  signIn: act(),
  signOut: act(),
  refresh: act(),
  openAccountPage: act(),
  // A plain function, as the tests look at the link it yields and not at its calls.
  getReferralInfo: async () => referral,
};
const listModels = vi.fn(async () => MODELS);

// Loads the dialog's body up front with 30 seconds to spare, so the first test doesn't spend its
// own waiting time on it.
beforeAll(() => import("../settings-body.tsx"), 30_000);
beforeEach(async () => {
  setUiLanguage("en-US");
  await page.viewport(1200, 900);
  // Only the two parts used here are provided, hence the cast by way of `unknown`. They have to be
  // in place before the dialog renders, since the sign-in card looks for the bridge then.
  window.lumavane = { account, managedModels: { listModels } } as unknown as LumavaneBridge;
  useAiConfigStore.setState({ config: DEFAULT_AI_CONFIG });
});
afterEach(async () => {
  // Models loaded in one test mustn't stand in for the answer that the next one prepares.
  await forgetManagedModels();
  delete window.lumavane;
  useAccountStore.setState({ account: { state: "signed-out" } });
  useAiConfigStore.setState({ config: DEFAULT_AI_CONFIG, isConfigOpen: false });
  // Sets the call counts back to zero but keeps the default answers, so the next test can again
  // expect exactly one call.
  vi.clearAllMocks();
  setUiLanguage("zh-CN");
  await page.viewport(414, 896);
});

/**
 * The account state is set before rendering, so the first draw already shows it. The new query
 * client brings no cached answers from an earlier test.
 */
async function openTab(state: PageAccountState) {
  useAccountStore.setState({ account: state });
  await render(
    <QueryClientProvider client={new QueryClient()}>
      <SettingsDialog />
      <Notices />
    </QueryClientProvider>,
  );
  useAiConfigStore.getState().openConfigDialog(false, "account");
}
/**
 * Reads the store anew at each call, which lets `expect.poll` wait for a change.
 */
const modes = () => useAiConfigStore.getState().config.credentialModes;

test("who isn't signed in is led there, and whoever's account is out of date gets it renewed", async () => {
  await openTab({ state: "error", code: "session_revoked" });
  await expect.element(page.getByText("This device session has expired. Please sign in again.")).toBeVisible();
  // The same button does different things: after an error it starts the sign-in, and further down,
  // with a stale snapshot, it renews the account.
  await page.getByRole("button", { name: /^Lumavane plan Use plan credits/ }).click();
  await expect.poll(() => account.signIn.mock.calls.length).toBe(1);
  useAccountStore.setState({ account: { state: "stale", snapshot, code: "account_refresh_failed" } });
  await expect.element(page.getByText("Account data may be out of date.")).toBeVisible();
  await page.getByRole("button", { name: /^Lumavane plan Use plan credits/ }).click();
  await expect.poll(() => account.refresh.mock.calls.length).toBe(1);
  await button("Sign out").click();
  expect(account.signOut).toHaveBeenCalledOnce();
  // Neither press went through to a usable plan, so the choice of keys must be what it was at the
  // start.
  expect(modes()).toEqual(DEFAULT_AI_CONFIG.credentialModes);
});

test("the plain web site says where one signs in, if there is anything to sign in to", async () => {
  delete window.lumavane;
  // A configured cloud address makes the sign-in card appear on the web, though its button stays
  // disabled without the bridge.
  vi.stubGlobal("__RUNTIME_CONFIG__", { LUMAVANE_CLOUD_URL: "https://cloud.invalid" });
  await openTab({ state: "signed-out" });
  await expect.element(page.getByText("available in the Lumavane desktop app only")).toBeVisible();
  await expect.element(button("Sign in with Google")).toBeDisabled();
  // With the address gone, going to another tab and back draws the account tab again, now without
  // the plan's sign-in but still with the other subscription.
  vi.unstubAllGlobals();
  await button("Preferences").click();
  await button("Account & subscriptions").click();
  await expect.element(page.getByRole("heading", { name: "ChatGPT subscription" })).toBeVisible();
  await expect.element(button("Sign in with Google")).not.toBeInTheDocument();
});

test("one press lets the plan make everything; for one kind the user's own keys can stay", async () => {
  await openTab(READY);
  await expect.element(page.getByText("12,345")).toBeVisible();
  await expect.element(page.getByText(referral.shareUrl)).toBeVisible();
  await page.getByRole("button", { name: /^Lumavane plan Use plan credits/ }).click();
  // One press switches all five kinds, even audio, for which the plan has no model.
  await expect
    .poll(modes)
    .toEqual({ agent: "lumavane", text: "lumavane", image: "lumavane", video: "lumavane", audio: "lumavane" });
  // Each kind gets the model whose capability matches: "picture" for image, "film" for video.
  // Audio finds none and stays empty.
  expect(useAiConfigStore.getState().config.managedModels).toEqual({
    text: "words",
    image: "picture",
    video: "film",
    audio: "",
  });
  // Only video goes back to the user's own keys; image is checked along with it to show that the
  // other kinds are left alone.
  await page.getByRole("group", { name: "Video" }).getByText("My API keys").click();
  await expect.poll(() => [modes().video, modes().image]).toEqual(["byok", "lumavane"]);

  await button("Preferences").click();
  await expect.element(page.getByText("Your plan doesn't offer audio models yet")).toBeVisible();
  await page.getByRole("group", { name: "Default image model" }).getByRole("button").click();
  // The count in the heading is 1, since the text and video models don't belong in the image list.
  await expect.element(page.getByText("Plan Image models (1)")).toBeVisible();
});

test("the link with which somebody invites others goes with him", async () => {
  await openTab(READY);
  await expect.element(page.getByText(referral.shareUrl)).toBeVisible();
  // The dialog stays open while the account goes, so the link has to vanish by itself and not
  // through a new opening.
  useAccountStore.setState({ account: { state: "signed-out" } });
  await expect.element(page.getByText(referral.shareUrl)).not.toBeInTheDocument();
});

test("a plan is seen as soon as its user is signed in", async () => {
  const { credentialModes } = DEFAULT_AI_CONFIG;
  // Image is set to the plan while nobody is signed in, so the preferences need the plan's models
  // before they can be had.
  useAiConfigStore.setState({
    config: { ...DEFAULT_AI_CONFIG, credentialModes: { ...credentialModes, image: "lumavane" } },
  });
  // Holds for one call. The next one falls back to the default answer with `MODELS`, which is what
  // signing in has to trigger.
  listModels.mockRejectedValueOnce(new Error("signed_out"));
  await openTab({ state: "signed-out" });
  await button("Preferences").click();
  await expect.element(page.getByText("Failed to load the plan catalog")).toBeVisible();
  // Nothing is clicked after this: the change of state alone must replace the failed list with the
  // plan's image model.
  useAccountStore.setState({ account: READY });
  const field = page.getByRole("group", { name: "Default image model" });
  await expect.element(field.getByText("Plan Image")).toBeVisible();
});

test("a plan whose models can't be read changes nothing", async () => {
  await openTab(READY);
  // First case: the request fails. The second, below, succeeds with an empty list and gets a
  // message of its own.
  listModels.mockRejectedValueOnce(new Error("cloud_request_failed"));
  const choose = () => page.getByRole("group", { name: "Image" }).getByText("Lumavane plan").click();
  await choose();
  await expect.element(page.getByText("Plan models are temporarily unavailable. Please try again.")).toBeVisible();
  listModels.mockResolvedValueOnce([]);
  await choose();
  await expect.element(page.getByText("No managed models are currently available for this plan.")).toBeVisible();
  // Checked after both failures: the mode may change only once there is a model to use.
  expect(modes().image).toBe("byok");
});

test("who goes back to his own keys before the plan's models are there keeps them", async () => {
  await openTab(READY);
  let answer = (_: ManagedModelDescriptor[]) => {};
  // A promise runs its function at once, so `answer` is the resolver as soon as this line is done,
  // and the test decides when the models arrive.
  listModels.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  await page.getByRole("button", { name: /^Lumavane plan Use plan credits/ }).click();
  // Made while the first choice is still waiting for its models, so it is the later wish for
  // images.
  await page.getByRole("group", { name: "Image" }).getByText("My API keys").click();
  answer(MODELS);
  // The late answer completes the switch for video but must not undo the newer choice for image.
  await expect.poll(() => [modes().video, modes().image]).toEqual(["lumavane", "byok"]);
});
