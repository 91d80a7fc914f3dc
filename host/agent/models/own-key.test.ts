/*
 * Checks how the settings of a model become requests, against one local server and one
 * `AgentModels` that the tests share. `planScenes` lines up the server's answers for an API key,
 * and each request is kept in `standIns.requests`. That list grows from test to test, so a test
 * finds its own requests by key, by the list's earlier length, or as the last entry. The tests at
 * the end cover the reading of configs and the refusals of models behind a sign-in.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type StandIns, startStandIns } from "../../../tests/stand-ins/server.ts";
import { planScenes, type Scene } from "../../../tests/stand-ins/text-model.ts";
import { temporaryHome } from "../sessions/test-agent.ts";
import { parseAgentModelConfig } from "./config.ts";
import { type AgentModels, createAgentModels } from "./resolve.ts";

let standIns: StandIns;
let home: string;
let models: AgentModels;
beforeAll(async () => {
  [standIns, home] = await Promise.all([startStandIns(), temporaryHome()]);
  models = createAgentModels(join(home, "models.json"));
});
afterAll(async () => {
  await standIns.close();
  await rm(home, { recursive: true, force: true });
});

/**
 * Settings that the tests spread first and then override, so a row names only what differs.
 */
const OWN = { model: "gpt-5.5", apiFormat: "openai", agentApiMode: "responses", supportsImageInput: true } as const;
const TOOL = {
  name: "look",
  description: "Looks",
  parameters: { type: "object", properties: { at: { type: "string" } } },
};

// Each row has a key of its own, by which its requests are found again. The deepseek and gemini
// rows keep `agentApiMode: "responses"` and still expect other paths, because the provider and the
// format outweigh it.
test.each([
  ["a-responses-key", {}, "/v1/responses"],
  ["a-chat-key", { agentApiMode: "chat_completions" }, "/v1/chat/completions"],
  ["a-deepseek-key", { provider: "deepseek" }, "/chat/completions"],
  ["a-gemini-key", { apiFormat: "gemini" }, "/v1beta/models/gpt-5.5:streamGenerateContent"],
  // The runtime's own way would run this as a command.
  ["!touch a-file", {}, "/v1/responses"],
] as const)("the service of %s is asked in its own way", async (apiKey, settings, path) => {
  const config = { ...OWN, baseUrl: standIns.url, apiKey, ...settings };
  const [model, runtime] = await Promise.all([models.resolve(config), models.runtime()]);
  // An equal config hashes to the same provider id, so the model registered before is returned,
  // the same object and not a second one.
  expect(await models.resolve({ ...config })).toBe(model);
  const messages = [{ role: "user" as const, content: "Hello", timestamp: 0 }];
  const ask = () => runtime.completeSimple(model, { messages, tools: [TOOL] });
  // Used up in order: the first prompt gets the tool call, the second the 401.
  planScenes(apiKey, [
    { say: "Let me see.", calls: [{ name: "look", args: { at: "it" } }], tokens: 77 },
    { refuse: { status: 401, message: `wrong key ${apiKey}` } },
  ]);
  expect(await ask()).toMatchObject({
    stopReason: "toolUse",
    content: [
      { type: "text", text: "Let me see." },
      { type: "toolCall", name: "look", arguments: { at: "it" } },
    ],
    usage: { input: 77 },
  });
  const { stopReason, errorMessage } = await ask();
  // The server repeats the key in its refusal, and the message must not carry it on. The status in
  // front is optional, as not each of the interfaces puts it there.
  expect({ stopReason, errorMessage }).toEqual({
    stopReason: "error",
    errorMessage: expect.stringMatching(/^(401: )?wrong key \[redacted\]$/),
  });
  const asked = standIns.requests.filter(({ key }) => key === apiKey);
  // Two prompts, two requests: the 401 is neither tried again nor taken as a reason to ask in the
  // older form.
  expect(asked.map((request) => request.path)).toEqual([path, path]);
  expect(asked[0]?.headers["user-agent"]).toBe("lumavane");
});

