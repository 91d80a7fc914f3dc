/*
 * Translates between the app's chat messages and Gemini's content format, in both directions. On
 * the way out, system messages are gathered into one instruction and the others become contents
 * with parts. On the way back, the parts of the candidates are read as text, tool calls or inline
 * media. streamGeminiContent ties the return path together for streamed answers, while the smaller
 * readers also serve other modules that ask for pictures or sound.
 */
import { randomId } from "../../lib/ids.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { assertGeminiPayload, failedAnswer, RequestError } from "../shared/errors.ts";
import { list, parseJson, record, textOf } from "../shared/json.ts";
import { openStream } from "../shared/open-stream.ts";
import { readAnswer } from "./answer.ts";
import {
  type ChatMessage,
  isSpoken,
  type MessageContent,
  type OnDelta,
  type TextResult,
  type ToolCall,
} from "./messages.ts";
import { geminiContentUrl, geminiHeaders } from "./service-urls.ts";

/** A picture in the words of this interface: its bytes, or an address to fetch it from. */
export function geminiImagePart(url: string): Record<string, unknown> {
  // Only the part up to the first comma is matched, so the pattern doesn't run over the long
  // payload. Without a comma the head is empty and the URL is passed on as an address.
  const head = url.slice(0, url.indexOf(",") + 1);
  // From "data:image/webp;base64,AAAA" come the type image/webp and the data AAAA. A data URL that
  // isn't base64 doesn't match.
  const inline = /^data:([^;,]*)[^,]*;base64,$/i.exec(head);
  return inline
    ? { inlineData: { mimeType: inline[1] || "image/png", data: url.slice(head.length) } }
    : { fileData: { fileUri: url, mimeType: "image/png" } };
}

const partsOf = (content: MessageContent): unknown[] =>
  typeof content === "string"
    ? [{ text: content }]
    : content.map((part) => (part.type === "text" ? { text: part.text } : geminiImagePart(part.image_url.url)));

/**
 * Used for system messages, whose instruction is a single text: a picture there is reduced to its
 * URL on a line of its own.
 */
const plainText = (content: MessageContent): string =>
  typeof content === "string"
    ? content
    : content.map((part) => (part.type === "text" ? part.text : part.image_url.url)).join("\n");

function contentOf(message: ChatMessage, messages: readonly ChatMessage[]): unknown {
  // A message with a type is an earlier tool call by the model. Its signature, if it had one, goes
  // back beside the functionCall, not inside it.
  if ("type" in message) {
    const { call_id: id, name, thoughtSignature } = message;
    const part = { functionCall: { id, name, args: record(parseJson(message.arguments)) } };
    return { role: "model", parts: [thoughtSignature ? { ...part, thoughtSignature } : part] };
  }
  if (message.role === "tool") {
    // A tool's result carries just the id of its call, while this format also wants the function's
    // name, so the name is looked up in the whole conversation.
    const call = messages.find((other) => "type" in other && other.call_id === message.tool_call_id);
    const name = call && "name" in call ? call.name : "tool_result";
    // A result that parses as JSON is sent as structured data; when parsing yields null or
    // undefined, the raw text is sent instead.
    const response = { result: parseJson(message.content) ?? message.content };
    return { role: "user", parts: [{ functionResponse: { id: message.tool_call_id, name, response } }] };
  }
  return { role: message.role === "assistant" ? "model" : "user", parts: partsOf(message.content) };
}

export function buildGeminiRequest(
  config: AiConfig,
  messages: readonly ChatMessage[],
  extra: Record<string, unknown> = {},
): Record<string, unknown> {
  const isSystem = (message: ChatMessage) => isSpoken(message) && message.role === "system";
  // The configured prompt comes first, then system messages in their order; blank ones drop out
  // before joining, so no empty paragraphs arise.
  const system = [
    config.systemPrompt.trim(),
    ...messages.filter(isSpoken).flatMap((message) => (isSystem(message) ? [plainText(message.content)] : [])),
  ]
    .filter(Boolean)
    .join("\n\n");
  // Extra fields are spread last and would replace contents or the instruction if they had the
  // same name.
  return {
    ...(system ? { systemInstruction: { parts: [{ text: system }] } } : {}),
    contents: messages.filter((message) => !isSystem(message)).map((message) => contentOf(message, messages)),
    ...extra,
  };
}

/** The parts of all candidates, where this interface keeps whatever it made. */
export const geminiParts = (answer: unknown): Record<string, unknown>[] =>
  list(record(answer).candidates).flatMap((candidate) => list(record(record(candidate).content).parts).map(record));

/** Why a candidate ended without what was asked for, as far as the service says. */
export function refusalOf(answer: unknown): string {
  // Only the first candidate is asked. A written message wins over the bare reason, and STOP, the
  // normal end, gives an empty string.
  const { finishReason, finishMessage } = record(list(record(answer).candidates)[0]);
  return textOf(finishMessage) || (finishReason === "STOP" ? "" : textOf(finishReason));
}

export const rejected = (reason: string): RequestError =>
  new RequestError(translate("apiErrors.geminiRejected", { reason }));

/** A medium inside an answer; both spellings are in use. */
export function inlineMedia(part: Record<string, unknown>): { mimeType: string; data: string } | undefined {
  const inline = record(part.inlineData ?? part.inline_data);
  const data = textOf(inline.data);
  return data ? { mimeType: textOf(inline.mimeType ?? inline.mime_type), data } : undefined;
}

/**
 * A part without a usable function name is no call. The arguments become JSON text, with an empty
 * object when there are none.
 */
function toolCall(part: Record<string, unknown>): ToolCall | undefined {
  const { id, name, args } = record(part.functionCall);
  if (typeof name !== "string" || !name) return undefined;
  const signature = part.thoughtSignature ?? part.thought_signature;
  // A call that came without an id gets a random one, because the later tool result finds its call
  // by that id.
  return {
    id: typeof id === "string" && id ? id : randomId(),
    type: "function",
    function: { name, arguments: JSON.stringify(args ?? {}) },
    ...(typeof signature === "string" ? { thoughtSignature: signature } : {}),
  };
}

export async function streamGeminiContent(
  config: AiConfig,
  body: Record<string, unknown>,
  onDelta: OnDelta,
  { signal }: { signal?: AbortSignal } = {},
): Promise<TextResult> {
  const url = geminiContentUrl(config.baseUrl, config.model, "streamGenerateContent");
  // With alt=sse the service sends server-sent events, which readAnswer takes apart as they
  // arrive.
  const response = await openStream(`${url}?alt=sse`, {
    headers: geminiHeaders(config.apiKey),
    body: JSON.stringify(body),
    signal,
  });
  if (!response.ok) throw await failedAnswer(response);
  let content = "";
  let refusal = "";
  const toolCalls: ToolCall[] = [];
  for await (const chunks of readAnswer(response)) {
    for (const chunk of chunks) {
      assertGeminiPayload(chunk);
      // The first reason given is kept, but it isn't thrown yet, since text or calls may stand in
      // the same or another chunk.
      refusal ||= refusalOf(chunk);
      for (const part of geminiParts(chunk)) {
        const call = toolCall(part);
        if (call) toolCalls.push(call);
        // Thoughts and empty texts are left out of the content, so the listener isn't called for
        // them.
        if (typeof part.text !== "string" || !part.text || part.thought === true) continue;
        content += part.text;
        onDelta(content);
      }
    }
  }
  // A reason such as MAX_TOKENS after some text doesn't discard that text. It becomes an error
  // only when neither text nor a tool call came.
  if (refusal && !content && toolCalls.length === 0) throw rejected(refusal);
  return { content, toolCalls };
}
