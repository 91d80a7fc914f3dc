import { create } from "zustand";
import type { MessageKey } from "../../ui/i18n/runtime.ts";
import type { Transcript } from "../transcript/types.ts";

/** Tokens of the latest call of the model. */
export interface TokenUsage {
  input: number;
  cached: number;
  output: number;
}
export interface AgentLogEntry {
  id: string;
  /** As a local text. */
  time: string;
  title: string;
  text: string;
  raw?: unknown;
}

export interface Conversation {
  transcript: Transcript;
  /** "sending" until the host has the prompt, "running" until all is settled. Only "idle" takes a new prompt. */
  phase: "idle" | "sending" | "running";
  /** What the agent does, in one line. */
  activity: MessageKey;
  /** What went wrong outside of a turn; empty for nothing. */
  error: string;
  tokenUsage: TokenUsage | null;
  logs: readonly AgentLogEntry[];
}

export const NEW_CONVERSATION: Conversation = {
  transcript: [],
  phase: "idle",
  activity: "agent.state.ready",
  error: "",
  tokenUsage: null,
  logs: [],
};

/** The conversation in the panel, in memory only: the host keeps it. */
export const useConversationStore = create<Conversation>()(() => NEW_CONVERSATION);
