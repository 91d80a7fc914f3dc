/*
 * Checks that connectDevtools shortens a huge text inside a message without damaging the rest of
 * the JSON.
 */
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { connectDevtools } from "./devtools.ts";

test("of a long body that the browser tells only the beginning is kept, wherever its messages are cut", async () => {
  const input = new PassThrough();
  const devtools = connectDevtools(new PassThrough(), input);
  const heard: unknown[] = [];
  devtools.on("Fetch.requestPaused", (event) => heard.push(event));

  const headers = { path: "C:\\", said: '"u"', name: "文件" };
  // Each repeat is six characters, nearly all escaped in JSON, so 2,400,000 characters must come
  // out as exactly 1,000,000, with no escape cut in half.
  const body = '\\u"\n\u0001é'.repeat(400_000);
  const text = `${JSON.stringify({ method: "Fetch.requestPaused", params: { body, headers } })}\0`.replaceAll(
    "é",
    "\\u00e9",
  );
  const messages = Buffer.from(text.repeat(2));
  // Sizes run 1, 8, 57, 400 and so on, so cuts fall inside escapes and between messages.
  for (let at = 0, size = 1; at < messages.length; at += size, size = (size * 7 + 1) % 65_537) {
    input.write(Buffer.from(messages.subarray(at, at + size)));
  }
  await expect.poll(() => heard).toHaveLength(2);
  for (const event of heard as { body: string; headers: unknown }[]) {
    expect(event.headers).toEqual(headers);
    expect(event.body.length).toBe(1_000_000);
    expect(body.startsWith(event.body)).toBe(true);
  }
});
