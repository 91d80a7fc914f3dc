/*
 * Talks to the Responses interface and reads its answer, streamed or whole. toResponsesInput
 * prepares the conversation; streamResponses sends a body and reports the growing text through
 * onDelta. Text is gathered from the delta events, while tool calls are taken only from the final
 * payload by readPayload. A plain JSON answer goes through the same readPayload, so both ways end
 * in the same kind of result.
 */
import type { AiConfig } from "../../types/ai-config.ts";
import { buildV1Url } from "../config/model-config.ts";
import { assertResponsesPayload, failedAnswer, providerErrorMessage, RequestError } from "../shared/errors.ts";
import { bearer, JSON_TYPE } from "../shared/http.ts";
import { list, rawText, record } from "../shared/json.ts";
import { openStream } from "../shared/open-stream.ts";
import { isPlainAnswer, readAnswer } from "./answer.ts";
import type { ChatMessage, OnDelta, TextResult, ToolCall } from "./messages.ts";

/** The conversation in the form that the Responses interface takes. */
export const toResponsesInput = (messages: readonly ChatMessage[]): unknown[] =>
  messages.map((message) => {
    // Of the chat messages only a function call has a type, and it already has the form that is
    // wanted.
    if ("type" in message) return message;
    if (message.role === "tool") {
      return { type: "function_call_output", call_id: message.tool_call_id, output: message.content };
    }
    const { role, content } = message;
    if (typeof content === "string") return { role, content };
    const parts = content.map((part) =>
      part.type === "text"
        ? { type: "input_text", text: part.text }
        : { type: "input_image", image_url: part.image_url.url },
    );
    return { role, content: parts };
  });

function readPayload(payload: Record<string, unknown>): TextResult {
  assertResponsesPayload(payload);
  const output = list(payload.output).map(record);
  const spoken = output
    .filter(({ type }) => type === "message")
    .flatMap(({ content }) => list(content).map((part) => rawText(record(part).text)))
    .join("");
  // call_id is preferred because a tool's result refers to it. Empty arguments become "{}" so that
  // they can still be parsed as JSON, and a call without an id or a name is dropped.
  const toolCalls = output
    .filter(({ type }) => type === "function_call")
    .map(
      (item): ToolCall => ({
        id: rawText(item.call_id) || rawText(item.id),
        type: "function",
        function: { name: rawText(item.name), arguments: rawText(item.arguments) || "{}" },
      }),
    )
    .filter((call) => call.id && call.function.name);
  // The ready-made output_text wins; the text pieced together from the messages is used only when
  // that is empty.
  return { content: rawText(payload.output_text) || spoken, toolCalls };
}

export async function streamResponses(
  config: AiConfig,
  body: Record<string, unknown>,
  onDelta: OnDelta,
  { signal }: { signal?: AbortSignal } = {},
): Promise<TextResult> {
  // stream is set after the body is spread, so a value in the body can't switch it off.
  const response = await openStream(buildV1Url(config.baseUrl, "/responses"), {
    headers: { ...bearer(config.apiKey), ...JSON_TYPE, Accept: "text/event-stream" },
    body: JSON.stringify({ ...body, stream: true }),
    signal,
  });
  if (!response.ok) throw await failedAnswer(response);
  if (isPlainAnswer(response)) {
    const result = readPayload(record(await response.json()));
    // Reports the text once, so a listener sees it even though nothing was streamed.
    if (result.content) onDelta(result.content);
    return result;
  }

  let streamed = "";
  let payload: Record<string, unknown> | undefined;
  // Takes the whole text, not a piece: after "Hel" and the delta "lo" it gets "Hello".
  const receive = (value: string) => {
    streamed = value;
    onDelta(streamed);
  };
  for await (const events of readAnswer(response)) {
    let failure = "";
    for (const event of events.map(record)) {
      // The first message of a batch is kept. It is thrown after the loop, so text that came in
      // the same batch is still reported.
      failure ||= providerErrorMessage(event) || (event.type === "error" ? rawText(event.message) : "");
      if (event.type === "response.output_text.delta") receive(streamed + rawText(event.delta));
      else if (event.type === "response.output_text.done") {
        // The done event repeats the text in full, so it counts only if no delta came before it;
        // otherwise the text would be reported twice.
        if (!streamed && rawText(event.text)) receive(rawText(event.text));
      } else if (event.type === "response.completed") payload = record(event.response);
      else if (Array.isArray(event.output)) payload = event;
    }
    if (failure) throw new RequestError(failure);
  }
  // A stream that ends without a final payload still yields its text, but no tool calls.
  if (!payload) return { content: streamed, toolCalls: [] };
  const result = readPayload(payload);
  // Streamed text wins, so the result matches what onDelta last reported.
  return { ...result, content: streamed || result.content };
}
