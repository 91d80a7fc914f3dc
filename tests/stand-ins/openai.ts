import { fieldOf, type StandInReply, type StandInRequest, type StandInService } from "./contract.ts";
import { makePicture, tone } from "./media.ts";

export const STAND_IN_MODELS = ["gpt-5.5", "gpt-image-2", "gpt-4o-mini-tts", "sora-2"];

const EVENTS = { "content-type": "text/event-stream" };
export const event = (data: unknown): string => `data: ${JSON.stringify(data)}\n\n`;

/** What was asked last, in any of the forms that a conversation comes in. */
function lastQuestion(messages: unknown): string {
  const content = fieldOf((Array.isArray(messages) ? messages : []).at(-1), "content");
  if (typeof content === "string") return content;
  return (Array.isArray(content) ? content : []).map((part) => fieldOf(part, "text") ?? "").join(" ");
}

const words = (question: string) =>
  `You asked: ${question.trim().slice(0, 200)}\n\nThis is a stand-in.`.split(/(?<= )/);

function responses({ body }: StandInRequest): StandInReply {
  const pieces = words(lastQuestion(fieldOf(body, "input")));
  const output = [{ type: "message", content: [{ type: "output_text", text: pieces.join("") }] }];
  return {
    headers: EVENTS,
    body: [
      ...pieces.map((delta) => event({ type: "response.output_text.delta", delta })),
      event({ type: "response.completed", response: { output } }),
    ],
  };
}

function chat({ body }: StandInRequest): StandInReply {
  const pieces = words(lastQuestion(fieldOf(body, "messages")));
  return {
    headers: EVENTS,
    body: [...pieces.map((content) => event({ choices: [{ delta: { content } }] })), "data: [DONE]\n\n"],
  };
}

/** How many pictures were drawn for a prompt: asked again, it gives another one. */
const drawn = new Map<string, number>();

function drawNext(prompt: string, width: number, height: number): string {
  const variation = drawn.get(prompt) ?? 0;
  drawn.set(prompt, variation + 1);
  return makePicture(`${prompt}${variation || ""}`, width, height).toString("base64");
}

function pictures({ body }: StandInRequest): StandInReply {
  const [width, height] = String(fieldOf(body, "size") ?? "")
    .split("x")
    .map(Number);
  const count = Number(fieldOf(body, "n")) || 1;
  const prompt = String(fieldOf(body, "prompt") ?? "");
  const data = Array.from({ length: count }, () => ({ b64_json: drawNext(prompt, width || 1024, height || 1024) }));
  return { body: { created: 0, data } };
}

/** A service of the common format: text, pictures, speech and the list of its models. */
export const openai: StandInService = (request) => {
  const route = `${request.method} ${request.path.replace(/^\/v1/i, "")}`;
  if (route === "GET /models") return { body: { data: STAND_IN_MODELS.map((id) => ({ id })) } };
  if (route === "POST /responses") return responses(request);
  if (route === "POST /chat/completions") return chat(request);
  if (route === "POST /images/generations" || route === "POST /images/edits") return pictures(request);
  if (route === "POST /audio/speech") return { headers: { "content-type": "audio/mpeg" }, body: tone() };
  return undefined;
};
