/*
 * Checks how readImageResponse finds pictures in differently shaped answers, and which message it
 * throws when there are none. Only the data URLs are compared, since the ids are made at random.
 */
import { expect, test } from "vitest";
import { readImageResponse } from "./image-results.ts";

const BASE = "https://service.test/v1";

test.each([
  ["a code of success", { code: 200, data: [{ url: "https://cdn.test/a.png" }] }, "https://cdn.test/a.png"],
  ["an empty list beside the full one", { data: [], images: [{ b64_json: "AAAA" }] }, "data:image/png;base64,AAAA"],
  ["addresses alone", { images: ["https://cdn.test/a.png"] }, "https://cdn.test/a.png"],
  ["one picture without a list", { data: { url: "https://cdn.test/a.png" } }, "https://cdn.test/a.png"],
  ["a place on its own host", { data: [{ url: "/files/a.png" }] }, "https://service.test/files/a.png"],
])("a picture that is paid for is found in an answer with %s", (_, answer, found) => {
  expect(readImageResponse(answer, BASE).map(({ dataUrl }) => dataUrl)).toEqual([found]);
});

// The last row holds a word that is no address, so reading falls through to the error that lists
// the unread fields, here data.
test.each([
  [{ code: 500, msg: "no credit" }, "no credit"],
  [{ data: [], error: { message: "refused" } }, "refused"],
  [{ data: ["busy"] }, /data/],
])("an answer without one fails: %o", (answer, said) => {
  expect(() => readImageResponse(answer, BASE)).toThrow(said);
});
