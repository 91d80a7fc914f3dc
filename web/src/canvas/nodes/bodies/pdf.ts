/** "locked": it may ask for a password. */
export type PdfState = "sound" | "locked" | "spoilt";

const PART = 4 * 1024 * 1024;
const textIn = async (file: Blob, start: number, end?: number): Promise<string> =>
  new TextDecoder("latin1").decode(await file.slice(start, end).arrayBuffer());

/**
 * Whether the browser's viewer can show a document without a word to the user. Otherwise it opens a dialog of its own,
 * which takes the keyboard from wherever he is typing, and whose first key may load the whole program anew.
 */
export async function lookAtPdf(file: Blob): Promise<PdfState> {
  const isWhole = (await textIn(file, 0, 1024)).includes("%PDF-") && (await textIn(file, -4096)).includes("startxref");
  if (!isWhole) return "spoilt";
  let hasPages = false;
  for (let start = 0; start < file.size; start += PART) {
    const text = await textIn(file, start, start + PART + "/Encrypt".length);
    if (text.includes("/Encrypt")) return "locked";
    // The list of pages, or the packed objects that hold it.
    hasPages ||= /\/Pages|\/ObjStm/.test(text);
  }
  return hasPages ? "sound" : "spoilt";
}
