import type { AxiosError } from "axios";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { bearer, sendRequest } from "../shared/http.ts";
import { standInUser } from "../shared/stand-ins.ts";
import { requestImageQuestion } from "./request-text.ts";

// The expected messages below are English sentences, so the language has to be set before any
// request fails.
beforeAll(() => setUiLanguage("en-US"));
afterAll(() => setUiLanguage("zh-CN"));

const HI = [{ role: "user", content: "Hi" }] as const;
const TEXT = { name: "gpt-5.5", capability: "text" } as const;

test("a question goes to the provider with the user's key, and the answer grows", async () => {
  // The spaces around the key and the system prompt are deliberate: the request below must carry
  // `Bearer text-1` and `Be brief` without them.
  const user = standInUser("text-1", { apiKey: " text-1 " });
  const heard: string[] = [];
  const answer = await requestImageQuestion(user.config(TEXT, { systemPrompt: " Be brief " }), HI, (text) =>
    heard.push(text),
  );
  expect(answer).toContain("You asked: Hi");
  // More than two calls show that the answer came in pieces. Each call carries the whole text so
  // far, so the last one must equal the returned answer.
  expect(heard.length).toBeGreaterThan(2);
  expect(heard.at(-1)).toBe(answer);
  const requests = await user.requests();
  expect(requests).toHaveLength(1);
  expect(requests[0]).toMatchObject({
    method: "POST",
    path: "/v1/responses",
    headers: { authorization: "Bearer text-1" },
    body: { model: "gpt-5.5", stream: true, input: [{ role: "system", content: "Be brief" }, { role: "user" }] },
  });
  // An effort of `auto` leaves `reasoning` undefined, and JSON drops undefined fields, so the
  // service must not see the name at all.
  expect(requests[0]?.body).not.toHaveProperty("reasoning");
});

test("each service is asked at its own address in its own words", async () => {
  const url = standInUser("").url;
  const deepseek = standInUser("text-2", { provider: "deepseek", baseUrl: `${url}/v1` });
  expect(await requestImageQuestion(deepseek.config(TEXT), HI, () => {})).toContain("You asked: Hi");
  // The base URL ends in `/v1`, yet the path for this provider must come out without it.
  expect(await deepseek.requests()).toMatchObject([{ path: "/chat/completions", body: { stream: true } }]);

  const gemini = standInUser("text-3", { apiFormat: "gemini" });
  const question = [
    { role: "user", content: [{ type: "image_url", image_url: { url: "data:image/png;base64,AAAA" } }] },
  ] as const;
  // `as const` makes the arrays readonly, so the copies give the content a mutable array again.
  const messages = question.map((message) => ({ ...message, content: [...message.content] }));
  // The model's name already starts with `models/`; the path checked below must hold that prefix
  // once, not twice.
  expect(await requestImageQuestion(gemini.config({ ...TEXT, name: "models/gemini-3" }), messages, () => {})).toBe(
    "This is a stand-in.",
  );
  expect(await gemini.requests()).toMatchObject([
    {
      path: "/v1beta/models/gemini-3:streamGenerateContent",
      query: { alt: "sse" },
      body: { contents: [{ role: "user", parts: [{ inlineData: { mimeType: "image/png", data: "AAAA" } }] }] },
    },
  ]);

  const router = standInUser("text-4", { provider: "openrouter" });
  // Only the request that went out matters here, so a failure of the answer is swallowed.
  await requestImageQuestion(router.config(TEXT), messages, () => {}).catch(() => {});
  // The picture is left out, because images are sent in this form only when the model's catalog
  // entry lists them as input. The message stays, with empty content.
  expect((await router.requests())[0]?.body.messages[0].content).toEqual([]);
});

const stream = { "content-type": "text/event-stream" };
// Each row holds a reply of the service and the one sentence the user should read for it.
test.each([
  [
    "an error inside a stream",
    { headers: stream, body: ['data: {"type":"error","code":"x","message":"too long"}'] },
    "too long",
  ],
  [
    "an error with an empty body",
    { status: 404 },
    "The endpoint was not found (404). Check the Base URL and selected model.",
  ],
  ["an answer without a word", { headers: stream, body: ["data: [DONE]"] }, "No content returned"],
  ["an error with a message", { status: 500, body: { error: { message: "overloaded" } } }, "overloaded"],
  [
    "an error page",
    { status: 500, headers: { "content-type": "text/html" }, body: "<!doctype html><title>x</title><h1>Bad  day</h1>" },
    "The service returned an HTML error page (x Bad day)",
  ],
])("%s reads as one sentence", async (name, reply, message) => {
  const user = standInUser(`text-${name.replaceAll(" ", "-")}`);
  await user.answerNext(reply);
  // Where the newer interface is missing, the older one is tried.
  await user.answerNext(reply);
  // Only the 404 row uses both replies: the older form is missing too, so the first error is the
  // one reported. The other rows fail on their first request.
  await expect(requestImageQuestion(user.config(TEXT), HI, () => {})).rejects.toMatchObject({ message });
});

