/*
 * Sends bytes through blobOf and back through bytesOf.
 */
import { expect, test } from "vitest";
import { blobOf, bytesOf } from "./bytes.ts";

test("bytes that are moved in pieces stay the same", async () => {
  // Empty, less than one piece, exactly one, and two with a rest of 175_713 bytes.
  for (const length of [0, 3, 2 ** 18, 700_001]) {
    const bytes = Uint8Array.from({ length }, (_, index) => (index * 7) % 251);
    const blob = await blobOf(bytes);
    expect(blob.size).toBe(length);
    expect(Buffer.compare(await bytesOf(blob), bytes)).toBe(0);
  }
});
