import { parseJson } from "./json.ts";

const BLANK_LINE = /\r?\n\r?\n/;

function dataOf(event: string): string {
  const lines = event.split(/\r?\n/).filter((line) => line.startsWith("data:"));
  return lines
    .map((line) => line.slice(5).replace(/^ /, ""))
    .join("\n")
    .trim();
}

/** A whole answer in one piece, from a service that doesn't send events and doesn't say so. */
const plainBody = (event: string): unknown => (/^\s*\{/.test(event) ? parseJson(event) : undefined);

function read(event: string): unknown[] {
  const plain = plainBody(event);
  if (plain !== undefined) return [plain];
  const data = dataOf(event);
  return data && data !== "[DONE]" ? [JSON.parse(data)] : [];
}

/** Reads server-sent events; each step gives those that one piece of the answer completed. */
export async function* readEventStream(body: ReadableStream<Uint8Array>): AsyncGenerator<unknown[]> {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  let buffer = "";
  try {
    while (true) {
      const { done, value } = await reader.read();
      buffer += done ? decoder.decode() : decoder.decode(value, { stream: true });
      const events = buffer.split(BLANK_LINE);
      buffer = done ? "" : (events.pop() ?? "");
      yield events.flatMap(read);
      if (done) return;
    }
  } finally {
    await reader.cancel().catch(() => {});
  }
}