test("a key that a service repeats is struck out of its words, wherever they come from", async () => {
  // The plus sign is there on purpose: it has a meaning in regular expressions and becomes `%2B`
  // in encoded text, so the key must be found in both spellings.
  const user = standInUser("sk-live-1+2");
  const said = { error: { message: "Incorrect API key provided: sk-live-1+2 (sk-live-1%2B2)" } };
  // The same words arrive with an error status, as a plain JSON body without one, and as an event
  // in a stream.
  for (const reply of [
    { status: 401, body: said },
    { body: said },
    { headers: stream, body: [`data: ${JSON.stringify(said)}`] },
  ]) {
    await user.answerNext(reply);
    const failure = await requestImageQuestion(user.config(TEXT), HI, () => {}).catch((error: unknown) => error);
    expect(failure).toMatchObject({ message: "Incorrect API key provided: [redacted] ([redacted])" });
  }
  // One layer down, `sendRequest` must already have cleaned the response data it attaches to its
  // error, so that whoever reads `response.data` directly doesn't meet the key either.
  await user.answerNext({ status: 401, body: said });
  const request = { method: "post", url: user.url, headers: bearer("sk-live-1+2"), data: {} };
  const error = await sendRequest(request).catch(({ response }: AxiosError) => response?.data);
  expect(error).toEqual({ error: { message: "Incorrect API key provided: [redacted] ([redacted])" } });
});

test("plain JSON and a lone closing event are answers too", async () => {
  const user = standInUser("text-5");
  await user.answerNext({ body: { output: [{ type: "message", content: [{ text: "plain" }] }] } });
  expect(await requestImageQuestion(user.config(TEXT), HI, () => {})).toBe("plain");
  // Indented JSON spans several lines and is labelled as plain text here, so neither the content
  // type nor a line-by-line reading gives it away.
  const unnamed = JSON.stringify({ output: [{ type: "message", content: [{ text: "unnamed" }] }] }, null, 2);
  await user.answerNext({ headers: { "content-type": "text/plain" }, body: unnamed });
  expect(await requestImageQuestion(user.config(TEXT), HI, () => {})).toBe("unnamed");
  // One event in two `data:` lines, which are joined before parsing. It arrives in two chunks,
  // mixes in a CRLF and ends without the blank line that normally closes an event.
  await user.answerNext({
    headers: stream,
    body: ['data: {"type":"response.output_text.done",\r\n', 'data: "text":"done"}'],
  });
  expect(await requestImageQuestion(user.config(TEXT), HI, () => {})).toBe("done");
});

test("a provider that knows only the older form of conversations is asked in it, at once from then on", async () => {
  const { url } = standInUser("");
  const user = standInUser("text-older", { baseUrl: `${url}/v1/` });
  // Only one 404 is queued: the first question meets it and falls back, and the second must not
  // try the newer path again. That makes three requests for two questions.
  await user.answerNext({ status: 404, body: { error: { message: "Invalid URL (POST /v1/responses)" } } });
  for (let asked = 0; asked < 2; asked += 1) {
    expect(await requestImageQuestion(user.config(TEXT), HI, () => {})).toContain("You asked: Hi");
  }
  const paths = (await user.requests()).map(({ path }) => path);
  expect(paths).toEqual(["/v1/responses", "/v1/chat/completions", "/v1/chat/completions"]);
});

test("a whole text at the end of a stream doesn't come on top of its pieces", async () => {
  const user = standInUser("text-9", { provider: "minimax-cn" });
  // The last chunk repeats the whole text as a `message`. Appended to the pieces, it would give
  // "Good dayGood day".
  const chunks = [{ delta: { content: "Good " } }, { delta: { content: "day" } }, { message: { content: "Good day" } }];
  await user.answerNext({
    headers: stream,
    body: chunks.map((choice) => `data: ${JSON.stringify({ choices: [choice] })}\n\n`),
  });
  expect(await requestImageQuestion(user.config(TEXT), HI, () => {})).toBe("Good day");
});

