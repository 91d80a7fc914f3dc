/*
 * Checks which model the agent runs on and what the user is told when there is none.
 * readAgentModel gets the settings, the chosen sources and the subscription's state as arguments,
 * and gives a config, a missing reason, or neither while something is still unknown.
 * loadAgentModel waits for its answer, so its test works on the real stores and puts them back
 * afterwards. The last table is about cleaning the title that a model gives to a canvas.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { NO_AI_SOURCES } from "../../generation/sources/ai-source-preferences.ts";
import { useAiSourceStore } from "../../generation/sources/ai-source-store.ts";
import type { ChatGptState } from "../../generation/sources/chatgpt-store.ts";
import type { AiConfig, ChannelModel } from "../../types/ai-config.ts";
import { cleanGeneratedTitle } from "../controller/canvas-title.ts";
import { loadAgentModel, missingModelTab, readAgentModel } from "./agent-model.ts";

const sources = { status: "ready", applying: false, error: null, preferences: NO_AI_SOURCES } as const;
/**
 * A null status means not asked yet, which differs from signed out: it leads to an empty answer
 * below, not to a reason.
 */
const unasked = { status: null, models: [] };
const router = (catalog?: object) => {
  const model = { name: "vendor/m", capability: "text", catalog } as ChannelModel;
  const channel = normalizeChannel({ id: "r", provider: "openrouter", apiKey: "key", models: [model] });
  // agentModel is the channel's id and the model's name with :: between them, so it has to change
  // along with either.
  return { ...DEFAULT_AI_CONFIG, channels: [channel], agentModel: "r::vendor/m" };
};

test("a model of the user's own channels drives the agent when it can use tools", () => {
  const catalog = { version: 1, supportsTools: true, inputModalities: ["text", "image"] };
  const { config } = readAgentModel(router(catalog), sources, unasked);
  expect(config).toMatchObject({ model: "vendor/m", apiKey: "key", provider: "openrouter", supportsImageInput: true });
  const missing = { missing: "config.catalog.agentRequiresTools" };
  // No catalog entry, an entry of another version and a deprecated model are refused with the same
  // reason.
  expect(readAgentModel(router(), sources, unasked)).toEqual(missing);
  expect(readAgentModel(router({ ...catalog, version: 2 }), sources, unasked)).toEqual(missing);
  expect(readAgentModel(router({ ...catalog, providerStatus: "deprecated" }), sources, unasked)).toEqual(missing);
});

test("what keeps the agent without a model is told", () => {
  expect(readAgentModel(DEFAULT_AI_CONFIG, sources, unasked)).toEqual({ missing: "agent.pi.notConfigured" });
  // While the sources are loading it is too early to call a model missing, so neither a config nor
  // a reason is given.
  expect(readAgentModel(DEFAULT_AI_CONFIG, { ...sources, status: "loading" }, unasked)).toEqual({});
});

test("whoever chose the plan and isn't signed in is told to sign in, whatever is known of its models", () => {
  vi.stubGlobal("window", { lumavane: { managedModels: {} } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const config = { ...DEFAULT_AI_CONFIG, credentialModes: { ...DEFAULT_AI_CONFIG.credentialModes, agent: "lumavane" } };
  const catalog = { status: "error", models: [], fetchedAt: 0 } as const;
  const read = (isSignedOut: boolean) => readAgentModel(config as AiConfig, sources, unasked, catalog, isSignedOut);
  const missing = "config.credentialMode.accountRequired";
  // The catalog has failed to load in both reads, yet the signed-out user is told about the
  // account and not about that failure.
  expect([read(true), missingModelTab(missing)]).toEqual([{ missing }, "account"]);
  expect(read(false)).toEqual({ missing: "config.managed.fetchFailed" });
});

test("a model of the user's subscription drives the agent while he is signed in, and no other takes its place", () => {
  const selections = { agent: { source: "chatgpt", modelId: "m" } } as const;
  const chosen = { ...sources, preferences: { version: 1, selections } } as const;
  const models = [{ id: "m", name: "M", supportsImageInput: true }];
  const read = (chatgpt: ChatGptState) => readAgentModel(router(), chosen, chatgpt);
  expect(read(unasked)).toEqual({});
  expect(read({ status: { state: "signed-in" }, models })).toEqual({ config: { source: "chatgpt", model: "m" } });
  // Being signed in isn't enough: the chosen id has to be among the models.
  const missing = { missing: "aiSources.sourceNotReady" };
  expect(read({ status: { state: "signed-in" }, models: [] })).toEqual(missing);
  expect(read({ status: { state: "signed-out" }, models })).toEqual(missing);
});

test("whoever is asked to unlock his subscription and chooses his own key instead doesn't wait for the question", async () => {
  // It never settles, like a question that the user leaves open, so loadAgentModel can't finish by
  // waiting for it.
  const getStatus = vi.fn(() => new Promise(() => {}));
  vi.stubGlobal("window", { lumavane: { chatgpt: { getStatus, onStatusChanged: () => () => {} } } });
  // The stores outlive a test, so their states are kept here and put back at the end, whether it
  // passes or fails.
  const before = [useAiSourceStore.getState(), useAiConfigStore.getState()] as const;
  onTestFinished(() => {
    vi.unstubAllGlobals();
    useAiSourceStore.setState(before[0]);
    useAiConfigStore.setState(before[1]);
  });
  const selections = { agent: { source: "chatgpt", modelId: "m" } } as const;
  useAiSourceStore.setState({ ...sources, preferences: { version: 1, selections } });
  useAiConfigStore.setState({ config: router({ version: 1, supportsTools: true }) });
  const loaded = loadAgentModel();
  // The choice has to change while the question is open. Changed sooner, the source might not be
  // asked, and the test would prove nothing.
  await vi.waitFor(() => expect(getStatus).toHaveBeenCalled());
  useAiSourceStore.setState({ preferences: NO_AI_SOURCES });
  expect((await loaded).config).toMatchObject({ model: "vendor/m" });
});

// A think block, a title label, quotes, the final stop and doubled spaces go; marks alone leave
// null; 31 characters become 30 and an ellipsis.
test.each([
  ["<think>which?\n</think>\n\nTitle: 「Night  train」.", "Night train"],
  ["画布标题：雨夜车站。", "雨夜车站"],
  ["**", null],
  ["x".repeat(31), `${"x".repeat(30)}…`],
])("the answer %j names a canvas %j", (answer, title) => {
  expect(cleanGeneratedTitle(answer)).toBe(title);
});
