import type { AdapterContext } from "./contract.ts";

const MAX_IMAGES = 15;

/** How many pictures a setting asks for: whole, at least one. */
export function clampCount(value: unknown, limit = MAX_IMAGES): number {
  const count = Math.trunc(Math.abs(Number(value)));
  return count > 0 ? Math.min(limit, count) : 1;
}

export const clampImageCount = ({ params, config }: AdapterContext): number => clampCount(params.count ?? config.count);

/** The user's standing instructions before the prompt, for services that take a prompt alone. */
export function withSystemPrompt({ systemPrompt }: { systemPrompt: string }, prompt: string): string {
  const system = systemPrompt.trim();
  return system ? `${system}\n\n${prompt}` : prompt;
}

/** A parameter of the call when it is a text, else what the configuration says. */
export const textParam = ({ params }: AdapterContext, name: string, fallback: string): string => {
  const value = params[name];
  return typeof value === "string" ? value : fallback;
};
