import { join } from "node:path";
import { withAttachedFiles } from "#lib/agent/prompt-lists.ts";
import type { DispatchPrompt } from "../types.ts";
import { buildAgentSystemPrompt } from "./system-prompt.ts";

/** Prepares one prompt of the user, sends it and waits until the session is idle again. */
export const dispatchPrompt: DispatchPrompt = async ({ input, skills, controller, setSystemPrompt, ...context }) => {
  const prompt = typeof input === "string" ? { text: input } : input;
  const turn = (await skills?.prepareTurn(prompt.text)) ?? { text: prompt.text, promptBlock: "", refusal: undefined };
  setSystemPrompt(buildAgentSystemPrompt({ ...context, skillBlock: turn.promptBlock }));
  if (turn.refusal) return { ok: false, error: turn.refusal };
  const { files = [], workspacePath: folder } = prompt;
  // Since the conversation began, its canvas or the project's folder may have moved.
  const isElsewhere = folder !== undefined && folder !== context.workspacePath;
  const placed = files.map((file) => (isElsewhere ? { ...file, relativePath: join(folder, file.relativePath) } : file));
  const text = withAttachedFiles(turn.text, placed);
  await controller.prompt({ ...prompt, text });
  await controller.waitForIdle();
  return { ok: true };
};
