/*
 * Checks the small helpers that need no page: number formats, the removal of thinking, the
 * comparison of versions, file trees and the beginnings of texts.
 */
import { expect, test } from "vitest";
import { buildFileTree } from "./file-tree.ts";
import { clampCanvasImageCount, firstCharacters, formatByteSize } from "./format.ts";
import { stripThinkBlocks } from "./strip-think-blocks.ts";
import { isVersionNewer } from "./versions.ts";

test("numbers are written as the settings show them", () => {
  expect([1023, 1024, 1536, 1048576].map(formatByteSize)).toEqual(["1023B", "1.0KB", "1.5KB", "1.0MB"]);
  // The empty text and 0 come to 0 and "many" to NaN, so all three take the default of 3. 0.5 is
  // rounded down to 0 and then raised to 1.
  expect(["", "many", 0, 0.5, 40, -2].map(clampCanvasImageCount)).toEqual(["3", "3", "3", "1", "15", "2"]);
});

// The third text stays whole because nothing else would be left, the fifth because a line break
// follows its unclosed tag.
test.each([
  ["no thinking", "no thinking"],
  ["<think>a\nb</think>answer", "answer"],
  ["<think>only thoughts</think>", "<think>only thoughts</think>"],
  ["answer <think>cut off", "answer "],
  ["<think>open\nanswer", "<think>open\nanswer"],
])("thinking is taken out of %j", (text, answer) => {
  expect(stripThinkBlocks(text)).toBe(answer);
});

// 10 is above 2 because the parts are compared as numbers, not as text.
test.each([
  ["1.2.9", "1.10.0", true],
  ["2.0.0", "1.9.9", false],
  ["1.2", "1.2.0", false],
  ["v1.2", "0.1", false],
  ["0.9", "1", true],
])("from version %s to %s: newer %s", (installed, offered, isNewer) => {
  expect(isVersionNewer(installed, offered)).toBe(isNewer);
});

test("paths become folders in order of appearance", () => {
  expect(buildFileTree(["a/b.md", "a/c/d.md"])).toEqual([
    {
      name: "a",
      path: "a",
      children: [
        { name: "b.md", path: "a/b.md" },
        { name: "c", path: "a/c", children: [{ name: "d.md", path: "a/c/d.md" }] },
      ],
    },
  ]);
});

test("the beginning of a text doesn't end in half a character", () => {
  // The family joins three emoji and the flag two code points, yet each counts as one character.
  expect(firstCharacters("a👨‍👩‍👧🇫🇷b", 2)).toBe("a👨‍👩‍👧");
  expect(firstCharacters("ab", 32)).toBe("ab");
});
