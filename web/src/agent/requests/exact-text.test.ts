/*
 * Checks that `exactText` keeps plain text and writes unseen or direction-turning characters as
 * code points.
 */
import { expect, test } from "vitest";
import { exactText } from "./exact-text.ts";

// U+FE0F stays right after an emoji, but is written out after U+E0041.
test.each([
  ["echo 你好 ⚠️ 'é'\n\tls -la | wc", "echo 你好 ⚠️ 'é'\n\tls -la | wc"],
  ["ls \u202E~ fr- mr\u202C", "ls [U+202E]~ fr- mr[U+202C]"],
  ["\u2066a\u2069\u200F\u061C", "[U+2066]a[U+2069][U+200F][U+061C]"],
  ["rm a\u00A0b\u3000c\u2028d", "rm a[U+00A0]b[U+3000]c[U+2028]d"],
  ["r\u200Bm\u00AD \uFEFFx\u3164\u{E0041}\uFE0F", "r[U+200B]m[U+00AD] [U+FEFF]x[U+3164][U+E0041][U+FE0F]"],
  ["ls\r\x1b[2K\x08", "ls[U+000D][U+001B][2K[U+0008]"],
])("%j is shown as %j", (text, shown) => {
  expect(exactText(text)).toBe(shown);
});
