/*
 * Sends a conversation to a chat completions endpoint and gathers the streamed text. A bad HTTP
 * status is turned into an error from the body's own words; with a good status, every event is
 * still checked for a failure before its text is taken. The text grows in one string, which is
 * both reported on the way and returned at the end.
 */
import type { RouteProvider } from "../../lib/providers.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { RequestError, toldFailure } from "../shared/errors.ts";
import { bearer, JSON_TYPE } from "../shared/http.ts";
import { list, parseJson, rawText, record, textOf } from "../shared/json.ts";
import { openStream } from "../shared/open-stream.ts";
import { readAnswer } from "./answer.ts";
import { type ChatMessage, isSpoken, type OnDelta } from "./messages.ts";
import { compatibleUrl } from "./service-urls.ts";

interface ChatOptions {
  /** Whether the model's entry in its service's catalogue says that it sees pictures. */
  supportsImageInput?: boolean;
  responseFormat?: unknown;
}

/**
 * Works on a copy, so the caller's messages keep their pictures. Content that is a plain string
 * has none to remove.
 */
function withoutImages(message: ChatMessage): ChatMessage {
  if (!isSpoken(message) || typeof message.content === "string") return message;
  return { ...message, content: message.content.filter((part) => part.type !== "image_url") };
}

const failureText = (code: unknown) => `Chat completion failed (${code})`;

function failedAnswer(text: string, status: number): RequestError {
  const { error, base_resp } = record(parseJson(text));
  // The most specific words win: the error's message, then the status message of base_resp, then
  // the raw body, and for an empty body a sentence with the status.
  const message = textOf(record(error).message) || textOf(record(base_resp).status_msg) || text || failureText(status);
  return new RequestError(message, { status });
}

/** A failure can come inside an answer whose status says that all is well. */
function assertPayload(body: Record<string, unknown>): void {
  // A body that has choices and no error isn't searched for a failure.
  const failure = (body.error || !body.choices) && toldFailure(body);
  if (failure) throw new RequestError(failure);
  // A code of zero, or none at all, counts as success here.
  const { status_code: code, status_msg } = record(body.base_resp);
  if (code) throw new RequestError(textOf(status_msg) || failureText(code));
}

/** Asks for a text through the chat completions of a service and answers with the whole of it. */
export async function streamChatCompletions(
  config: AiConfig,
  provider: RouteProvider,
  messages: readonly ChatMessage[],
  onDelta: OnDelta,
  signal?: AbortSignal,
  { supportsImageInput = false, responseFormat }: ChatOptions = {},
): Promise<string> {
  // Pictures are held back only for openrouter, and only when the model isn't known to see them;
  // other providers get the messages untouched.
  const seen = provider === "openrouter" && !supportsImageInput ? messages.map(withoutImages) : messages;
  const response = await openStream(compatibleUrl(provider, config.baseUrl, "/chat/completions"), {
    headers: { ...bearer(config.apiKey), ...JSON_TYPE, Accept: "text/event-stream" },
    body: JSON.stringify({ model: config.model, messages: seen, stream: true, response_format: responseFormat }),
    signal,
  });
  if (!response.ok) throw failedAnswer(await response.text(), response.status);
  let text = "";
  for await (const events of readAnswer(response)) {
    for (const event of events.map(record)) {
      assertPayload(event);
      // Only the first choice is read. A closing message counts only while no text has arrived,
      // otherwise the whole answer would be appended a second time.
      const { delta, message } = record(list(event.choices)[0]);
      // Some services end a stream with the whole text.
      const piece = rawText(record(delta).content) || (text ? "" : rawText(record(message).content));
      if (!piece) continue;
      text += piece;
      // The listener gets the whole text so far, not the new piece: after "Hel" and "lo" it has
      // been given "Hel" and "Hello".
      onDelta(text);
    }
  }
  return text;
}
