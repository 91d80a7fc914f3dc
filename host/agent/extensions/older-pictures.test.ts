/*
 * Checks which pictures are dropped from a conversation before it is sent. The table works on tiny
 * messages written as words, with a room of 10. The last test sends real prompts through a
 * registry to a local model and measures the requests that arrive.
 */
import { expect, test } from "vitest";
import { CANVAS, removeHome, startModel, startRegistry, temporaryHome } from "../sessions/test-agent.ts";
import { withoutOldPictures } from "./older-pictures.ts";

interface Said {
  role: string;
  content: { type: string; text?: string; data?: string }[];
}

/** One message: a letter for who speaks, then the weights of its pictures. */
const message = ([who, ...weights]: string): Said => ({
  role: who === "u" ? "user" : "toolResult",
  content: [{ type: "text", text: "Look" }, ...weights.map((weight) => ({ type: "image", data: "x".repeat(+weight) }))],
});

// With a room of 10, pictures go in steps of 2.5. In the third row the total is 11, so at least
// 2.5 must go: the three of weight 1 are dropped, though one would have been enough. One more
// picture makes 12 and still drops the same three.
test.each([
  ["u55 u", "u55 u"],
  ["u5 t5 u1", "u t5 u1"],
  // More of them go than must, so that the next request begins in the same way.
  ["t1 t1 t1 t3 t3 u t2", "t t t t3 t3 u t2"],
  ["t1 t1 t1 t3 t3 u t2 t1", "t t t t3 t3 u t2 t1"],
  // What is being worked on goes along, whatever it weighs.
  ["t9 u99 t9", "t u99 t9"],
  ["u99 t1 u", "u t1 u"],
  ["u1 t99 u", "u t9 u"],
  ["u4444 u", "u44 u"],
])("of the pictures in %j these are sent: %j", (said, sent) => {
  const messages = said.split(" ").map(message);
  const left = withoutOldPictures(messages as never, 10) as unknown as Said[];
  // A text block has no data and adds nothing, so a dropped picture vanishes from the word.
  const weights = left.map(({ content }) => content.map(({ data }) => data?.length ?? "").join(""));
  expect(weights.map((weight, index) => `${said.split(" ")[index]?.[0]}${weight}`).join(" ")).toBe(sent);
});

test("a request holds no more photographs than its service takes", async () => {
  const home = await temporaryHome();
  const model = await startModel();
  const { registry } = startRegistry(home);
  try {
    registry.setModelConfig({ ...model.config, apiFormat: "gemini" });
    const { sessionId } = await registry.createSession({ scope: CANVAS });
    const images = [{ type: "image" as const, data: "A".repeat(8_000_000), mimeType: "image/png" }];
    for (const text of ["One", "Two"]) {
      expect(await registry.prompt(sessionId, { text, images })).toEqual({ ok: true });
    }
    // The second request would hold 16 million characters, over the 14 million for Gemini, so the
    // first picture goes. Rounding down hides the small rest of the body.
    const sizes = model.requests.map(({ body }) => Math.floor(JSON.stringify(body).length / 1e6));
    expect(sizes).toEqual([8, 8]);
  } finally {
    await registry.dispose();
    await Promise.all([model.close(), removeHome(home)]);
  }
});
