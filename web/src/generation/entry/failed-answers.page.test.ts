import { expect, test } from "vitest";
import type { ModelCapability } from "../../types/ai-config.ts";
import { taskUser } from "../adapters/task-user.ts";
import type { ChannelInput } from "../config/channels.ts";
import { standInUser } from "../shared/stand-ins.ts";
import { isNetworkFailure } from "../tasks/errors.ts";
import { fetchChannelModels } from "./list-models.ts";
import { requestAudioGeneration } from "./request-audio.ts";
import { requestGeneration } from "./request-images.ts";
import { requestImageQuestion } from "./request-text.ts";

const SAID = "Your credit is used up";
/**
 * The four shapes carry one message: an error object, an error text, and a code beside message or
 * msg.
 */
const BODIES = [{ error: { message: SAID } }, { error: SAID }, { code: 402, message: SAID }, { code: 402, msg: SAID }];
const text = (config: Parameters<typeof requestImageQuestion>[0]) =>
  requestImageQuestion(config, [{ role: "user", content: "Hi" }], () => {});
const image = (config: Parameters<typeof requestGeneration>[0]) => requestGeneration(config, "a cat");
const sound = (config: Parameters<typeof requestAudioGeneration>[0]) => requestAudioGeneration(config, "hello");
/**
 * Takes the channel out of the configuration, so that listing models can be called like the other
 * requests.
 */
const models = ({ channels: [channel] }: Parameters<typeof requestGeneration>[0]) =>
  fetchChannelModels(channel as NonNullable<typeof channel>);

// The request functions want different configurations; never as the parameter lets them share one
// table, and the call below casts to match.
test.each<[string, ModelCapability, (config: never) => Promise<unknown>, ChannelInput]>([
  ["gpt-5.5", "text", text, {}],
  ["kimi-k3", "text", text, { provider: "moonshot" }],
  ["gemini-3", "text", text, { apiFormat: "gemini" }],
  ["gpt-image-2", "image", image, {}],
  ["gemini-3-image", "image", image, { apiFormat: "gemini" }],
  ["image-01", "image", image, { provider: "minimax-cn" }],
  ["gpt-4o-mini-tts", "audio", sound, {}],
  ["gemini-3-tts", "audio", sound, { apiFormat: "gemini" }],
  ["speech-2.8-hd", "audio", sound, { provider: "minimax-cn" }],
  ["any", "text", models, {}],
  ["any", "image", models, { apiFormat: "gemini" }],
])("an error in an answer that says 200 reaches the user of %s (%s)", async (name, capability, ask, channel) => {
  // The capability is part of the label because two rows share the name any.
  const user = standInUser(`failed-${name}-${capability}`, channel);
  for (const body of BODIES) {
    // The answer has to be in place before the request is made, and each turn of the loop needs
    // its own.
    await user.answerNext({ body });
    // A request that wrongly succeeds gives its result here instead of a message, and the
    // comparison fails.
    const failure = await ask(user.config({ name, capability }) as never).catch((error: Error) => error.message);
    // A soft check lets the loop go on, so one run shows each body that fails, named by its JSON.
    expect.soft(failure, JSON.stringify(body)).toBe(SAID);
  }
});

// The same bodies for work that is ordered as a task, with one model for each of five kinds of
// channel.
test.each<[string, Parameters<typeof taskUser>[2]]>([
  ["sora-2", {}],
  ["veo-3.1", { apiFormat: "gemini" }],
  ["hailuo-3.0", { provider: "minimax-cn" }],
  ["cogvideox-3", { provider: "zhipu" }],
  ["kling-3", { provider: "hiapi" }],
])("and when %s is given a task", async (name, channel) => {
  const user = taskUser(`failed-task-${name}`, name, channel);
  for (const body of BODIES) {
    await user.answerNext({ body });
    const failure = await user.submit().catch((error: Error) => error.message);
    expect.soft(failure, JSON.stringify(body)).toBe(SAID);
  }
});

test("a page where one signs in to the network is no answer: a task is asked for again, an order has failed", async () => {
  const page = { headers: { "content-type": "text/html" }, body: "<!doctype html><title>Wi-Fi</title><p>Sign in" };
  const films = taskUser("portal-film", "sora-2", {});
  await films.answerNext(page);
  // Asking after a task that already exists counts as a network failure, so the film isn't given
  // up for lost.
  const lost = await films.query("film-1").catch((error: unknown) => error);
  expect([isNetworkFailure(lost), String(lost)]).toEqual([true, expect.stringContaining("Sign in")]);
  await films.answerNext(page);
  // The same page in answer to a new order is a plain failure, though its words are still shown.
  const refused = await films.submit().catch((error: unknown) => error);
  expect([isNetworkFailure(refused), String(refused)]).toEqual([false, expect.stringContaining("Sign in")]);
  const asking = standInUser("portal-text");
  await asking.answerNext(page);
  await expect(text(asking.config({ name: "gpt-5.5", capability: "text" }))).rejects.toThrow("Sign in");
  // The header still says HTML, but the body is a stream of events and is read as one. The body
  // decides, not the content type.
  await asking.answerNext({ ...page, body: 'data: {"type":"response.output_text.delta","delta":"Hello"}\n\n' });
  expect(await text(asking.config({ name: "gpt-5.5", capability: "text" }))).toBe("Hello");
});

test("Gemini's own words tell why there is no picture, its reason why there is no text, and a draft is none", async () => {
  const user = standInUser("gemini-refusal", { apiFormat: "gemini" });
  const draw = () => image(user.config({ name: "gemini-3-image", capability: "image" }));
  await user.answerNext({ body: { candidates: [{ content: { parts: [{ text: "I can't draw that." }] } }] } });
  await expect(draw()).rejects.toThrow("I can't draw that.");
  const inlineData = (data: string) => ({ mimeType: "image/png", data });
  // The first part is marked as a thought, so its picture is a draft and only BBBB may come out.
  const parts = [{ thought: true, inlineData: inlineData("AAAA") }, { inlineData: inlineData("BBBB") }];
  await user.answerNext({ body: { candidates: [{ content: { parts } }] } });
  expect((await draw()).map(({ dataUrl }) => dataUrl)).toEqual(["data:image/png;base64,BBBB"]);
  // No content at all: the finish reason is the one thing left to tell the user, for pictures and
  // for text alike.
  const body = { candidates: [{ finishReason: "SAFETY" }] };
  await user.answerNext({ body });
  await expect(draw()).rejects.toThrow("SAFETY");
  await user.answerNext({ body });
  await expect(text(user.config({ name: "gemini-3", capability: "text" }))).rejects.toThrow("SAFETY");
});
