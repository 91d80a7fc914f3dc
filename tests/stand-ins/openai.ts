/*
 * Plays a service of the OpenAI format. The exported service picks a handler by method and path;
 * responses and chat both turn the scene from nextScene into events of their own protocol, and
 * pictures draws PNGs. A scene that refuses becomes an error reply before anything else is built.
 * The pictures handed out are counted per prompt in drawn, which lasts as long as the process.
 */
import { randomUUID } from "node:crypto";
import { fieldOf, type StandInReply, type StandInRequest, type StandInService } from "./contract.ts";
import { makePicture, tone } from "./media.ts";
import { argumentsOf, nextScene, piecesOf, type Scene } from "./text-model.ts";

export const STAND_IN_MODELS = ["gpt-5.5", "gpt-image-2", "gpt-4o-mini-tts", "sora-2"];

const EVENTS = { "content-type": "text/event-stream" };
export const event = (data: unknown): string => `data: ${JSON.stringify(data)}\n\n`;

const refusal = ({ status, message }: NonNullable<Scene["refuse"]>): StandInReply => ({
  status,
  body: { error: { message } },
});

function responses(request: StandInRequest): StandInReply {
  const { refuse, pause, calls, tokens, ...spoken } = nextScene(request);
  if (refuse) return refusal(refuse);
  const pieces = piecesOf(spoken);
  const message = { type: "message", id: "said", content: [{ type: "output_text", text: pieces.join("") }] };
  // Text comes before calls, and output_index follows this order. A message has no arguments
  // field, which is how the events below tell it from a call.
  const output = [
    ...(pieces.length > 0 ? [message] : []),
    ...calls.map(({ name, args }) => {
      const id = randomUUID();
      return { type: "function_call", id, call_id: `call_${id}`, name, arguments: argumentsOf(args) };
    }),
  ];
  // A piece counts as one token, so 10 tokens in and 3 pieces out make 13.
  const usage = { input_tokens: tokens, output_tokens: pieces.length, total_tokens: tokens + pieces.length };
  return {
    headers: EVENTS,
    pause,
    body: [
      ...output.flatMap((item, output_index) => [
        event({ type: "response.output_item.added", output_index, item: { ...item, content: [], arguments: "" } }),
        ...("arguments" in item
          ? [event({ type: "response.function_call_arguments.delta", output_index, delta: item.arguments })]
          : pieces.map((delta) => event({ type: "response.output_text.delta", output_index, delta }))),
        event({ type: "response.output_item.done", output_index, item }),
      ]),
      event({ type: "response.completed", response: { id: randomUUID(), status: "completed", output, usage } }),
    ],
  };
}

function chat(request: StandInRequest): StandInReply {
  const { refuse, pause, calls, tokens, ...spoken } = nextScene(request);
  if (refuse) return refusal(refuse);
  const pieces = piecesOf(spoken);
  // Streams unless the field is exactly false, so a request without it gets a stream too.
  if (fieldOf(request.body, "stream") === false) {
    const message = { role: "assistant", content: pieces.join("") };
    return { pause, body: { choices: [{ index: 0, message, finish_reason: "stop" }] } };
  }
  const chunk = (delta: unknown, finish_reason: string | null = null) =>
    event({ choices: [{ index: 0, delta, finish_reason }] });
  const tool_calls = calls.map(({ name, args }, index) => ({
    index,
    id: `call_${randomUUID()}`,
    type: "function",
    function: { name, arguments: argumentsOf(args) },
  }));
  // Goes out after the finish reason, in an event with no choices, and before the closing [DONE].
  const usage = { prompt_tokens: tokens, completion_tokens: pieces.length, total_tokens: tokens + pieces.length };
  return {
    headers: EVENTS,
    pause,
    body: [
      ...pieces.map((content) => chunk({ content })),
      ...(calls.length > 0 ? [chunk({ tool_calls })] : []),
      chunk({}, calls.length > 0 ? "tool_calls" : "stop"),
      event({ choices: [], usage }),
      "data: [DONE]\n\n",
    ],
  };
}

/** How many pictures were drawn for a prompt: asked again, it gives another one. */
const drawn = new Map<string, number>();

function drawNext(prompt: string, width: number, height: number): string {
  // The first picture for cat is drawn from cat, the next ones from cat1 and cat2.
  const variation = drawn.get(prompt) ?? 0;
  drawn.set(prompt, variation + 1);
  return makePicture(`${prompt}${variation || ""}`, width, height).toString("base64");
}

function pictures({ body }: StandInRequest): StandInReply {
  // A size of 1536x1024 gives both numbers. A missing size or a word such as auto gives no usable
  // number, and each side then falls back to 1024.
  const [width, height] = String(fieldOf(body, "size") ?? "")
    .split("x")
    .map(Number);
  const count = Number(fieldOf(body, "n")) || 1;
  const prompt = String(fieldOf(body, "prompt") ?? "");
  const data = Array.from({ length: count }, () => ({ b64_json: drawNext(prompt, width || 1024, height || 1024) }));
  // A prompt with [pause 500] delays the reply by 500 milliseconds; without it the pause is 0.
  const [, pause] = /\[pause (\d+)\]/.exec(prompt) ?? [];
  return { body: { created: 0, data }, pause: Number(pause ?? 0) };
}

/** A service of the common format: text, pictures, speech and the list of its models. */
export const openai: StandInService = (request) => {
  // The prefix may be there or not: a GET for /v1/models and one for /models take the same route.
  const route = `${request.method} ${request.path.replace(/^\/v1/i, "")}`;
  if (route === "GET /models") return { body: { data: STAND_IN_MODELS.map((id) => ({ id })) } };
  if (route === "POST /responses") return responses(request);
  if (route === "POST /chat/completions") return chat(request);
  if (route === "POST /images/generations" || route === "POST /images/edits") return pictures(request);
  if (route === "POST /audio/speech") return { headers: { "content-type": "audio/mpeg" }, body: tone() };
  return undefined;
};
