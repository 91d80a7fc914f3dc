/*
 * Checks which configuration a stored task is resumed with, or that there is none. Both tests
 * build a task from one template, pass it through resumedConfig and compare the outcome: the first
 * for a user's own channels, the second for the managed channel, whose answer hangs on the account
 * store and a global on window.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { AccountSnapshot } from "../../lib/desktop/account.ts";
import { normalizeChannel } from "../config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";
import { useAccountStore } from "../sources/account-store.ts";
import { MANAGED_CHANNEL } from "../sources/managed-catalog.ts";
import { type NewTask, newTask } from "./record.ts";
import { resumedConfig } from "./task-query.ts";

// Both the stubbed window and the account store outlive a test, so a sign-in left here would
// change what the next one finds.
afterEach(() => {
  vi.unstubAllGlobals();
  useAccountStore.setState({ account: { state: "signed-out" } });
});

const film: NewTask = {
  capability: "video",
  channelId: MANAGED_CHANNEL,
  modelName: "film",
  baseUrlSnapshot: "",
  target: { projectId: "p", canvasId: "c", nodeId: "n" },
  adapterId: "openai.video",
  adapterVersion: 1,
};

test("a film is asked for with its provider's key, also when that was deleted and added anew", () => {
  const channels = [
    { id: "other", baseUrl: "https://other.test", apiKey: "other" },
    { id: "own", baseUrl: "https://moved.test", apiKey: "own" },
    { id: "new", baseUrl: "https://own.test", apiKey: "new" },
  ].map(normalizeChannel);
  const task = newTask({ ...film, channelId: "own", baseUrlSnapshot: "https://own.test" });
  const keyOf = (known: typeof channels) => resumedConfig({ ...DEFAULT_AI_CONFIG, channels: known }, task)?.apiKey;
  // The id wins although that channel has moved; without it the address of the submission finds
  // "new"; a channel that matches neither gives nothing.
  expect([keyOf(channels), keyOf(channels.filter(({ id }) => id !== "own")), keyOf(channels.slice(0, 1))]).toEqual([
    "own",
    "new",
    undefined,
  ]);
});

test("a film on the plan waits for whoever has ordered it", () => {
  vi.stubGlobal("window", { lumavane: { managedModels: {} } });
  const canAsk = (accountId?: string) =>
    resumedConfig(DEFAULT_AI_CONFIG, newTask({ ...film, accountId })) !== undefined;
  const signIn = (subjectId: string) =>
    useAccountStore.setState({
      account: { state: "ready", snapshot: { account: { subjectId } } as AccountSnapshot },
    });
  expect(canAsk("mia")).toBe(false);
  signIn("tom");
  // A task without an account id counts as belonging to whoever is signed in, here tom.
  expect([canAsk("mia"), canAsk()]).toEqual([false, true]);
  signIn("mia");
  expect(canAsk("mia")).toBe(true);
});
