import type { AgentAttachmentKind } from "../../lib/desktop/agent.ts";
import type { AssetRef } from "../../types/media.ts";

export interface TranscriptAttachment {
  id: string;
  name: string;
  kind: AgentAttachmentKind | "file";
  mimeType: string;
  size: number;
  /** Missing for what was never stored. */
  assetRef?: AssetRef;
}

interface Item {
  /** Unique in the transcript. It stays the same from the first piece to the stored entry, so it serves as a key. */
  id: string;
  /** The entry of the session that holds it, once it is stored: of a tool call the one with the result. */
  entryId?: string;
}

/** What the user typed, without what the program added for the model. */
export interface PromptItem extends Item {
  role: "user";
  text: string;
  attachments: readonly TranscriptAttachment[];
}
export interface AnswerItem extends Item {
  role: "assistant";
  text: string;
  running: boolean;
}
export interface ReasoningItem extends Item {
  role: "reasoning";
  text: string;
  running: boolean;
}
export interface ToolItem extends Item {
  role: "tool";
  toolName: string;
  toolCallId?: string;
  callEntryId?: string;
  /** What the model called the tool with; missing when only the result is known. */
  args?: unknown;
  /** The result as text, or what there is of it. */
  output: string;
  status: "running" | "completed" | "failed" | "canceled";
}
export interface ErrorItem extends Item {
  role: "error";
  text: string;
  /** The user or the program ended it. */
  aborted: boolean;
}
export interface CompactionItem extends Item {
  role: "compaction";
  status: "running" | "completed" | "failed" | "aborted";
  reason: "threshold" | "overflow" | "manual";
  summary: string;
  tokensBefore: number;
  tokensAfter?: number;
  error?: string;
}
export type TurnItem = AnswerItem | ReasoningItem | ToolItem | ErrorItem | CompactionItem;

/** A prompt and everything up to the next one. What an event doesn't touch stays the same object. */
export interface Turn {
  id: string;
  /** Missing where a conversation begins in the middle, behind a summary. */
  prompt?: PromptItem;
  items: readonly TurnItem[];
  startedAt?: number;
  /** Missing while the agent works on it. */
  completedAt?: number;
  /** Where the message that arrives now has its items. */
  writing?: { from: number; count: number };
}
export type Transcript = readonly Turn[];
