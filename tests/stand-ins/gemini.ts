/*
 * Answers the Gemini format: a list of models, whole replies for generateContent and a stream of
 * events for streamGenerateContent. Streamed talk follows the scene that nextScene gives for the
 * request, while generate chooses by the modalities asked for. Both wrap their parts with
 * candidate, so the two kinds of reply share one shape.
 */
import { fieldOf, type StandInReply, type StandInRequest, type StandInService } from "./contract.ts";
import { makePicture, makeSamples } from "./media.ts";
import { event } from "./openai.ts";
import { nextScene, piecesOf } from "./text-model.ts";

const candidate = (...parts: unknown[]) => ({ candidates: [{ content: { role: "model", parts } }] });

function generate({ body }: StandInRequest): unknown {
  const modalities = fieldOf(fieldOf(body, "generationConfig"), "responseModalities");
  const wants = (modality: string) => Array.isArray(modalities) && modalities.includes(modality);
  if (wants("AUDIO")) {
    // The rate named here has to equal the default rate of makeSamples, or the tone plays at the
    // wrong speed.
    const inlineData = { mimeType: "audio/L16;rate=16000", data: makeSamples().toString("base64") };
    return candidate({ inlineData });
  }
  if (!wants("IMAGE")) return candidate({ text: "This is a stand-in." });
  const prompt = JSON.stringify(fieldOf(body, "contents")).slice(0, 500);
  const inlineData = { mimeType: "image/png", data: makePicture(prompt).toString("base64") };
  return candidate({ text: "Here it is." }, { inlineData });
}

function converse(request: StandInRequest): StandInReply {
  const { refuse, pause, calls, tokens, ...spoken } = nextScene(request);
  if (refuse) return { status: refuse.status, body: { error: { code: refuse.status, message: refuse.message } } };
  const parts = [
    ...piecesOf(spoken).map((text) => ({ text })),
    ...calls.map(({ name, args }) => ({ functionCall: { name, args } })),
  ];
  // Sent last and without text: it carries the finish reason and the token counts.
  const end = {
    candidates: [{ content: { role: "model", parts: [] }, finishReason: "STOP" }],
    usageMetadata: { promptTokenCount: tokens, totalTokenCount: tokens },
  };
  return {
    headers: { "content-type": "text/event-stream" },
    pause,
    body: [...parts.map((part) => event(candidate(part))), event(end)],
  };
}

export const gemini: StandInService = (request) => {
  const { method, path } = request;
  const rest = /^\/v1(?:beta)?\/models(.*)$/.exec(path)?.[1];
  // The path /v1/models belongs to the OpenAI format too; the key header tells them apart. For
  // /v1beta/models, rest is empty and means the list.
  if (rest === undefined || !request.headers["x-goog-api-key"]) return undefined;
  const names = ["models/gemini-3-flash", "models/gemini-3-pro-image", "models/gemini-2.5-flash-preview-tts"];
  if (method === "GET" && rest === "") return { body: { models: names.map((name) => ({ name })) } };
  if (rest.endsWith(":generateContent")) return { body: generate(request) };
  if (!rest.endsWith(":streamGenerateContent")) return undefined;
  return converse(request);
};
