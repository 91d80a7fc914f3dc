/*
 * Checks when a call with malformed arguments counts as having lost words. A raw text is read by
 * the same streaming parser that salvages broken JSON, and the losesWords function compares the
 * letters and digits of both. The last test hands it a finished reading instead.
 */
import { parseStreamingJson } from "@earendil-works/pi-ai";
import { expect, test } from "vitest";
import { losesWords } from "./broken-calls.ts";

const isRefused = (json: string) => losesWords(json, parseStreamingJson(json));

test.each([
  '{"prompt":"招牌上写着"营业中"三个字","count":1}',
  '{"prompt":"墙上写着"2027""}',
  '{"prompt":""Open""}',
  '{"prompt":"\\u4e2d"\\u6587""}',
  '{"content":"a 5", then a 6" nail"}',
  '{"content":"He says "yes", "no" and "maybe""}',
  '{"content":"a nail of 5"","title":"Nail"}',
  '{"content":"{"a": "b"}"}',
  '{"ops":[{"type":"add_node","metadata":{"content":"<p class="a">Hi</p>"}},{"type":"select_nodes","ids":[]}]}',
  '{"items":["a "b" c","d"],"title":"T"}',
  // The runtime mends a line break only where nothing else is wrong.
  '{"title":"T","content":"one\ntwo"}}',
  '{"title":"T","content":"one\ntwo"',
  '{"prompt":"a "b" c"}{"prompt":"a "b" c"}',
])("a call that would lose words doesn't run: %s", (json) => expect(isRefused(json)).toBe(true));

// The repeated object passes because 1.50 and the salvaged 1.5 both come down to "15", so taking
// out each copy of "contentan15" leaves nothing.
test.each([
  "",
  "{}{}",
  '{"content":"a \\"b\\" “c” {d}, ","n":1.0}',
  '{"content":"one\ntwo"}',
  '{"content":"C:\\dir"}',
  '{"content":"a","n":1.50}{"content":"a","n":1.50}',
  '{"content":"\\u4e2d\\u6587","n":1.0}}',
  '{"content":"a"}</tool_call>',
  '{"content":["a"',
  '{"content":"a""}',
  '{"content":"a" "title":"b",}',
])("a call that loses nothing runs: %s", (json) => expect(isRefused(json)).toBe(false));

test("arguments that came whole at the end of an answer count, whatever came before", () => {
  const whole = { content: 'a "b" c', title: "T" };
  // The first two hold less than was read, and the third holds exactly the same letters, so none
  // has a remainder.
  for (const before of ["", '{"content":"a', '{"content":"a "b" c","title":"T"}']) {
    expect(losesWords(before, whole)).toBe(false);
  }
});
