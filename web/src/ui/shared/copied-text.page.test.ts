/*
 * Checks that isCopiedText tells copied text, even with a picture in it, from a picture alone.
 * Each row gives the plain text and the HTML of a clipboard.
 */
import { expect, test } from "vitest";
import { isCopiedText } from "./copied-text.ts";

const CELLS = "<style>td { color: red }</style><table><tr><td>Name</td><td>Age</td></tr></table>";
const PICTURE = '<img src="https://a.test/cat.jpg" alt="A cat">';

// The last two rows fail at their blank plain text. The two before them have plain text, but their
// HTML has none outside the figure.
test.each([
  ["cells of a spreadsheet", "Name\tAge", CELLS, true],
  ["text with a picture in it", "See here", `<p>See ${PICTURE} here</p>`, true],
  ["a picture with its address", "https://a.test/cat.jpg", `<meta charset="utf-8">${PICTURE}`, false],
  ["a picture with its caption", "A cat", `<figure>${PICTURE}<figcaption>A cat</figcaption></figure>`, false],
  ["a picture of an office program", " ", `<style>p { margin: 0 }</style><p>&nbsp;${PICTURE}</p>`, false],
  ["a screenshot", "", "", false],
])("%s", (_, text, html, isText) => {
  const clipboard = new DataTransfer();
  clipboard.setData("text/plain", text);
  clipboard.setData("text/html", html);
  expect(isCopiedText(clipboard)).toBe(isText);
});
