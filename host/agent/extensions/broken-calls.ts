import type { ExtensionFactory } from "@earendil-works/pi-coding-agent";

/** What the model reads in place of the results. */
const BROKEN =
  '调用参数不是有效的 JSON：文本里的双引号和换行必须写成 \\" 和 \\n，否则其后的内容会丢失。为此这一轮的调用都没有执行，请带上完整的参数重新调用。';

const ESCAPED = /\\(?:u([\da-f]{4})|.)/gis;
/** Letters and digits alone. Zeros don't count: 1.0 is read as 1. */
const wordsOf = (json: string): string =>
  json
    .replace(ESCAPED, (_, code?: string) => (code ? String.fromCharCode(Number.parseInt(code, 16)) : ""))
    .replace(/[^\p{L}\p{N}]|0/gu, "");

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

/**
 * The runtime reads arguments up to where they break, mostly at a quote that isn't escaped, and half a prompt would be
 * paid for. Faults that cost no words are left alone, since some services make them in each call: too many brackets, too
 * few, a mark behind the last one, or everything twice.
 */
export function losesWords(json: string, read: unknown): boolean {
  if (isJson(json)) return false;
  const written = wordsOf(json.replace(/\}[^}]*$/, ""));
  const left = wordsOf(JSON.stringify(read));
  // Some services send the arguments anew at the end: then those were read, and not these.
  return written.startsWith(left) && written.replaceAll(left, "") !== "";
}

/** Runs no call of an answer in which one has lost a part of its text. */
export const refuseBrokenCalls: ExtensionFactory = (pi) => {
  const written = new Map<number, string>();
  let isBroken = false;
  pi.on("message_update", ({ assistantMessageEvent: event }) => {
    if (event.type !== "toolcall_delta") return;
    written.set(event.contentIndex, (written.get(event.contentIndex) ?? "") + event.delta);
  });
  pi.on("message_end", ({ message }) => {
    if (message.role !== "assistant") return;
    isBroken = message.content.some(
      (part, index) => part.type === "toolCall" && losesWords(written.get(index) ?? "", part.arguments),
    );
    written.clear();
  });
  pi.on("tool_call", () => (isBroken ? { block: true, reason: BROKEN } : undefined));
};
