import { afterEach, expect, test, vi } from "vitest";
import type { AccountSnapshot } from "../../lib/desktop/account.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";
import { useAccountStore } from "../sources/account-store.ts";
import { MANAGED_CHANNEL } from "../sources/managed-catalog.ts";
import { type NewTask, newTask } from "./record.ts";
import { resumedConfig } from "./task-query.ts";

afterEach(() => {
  vi.unstubAllGlobals();
  useAccountStore.setState({ account: { state: "signed-out" } });
});

test("a film on the plan waits for whoever has ordered it", () => {
  vi.stubGlobal("window", { lumavane: { managedModels: {} } });
  const film: NewTask = {
    capability: "video",
    channelId: MANAGED_CHANNEL,
    modelName: "film",
    baseUrlSnapshot: "",
    target: { projectId: "p", canvasId: "c", nodeId: "n" },
    adapterId: "openai.video",
    adapterVersion: 1,
  };
  const canAsk = (accountId?: string) =>
    resumedConfig(DEFAULT_AI_CONFIG, newTask({ ...film, accountId })) !== undefined;
  const signIn = (subjectId: string) =>
    useAccountStore.setState({
      account: { state: "ready", snapshot: { account: { subjectId } } as AccountSnapshot },
    });
  expect(canAsk("mia")).toBe(false);
  signIn("tom");
  expect([canAsk("mia"), canAsk()]).toEqual([false, true]);
  signIn("mia");
  expect(canAsk("mia")).toBe(true);
});
