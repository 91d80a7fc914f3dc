import type { ContentReply, Outcome } from "./agent.ts";
import { ask } from "./channel.ts";

export type MemoryWriteInput = { mode: "append" | "replace"; content: string } & (
  | { scope: "user" }
  | { scope: "project"; workspacePath: string }
);

export const AGENT_MEMORY = {
  read: ask<[scope: "user" | "project", workspacePath?: string], ContentReply>("agent:memory-read", 2),
  write: ask<[input: MemoryWriteInput], Outcome>("agent:memory-write", 1),
};
