import type { AgentSession } from "@earendil-works/pi-coding-agent";
import { messageText } from "#lib/agent/entries.ts";

type Message = AgentSession["agent"]["state"]["messages"][number];

/** Enough to tell what it was. */
const KEPT = 4000;
const CUT_OFF = "\n…（这条消息超出了模型能读的长度，只保留了开头。）";

/**
 * Of prompts that were too long for the model only the beginning. What was said last is never summed up: such a prompt
 * would be sent again with every one after it, and each would be refused.
 */
export async function withoutRefusedPrompts(messages: readonly Message[]): Promise<Message[]> {
  // The runtime has brought it by now.
  const { isContextOverflow } = await import("@earendil-works/pi-ai");
  const isRefused = (prompt: Message | undefined, answer: Message | undefined) =>
    prompt?.role === "user" &&
    messageText(prompt.content).length > KEPT &&
    answer?.role === "assistant" &&
    isContextOverflow(answer);
  return messages.flatMap((message, index) => {
    if (isRefused(messages[index - 1], message)) return [];
    if (message.role !== "user" || !isRefused(message, messages[index + 1])) return [message];
    return [{ ...message, content: `${messageText(message.content).slice(0, KEPT)}${CUT_OFF}` }];
  });
}
