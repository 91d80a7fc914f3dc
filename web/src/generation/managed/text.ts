import type { AiConfig } from "../../types/ai-config.ts";
import { type ChatMessage, isSpoken } from "../protocols/messages.ts";
import { list, record } from "../shared/json.ts";
import { askManaged } from "./client.ts";
import { pickManagedModel } from "./models.ts";

const hasPictures = (message: ChatMessage) =>
  isSpoken(message) && typeof message.content !== "string" && message.content.some(({ type }) => type === "image_url");

/** Asks a text model of the plan. The answer comes whole. */
export async function askManagedText(
  config: AiConfig,
  messages: readonly ChatMessage[],
  signal?: AbortSignal,
): Promise<string> {
  const { id: model } = await pickManagedModel(config, "text");
  const answer = await askManaged({
    path: "/v1/chat/completions",
    body: { model, messages, stream: false },
    // A text may be small only; with pictures it is as large as a picture.
    timeoutClass: messages.some(hasPictures) ? "image" : "text",
    signal,
  });
  const { content } = record(record(list(record(answer).choices)[0]).message);
  if (typeof content === "string") return content.trim();
  return list(content)
    .map((part) => record(part).text)
    .filter((text) => typeof text === "string")
    .join("")
    .trim();
}
