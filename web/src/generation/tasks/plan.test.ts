/*
 * Checks, for a video model, when a generation is planned as a direct answer and when as a remote
 * task, and whether an adapter or the model's scripts then ask for it. Each row gives fields to
 * merge into the model and the part of the plan that must match.
 */
import { expect, test } from "vitest";
import type { ChannelModel } from "../../types/ai-config.ts";
import { normalizeChannel } from "../config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";
import { resolveExecutionMode } from "./plan.ts";

const scripts = { submitScript: "return 1", queryScript: "return 2", timeoutMinutes: 1 };
/**
 * A lone blank counts as empty too, since scripts are trimmed before they are judged.
 */
const none = { submitScript: " ", queryScript: "", timeoutMinutes: 1 };

test.each<[string, Partial<ChannelModel>, object]>([
  ["a known model", {}, { mode: "remote_task", adapterId: "openai.video" }],
  ["one with a script of its own", { script: "return 0" }, { mode: "direct" }],
  ["one with scripts for a long task", { executionMode: "remote_task", remoteTask: scripts }, { remote: scripts }],
  ["one whose scripts are empty", { executionMode: "remote_task", remoteTask: none }, { adapterId: "openai.video" }],
])("%s is asked as its owner wants", (_, model, plan) => {
  const channel = normalizeChannel({
    id: "a",
    apiKey: "key",
    models: [{ name: "sora-2", capability: "video", ...model }],
  });
  const config = { ...DEFAULT_AI_CONFIG, channels: [channel], model: "a::sora-2" };
  expect(resolveExecutionMode({ config, capability: "video", phase: "first" })).toMatchObject(plan);
});
