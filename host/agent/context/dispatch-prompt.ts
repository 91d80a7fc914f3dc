import { withAttachedFiles } from "#lib/agent/prompt-lists.ts";
import type { DispatchPrompt } from "../types.ts";
import { buildAgentSystemPrompt } from "./system-prompt.ts";

/** Prepares one prompt of the user, sends it and waits until the session is idle again. */
export const dispatchPrompt: DispatchPrompt = async ({ input, skills, controller, setSystemPrompt, ...context }) => {
  const prompt = typeof input === "string" ? { text: input } : input;
  const turn = (await skills?.prepareTurn(prompt.text)) ?? { text: prompt.text, promptBlock: "", refusal: undefined };
  setSystemPrompt(buildAgentSystemPrompt({ ...context, skillBlock: turn.promptBlock }));
  if (turn.refusal) return { ok: false, error: turn.refusal };
  const text = withAttachedFiles(turn.text, prompt.files ?? []);
  await controller.prompt({ ...prompt, text });
  await controller.waitForIdle();
  return { ok: true };
};
