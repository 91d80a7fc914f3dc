/*
 * Pins down how failures become sentences for the user and how a byte stream is cut into events.
 * One table sends the same error through the general and the film normalizer, so that their
 * differences stand side by side. The other tests follow code and status through nested errors,
 * and feed one stream in pieces of several sizes.
 */
import { AxiosError, AxiosHeaders, CanceledError } from "axios";
import { expect, test } from "vitest";
import { translate } from "../../ui/i18n/runtime.ts";
import { normalizeRequestError, normalizeVideoRequestError, RequestError, toRequestError } from "./errors.ts";
import { readEventStream } from "./event-stream.ts";

/**
 * The normalizers look into the response: a message in its body comes first, and the status
 * decides only when the body has none.
 */
const answered = (status: number, data: unknown) => {
  const headers = new AxiosHeaders();
  const response = { status, data, statusText: "", headers, config: { headers } };
  return new AxiosError(
    `Request failed with status code ${status}`,
    "ERR_BAD_RESPONSE",
    undefined,
    undefined,
    response,
  );
};
const text = translate;

// The columns are title, error, expected sentence and the sentence for films. An undefined in the
// last one falls back to the third through the default parameter. Only the empty body differs:
// status 500 has its own text in general, but is appended to the fallback for films.
test.each([
  ["no answer", new AxiosError("Network Error", "ERR_NETWORK"), text("apiErrors.requestFailed"), undefined],
  ["an answer that broke off", new TypeError("network error"), text("apiErrors.requestFailed"), undefined],
  ["a message in a body", answered(500, { error: { message: "busy" } }), "busy", "busy"],
  ["a message in a text", answered(400, '{"msg":"bad size"}'), "bad size", "bad size"],
  ["a lost key", answered(403, ""), text("apiErrors.authenticationFailed"), text("apiErrors.authenticationFailed")],
  ["an empty body", answered(500, ""), text("apiErrors.httpFailed", { status: 500 }), "fallback（500）"],
  ["a stopped request", new CanceledError(), text("apiErrors.requestCanceled"), text("apiErrors.requestCanceled")],
  ["an error of our own", new Error("too wide"), "too wide", "too wide"],
  ["anything else", "odd", "fallback", "fallback"],
])("%s reads as one sentence", (_, error, expected, forFilms = expected) => {
  expect(normalizeRequestError(error, "fallback")).toBe(expected);
  expect(normalizeVideoRequestError(error, "fallback")).toBe(forFilms);
});

test("what failed stays known through every layer", () => {
  // The inner error takes 429 and its code from the client's error, the outer one takes both from
  // the inner. The message survives too, so "other" must not appear.
  const inner = toRequestError(answered(429, ""), "fallback");
  const outer = toRequestError(inner, "other");
  expect(outer).toMatchObject({ message: inner.message, status: 429, code: "ERR_BAD_RESPONSE", cause: inner });
  const stop = new AbortController();
  stop.abort("enough");
  // The text "enough" doesn't look like a cancellation; only the aborted signal makes it one.
  expect(toRequestError("enough", "fallback", stop.signal)).toMatchObject({ code: "ERR_CANCELED" });
  expect(new RequestError("x", { status: 404 }).status).toBe(404);
});

test("events are joined across pieces, whatever breaks the lines", async () => {
  // The stream mixes both kinds of line break, a comment, JSON spread over two data lines, a
  // missing space after the colon, and a last event that no blank line ends.
  const bytes = new TextEncoder().encode(
    ': hello\r\n\r\ndata: {"a":\r\ndata: "é"}\r\n\r\nevent: x\ndata:{"b":1}\n\ndata: [DONE]\n\ndata: {"c":2}',
  );
  // Size 1 cuts through the two bytes of "é" and through each blank line; size 1000 delivers
  // everything at once.
  for (const size of [1, 7, 1000]) {
    const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, at) =>
      bytes.slice(at * size, (at + 1) * size),
    );
    const events: unknown[] = [];
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        for (const piece of pieces) controller.enqueue(piece);
        controller.close();
      },
    });
    for await (const batch of readEventStream(body)) events.push(...batch);
    expect(events).toEqual([{ a: "é" }, { b: 1 }, { c: 2 }]);
  }
});
