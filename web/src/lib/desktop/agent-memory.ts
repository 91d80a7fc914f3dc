import type { ContentReply, Outcome } from "./agent.ts";
import { ask } from "./channel.ts";

/** The answer when something else has been written since. Nothing was replaced. */
export const MEMORY_CHANGED = "memory_changed";

export type MemoryWriteInput = {
  mode: "append" | "replace";
  content: string;
  /** What the new text was made from: it replaces nothing else. */
  before?: string | undefined;
} & ({ scope: "user" } | { scope: "project"; workspacePath: string });

export const AGENT_MEMORY = {
  read: ask<[scope: "user" | "project", workspacePath?: string], ContentReply>("agent:memory-read", 2),
  write: ask<[input: MemoryWriteInput], Outcome>("agent:memory-write", 1),
};
