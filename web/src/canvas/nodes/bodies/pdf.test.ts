/*
 * Checks what lookAtPdf says of whole, damaged, falsely named and locked documents.
 */
import { expect, test } from "vitest";
import { emptyPdf } from "../../../../../tests/support/pdf.ts";
import { lookAtPdf } from "./pdf.ts";

const sound = emptyPdf();
const locked = emptyPdf("/Encrypt 4 0 R");
/** Longer than what is read at a time. */
const long = (text: string) => text.replace("xref\n0", `%${" ".repeat(9_000_000)}\nxref\n0`);

// The long cases push the table beyond two parts of 4 MiB (9,000,000 against 8,388,608 bytes), so
// the reading loop has to go on into a third.
test.each([
  ["whole", sound, "sound"],
  ["long", long(sound), "sound"],
  ["cut off", sound.slice(0, -60), "spoilt"],
  ["without its pages", `%PDF-1.4\n${" ".repeat(150)}${sound.slice(sound.indexOf("xref"))}`, "spoilt"],
  ["only called so", "<html>Not found</html>", "spoilt"],
  ["with a password", long(locked), "locked"],
])("a document that is %s", async (_, text, state) => {
  expect(await lookAtPdf(new Blob([text]))).toBe(state);
});
