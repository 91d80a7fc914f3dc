import type { ExtensionFactory } from "@earendil-works/pi-coding-agent";

/** What the model reads in place of the results. */
const BROKEN =
  '调用参数不是有效的 JSON：文本里的双引号必须写成 \\"，否则其后的内容会丢失。为此这一轮的调用都没有执行，请带上完整的参数重新调用。';

/** Behind a text only these stand in JSON. Anything else was part of it, behind a quote that isn't escaped. */
const BEHIND = /""\s*(?:[^\s,:}\]]|,\s*(?!["[{\]}\d-]|true\b|false\b|null\b)\S)/;
const breaksOff = (json: string): boolean => BEHIND.test(json.replace(/"[^"\\]*(?:\\.[^"\\]*)*"/gs, '""'));

/**
 * The runtime reads arguments up to where they break, and half a prompt would be paid for. Other faults cost nothing that
 * was written, and some services make them in each call: too many brackets, too few, or everything twice.
 */
export const refuseBrokenCalls: ExtensionFactory = async (pi) => {
  const { parseStreamingJson } = await import("@earendil-works/pi-ai");
  const written = new Map<number, string>();
  let isBroken = false;
  pi.on("message_update", ({ assistantMessageEvent: event }) => {
    if (event.type !== "toolcall_delta") return;
    written.set(event.contentIndex, (written.get(event.contentIndex) ?? "") + event.delta);
  });
  pi.on("message_end", ({ message }) => {
    if (message.role !== "assistant") return;
    isBroken = message.content.some((part, index) => {
      const json = written.get(index) ?? "";
      if (part.type !== "toolCall" || !breaksOff(json)) return false;
      // Some services send the arguments once more at the end, and only those are whole.
      return JSON.stringify(part.arguments) === JSON.stringify(parseStreamingJson(json));
    });
    written.clear();
  });
  pi.on("tool_call", () => (isBroken ? { block: true, reason: BROKEN } : undefined));
};