test("a server that knows only the older form is asked in it, from the second prompt on at once", async () => {
  const config = { ...OWN, baseUrl: standIns.url, apiKey: "an-older-server" };
  const [model, runtime] = await Promise.all([models.resolve(config), models.runtime()]);
  // Plans the scenes, sends one prompt and returns its error or text, followed by the paths asked
  // for it alone.
  const ask = async (...scenes: Scene[]) => {
    planScenes(config.apiKey, scenes);
    // Has to be taken before the prompt, as the requests from this index on are the ones it
    // caused.
    const before = standIns.requests.length;
    const messages = [{ role: "user" as const, content: "Hello", timestamp: 0 }];
    const { content, errorMessage } = await runtime.completeSimple(model, { messages, tools: [TOOL] });
    const asked = standIns.requests.slice(before).map(({ path }) => path);
    return [errorMessage ?? content.map((part) => part.type === "text" && part.text).join(), ...asked];
  };
  const refuse = (status: number, message: string) => ({ refuse: { status, message } });
  const [newer, older] = ["/v1/responses", "/v1/chat/completions"];
  // When neither form is there, the first refusal is shown, since it concerns the form that was
  // configured. Nothing is remembered, so the next prompt starts with the newer form again.
  expect(await ask(refuse(404, "no such model"), refuse(404, "no such path"))).toEqual([
    "404: no such model",
    newer,
    older,
  ]);
  // The older form answers after the 404, and from here on the model stays with it.
  expect(await ask(refuse(404, "no such path"), { say: "Hi" })).toEqual(["Hi", newer, older]);
  expect(await ask({ say: "Again" })).toEqual(["Again", older]);
  // A 401 from the older form is passed on as it is; it doesn't send the model back to the newer
  // one.
  expect(await ask(refuse(401, "wrong key"))).toEqual(["401: wrong key", older]);
});

test("a service is not sent back to thoughts that it hasn't kept", async () => {
  const config = { ...OWN, baseUrl: standIns.url, apiKey: "a-thinking-key" };
  const [model, runtime] = await Promise.all([models.resolve(config), models.runtime()]);
  const nothing = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  // One finished round: a thought with a tool call, then the tool's result under the same id. API,
  // provider and model are those of the resolved model, so the history counts as its own and its
  // thoughts are candidates for sending.
  const answer = (number: number, thought: object) => [
    {
      role: "assistant" as const,
      content: [
        {
          type: "thinking" as const,
          thinking: "",
          thinkingSignature: JSON.stringify({ type: "reasoning", ...thought }),
        },
        { type: "toolCall" as const, id: `call_${number}|fc_${number}`, name: "look", arguments: {} },
      ],
      ...{ api: model.api, provider: model.provider, model: model.id, stopReason: "toolUse" as const, timestamp: 0 },
      usage: { ...nothing, totalTokens: 0, cost: { ...nothing, total: 0 } },
    },
    {
      role: "toolResult" as const,
      toolCallId: `call_${number}|fc_${number}`,
      toolName: "look",
      content: [{ type: "text" as const, text: "seen" }],
      isError: false,
      timestamp: 0,
    },
  ];
  // The first thought has only an id, which the service would have to look up; the second brings
  // its content along in `encrypted_content`.
  const messages = [
    { role: "user" as const, content: "Hello", timestamp: 0 },
    ...answer(1, { id: "rs_1", summary: [] }),
    ...answer(2, { id: "rs_2", summary: [], encrypted_content: "whole" }),
  ];
  // No scene is planned, because only the body of the request matters here.
  await runtime.completeSimple(model, { messages, tools: [TOOL] });
  const body = standIns.requests.at(-1)?.body;
  const { input } = body as { input: { type?: string; id?: string }[] };
  // "rs_1" is left out, and "rs_2" goes along as it can be read without a lookup.
  expect(input.filter(({ type }) => type === "reasoning").map(({ id }) => id)).toEqual(["rs_2"]);
  // A call by its id would be missed its thoughts.
  expect(input.filter(({ type }) => type === "function_call").map(({ id }) => id)).toEqual([undefined, undefined]);
});

