import type { Stats } from "node:fs";
import { open, stat } from "node:fs/promises";
import { StreamedBlob } from "../shell/streamed-blob.ts";
import { stampOf } from "./files.ts";

const PIECE = 1 << 20;

/** A file as a blob. Whoever reads it gets the whole file as it was when it was found, or a failure. */
export async function diskFile(path: string): Promise<Blob> {
  const found = await stat(path);
  return new StreamedBlob(found.size, () => readPieces(path, found));
}

async function* readPieces(path: string, found: Stats): AsyncGenerator<Uint8Array> {
  const changed = () => new Error(`The file changed while it was read: ${path}`);
  const file = await open(path);
  try {
    let left = found.size;
    for await (const piece of file.createReadStream({ highWaterMark: PIECE, autoClose: false })) {
      left -= piece.length;
      // Whoever has the last piece takes the file for whole.
      if (left <= 0 && stampOf(await file.stat()) !== stampOf(found)) throw changed();
      yield piece;
    }
    if (left > 0) throw changed();
  } finally {
    await file.close();
  }
}
