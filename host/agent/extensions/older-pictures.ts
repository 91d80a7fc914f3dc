import type { ContextEvent, ExtensionFactory } from "@earendil-works/pi-coding-agent";
import { fieldsOf, isText } from "#lib/agent/plain.ts";

type Message = ContextEvent["messages"][number];

/** What the pictures of one request may weigh, as text. Gemini refuses more than 20 MB, others from 32 MB on. */
const ROOM = { gemini: 14_000_000, others: 28_000_000 };
const LEFT_OUT = "（较早的图片，不再随请求发送；需要时请重新查看。）";

const blocksOf = (message: Message): readonly unknown[] => {
  const content = fieldsOf(message)?.content;
  return Array.isArray(content) ? content : [];
};
const weightOf = (block: unknown): number => {
  const { type, data } = fieldsOf(block) ?? {};
  return type === "image" && isText(data) ? data.length : 0;
};

/**
 * The oldest pictures go first, several at a time: what stands before the others then stays the same from request to
 * request, and so in the service's cache. Those of the prompt, and what was looked at last for it, are being worked on.
 */
export function withoutOldPictures(messages: readonly Message[], room: number): Message[] {
  const step = room / 4;
  const total = messages.flatMap(blocksOf).reduce<number>((sum, block) => sum + weightOf(block), 0);
  const excess = Math.ceil(Math.max(0, total - room) / step) * step;
  if (excess === 0) return [...messages];
  const prompt = messages.findLastIndex(({ role }) => role === "user");
  const latest = messages.findLastIndex((message) => blocksOf(message).some(weightOf));
  let passed = 0;
  return messages.map((message, index) => {
    const isInUse = index === prompt || (index === latest && latest > prompt);
    const content = blocksOf(message).map((block) => {
      const isOld = weightOf(block) > 0 && passed < excess && !isInUse;
      passed += weightOf(block);
      return isOld ? { type: "text", text: LEFT_OUT } : block;
    });
    return content.length > 0 ? ({ ...message, content } as Message) : message;
  });
}

/**
 * Each request repeats the whole conversation, and the runtime counts its tokens, not its bytes: with enough photographs
 * in it a service would refuse every prompt from then on.
 */
export const leaveOutOldPictures: ExtensionFactory = (pi) => {
  pi.on("context", ({ messages }, { model }) => ({
    messages: withoutOldPictures(messages, model?.api === "google-generative-ai" ? ROOM.gemini : ROOM.others),
  }));
};
