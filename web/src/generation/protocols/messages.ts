/**
 * Defines the shapes of a conversation and of a finished answer, in which spoken messages and tool
 * results are told apart by role, while a function call has no role and is known by its type.
 */
export type ContentPart = { type: "text"; text: string } | { type: "image_url"; image_url: { url: string } };
export type MessageContent = string | ContentPart[];

export interface SpokenMessage {
  role: "system" | "user" | "assistant";
  content: MessageContent;
}
export interface ToolResultMessage {
  role: "tool";
  tool_call_id: string;
  content: string;
}
/** What a model asked a tool for, put back into the conversation as it came. */
export interface FunctionCallItem {
  type: "function_call";
  call_id: string;
  name: string;
  arguments: string;
  thoughtSignature?: string;
}
export type ChatMessage = SpokenMessage | ToolResultMessage | FunctionCallItem;

export interface ToolCall {
  id: string;
  type: "function";
  function: { name: string; arguments: string };
  thoughtSignature?: string;
}
export interface TextResult {
  content: string;
  toolCalls: ToolCall[];
}
/** Hears the whole text so far after each piece. */
export type OnDelta = (text: string) => void;

/**
 * The first test is needed because a function call has no role to compare.
 */
export const isSpoken = (message: ChatMessage): message is SpokenMessage =>
  "role" in message && message.role !== "tool";

/**
 * A blank prompt adds no message; either way the caller gets a new array and its own stays
 * untouched.
 */
export function withSystemMessage(systemPrompt: string, messages: readonly ChatMessage[]): ChatMessage[] {
  const content = systemPrompt.trim();
  return content ? [{ role: "system", content }, ...messages] : [...messages];
}
