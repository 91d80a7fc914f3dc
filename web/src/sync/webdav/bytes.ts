import { inSlices } from "../../lib/slices.ts";

/** Manifests have many millions of bytes, and whoever moves them in one go holds the page. */
const PIECE = 2 ** 18;

export async function bytesOf(blob: Blob): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = new Uint8Array(blob.size);
  for (let at = 0; at < blob.size; at += PIECE) {
    bytes.set(new Uint8Array(await blob.slice(at, at + PIECE).arrayBuffer()), at);
  }
  return bytes;
}

function* joined(bytes: Uint8Array<ArrayBuffer>): Generator<void, Blob> {
  const pieces: Blob[] = [];
  for (let at = 0; at < bytes.length; at += PIECE) yield void pieces.push(new Blob([bytes.subarray(at, at + PIECE)]));
  return new Blob(pieces);
}
export const blobOf = (bytes: Uint8Array<ArrayBuffer>): Promise<Blob> => inSlices(joined(bytes));