test("a connection that the system gives up, after the network has changed, ends the question", async () => {
  const user = standInUser("text-lost");
  await user.answerNext({ lost: "silent" });
  const sent = vi.spyOn(XMLHttpRequest.prototype, "send");
  const answer = requestImageQuestion(user.config(TEXT), HI, () => {});
  // The event below needs a request that is already under way, so the test waits until the service
  // has seen it.
  await vi.waitFor(async () => expect(await user.requests()).toHaveLength(1));
  // `mock.contexts` holds the `this` of each call to `send`, which is how the test gets hold of
  // the request object and can raise the timeout on it.
  (sent.mock.contexts.at(-1) as XMLHttpRequest).dispatchEvent(new ProgressEvent("timeout"));
  sent.mockRestore();
  await expect(answer).rejects.toThrow("Request failed");
});

test("a stopped request says so, and an unreachable service fails with its cause", async () => {
  const user = standInUser("text-6");
  const stop = new AbortController();
  const piece = 'data: {"type":"response.output_text.delta","delta":"on "}\n\n';
  // So many pieces keep the stream from being over when the first one triggers the abort. The
  // error must have the general wording, not the reason "enough" given to `abort`.
  await user.answerNext({ headers: stream, body: Array(1000).fill(piece) });
  const asked = requestImageQuestion(user.config(TEXT), HI, () => stop.abort("enough"), { signal: stop.signal });
  await expect(asked).rejects.toMatchObject({ message: "Request canceled", code: "ERR_CANCELED" });

  // A loopback address where nothing is expected to listen, so the connection itself fails and
  // there is no status to report.
  const nowhere = standInUser("text-7", { baseUrl: "http://127.0.0.1:9" });
  const failed = requestImageQuestion(nowhere.config(TEXT), HI, () => {});
  await expect(failed).rejects.toMatchObject({ message: "Request failed", code: "ERR_NETWORK" });
});

test.each([
  ["the newer interface", {}],
  ["chat completions", { provider: "moonshot" }],
  ["Gemini", { apiFormat: "gemini" }],
] as const)("a question through %s is never sent again by the browser", async (name, channel) => {
  const user = standInUser(`text-cut-${name}`, channel);
  // The second question goes out on the connection of the first.
  const [opening, text] = [{ headers: { connection: "keep-alive" } }, { content: { parts: [{ text: "one" }] } }];
  const message = { content: "one" };
  // One body answers in the shapes of all three interfaces at once, and each reader picks out its
  // own field, so the rows can share it.
  await user.answerNext({ ...opening, body: { output_text: "one", choices: [{ message }], candidates: [text] } });
  await user.answerNext({ lost: "late" });
  expect(await requestImageQuestion(user.config(TEXT), HI, () => {})).toBe("one");
  const cut = requestImageQuestion(user.config(TEXT), HI, () => {});
  await expect(cut).rejects.toMatchObject({ message: "Request failed", code: "ERR_NETWORK" });
  // Two questions, two requests: a silent repeat of the cut one would show up as a third.
  expect(await user.requests()).toHaveLength(2);
});

test("nothing is asked with the user's own key when he chose the product's models", async () => {
  const user = standInUser("text-8");
  const config = user.config(TEXT);
  // Only the mode for `text` changes; the agent's mode stays as it was, which the question with
  // `capability: "agent"` relies on.
  const managed = { ...config, credentialModes: { ...config.credentialModes, text: "lumavane" as const } };
  const listModels = () => Promise.reject(new Error("signed_out"));
  vi.stubGlobal("lumavane", { managedModels: { listModels } });
  await expect(requestImageQuestion(managed, HI, () => {})).rejects.toThrow("Sign in to use the credits");
  // The refusal must come before anything is sent; falling back to the user's own key would leave
  // a request here.
  expect(await user.requests()).toEqual([]);
  expect(await requestImageQuestion(managed, HI, () => {}, { capability: "agent" })).toContain("You asked");
  // Without the program there is no plan, and his own keys hold.
  vi.unstubAllGlobals();
  expect(await requestImageQuestion(managed, HI, () => {})).toContain("You asked");
});
