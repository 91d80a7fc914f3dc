import type { ChatMessage } from "../../generation/protocols/messages.ts";
import { stripThinkBlocks } from "../../ui/shared/strip-think-blocks.ts";
import type { Payload } from "./payload.ts";
import { keepRun, type Run } from "./run.ts";

/** Every piece of an answer redraws and keeps the canvas: some pieces at once are soon enough. */
const PACE_MS = 60;

function buildVisionChatMessages({ prompt, images }: Pick<Payload, "prompt" | "images">): ChatMessage[] {
  if (images.length === 0) return [{ role: "user", content: prompt }];
  const pictures = images.map(({ dataUrl }) => ({ type: "image_url", image_url: { url: dataUrl } }) as const);
  return [{ role: "user", content: [{ type: "text", text: prompt }, ...pictures] }];
}

/** Asks for one text. `show` gets what has come so far. */
export async function writeText(run: Run, payload: Payload, show: (text: string) => void): Promise<string> {
  const { services, config, controller } = run;
  const { signal } = controller;
  let latest = "";
  let timer: ReturnType<typeof setTimeout> | undefined;
  const hear = (text: string) => {
    latest = text;
    timer ??= setTimeout(() => {
      timer = undefined;
      if (!signal.aborted) show(latest);
    }, PACE_MS);
  };
  try {
    await keepRun(run);
    const text = await services.requestImageQuestion(config, buildVisionChatMessages(payload), hear, { signal });
    signal.throwIfAborted();
    return stripThinkBlocks(text);
  } finally {
    clearTimeout(timer);
  }
}