// Deepseek needs the field as a service, kimi-k3 because the runtime's catalogue asks for it under
// that model name. With neither reason the field is left out, which reads as undefined.
test.each([
  ["deepseek", "any", [""]],
  ["moonshot", "kimi-k3", [""]],
  ["custom", "any", [undefined]],
] as const)("the answer of another model goes to %s (%s) with the thoughts %j", async (provider, name, thoughts) => {
  const chat = { ...OWN, agentApiMode: "chat_completions", provider, model: name } as const;
  const model = await models.resolve({ ...chat, baseUrl: standIns.url, apiKey: "another-key" });
  const nothing = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  // Another provider and model than the one asked, so the answer in the history is a foreign one
  // and has no thoughts to offer.
  const other = { api: model.api, provider: "other", model: "other", stopReason: "stop" as const, timestamp: 0 };
  const usage = { ...nothing, totalTokens: 0, cost: { ...nothing, total: 0 } };
  const messages = [
    { role: "user" as const, content: "Hello", timestamp: 0 },
    { role: "assistant" as const, content: [{ type: "text" as const, text: "Hi" }], ...other, usage },
    { role: "user" as const, content: "Again", timestamp: 0 },
  ];
  await (await models.runtime()).completeSimple(model, { messages, tools: [TOOL] });
  const sent = standIns.requests.at(-1)?.body as { messages: { role: string; reasoning_content?: string }[] };
  const answers = sent.messages.filter(({ role }) => role === "assistant");
  expect(answers.map((answer) => answer.reasoning_content)).toEqual(thoughts);
});

/**
 * The empty key is valid in a config. Nothing is sent to this address, as the config is only
 * parsed.
 */
const GIVEN = { ...OWN, baseUrl: "https://a.b", apiKey: "" };
const MANAGED = { credentialMode: "lumavane", model: "m", apiFormat: "openai", agentApiMode: "chat_completions" };

// An expected undefined means that parsing throws. The first row shows foreign fields being
// dropped from an own-key config, while the managed form is refused for a single one, here
// `baseUrl`.
test.each([
  [{ ...GIVEN, credentialMode: "byok", supportsReasoning: true }, GIVEN],
  [
    { ...GIVEN, provider: "custom" },
    { ...GIVEN, provider: "custom" },
  ],
  [{ ...GIVEN, provider: "elsewhere" }, undefined],
  [{ ...GIVEN, baseUrl: "" }, undefined],
  [MANAGED, MANAGED],
  [{ ...MANAGED, baseUrl: "https://a.b" }, undefined],
  [{ ...MANAGED, model: "  " }, undefined],
  [
    { source: "chatgpt", model: "m" },
    { source: "chatgpt", model: "m" },
  ],
  [{ source: "chatgpt", model: "m", credentialMode: "byok" }, undefined],
  [null, undefined],
])("%j is read as %j", (raw, config) => {
  if (config) expect(parseAgentModelConfig(raw)).toEqual(config);
  else expect(() => parseAgentModelConfig(raw)).toThrow("invalid_agent_model_config");
});

test("a model behind a sign-in needs its room", async () => {
  // `models` was created without rooms for sign-ins, so each config parses well and then fails in
  // `resolve`. The catch turns the rejection into its message for comparison.
  const outcome = (config: unknown) => models.resolve(parseAgentModelConfig(config)).catch(({ message }) => message);
  expect(await outcome(MANAGED)).toBe("managed_provider_unavailable");
  expect(await outcome({ source: "platform", model: "m" })).toBe("platform_agent_unavailable");
  expect(await outcome({ source: "chatgpt", model: "m" })).toBe("chatgpt_auth_required");
});
