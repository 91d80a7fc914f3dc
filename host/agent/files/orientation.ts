const TIFF_ENTRY_BYTES = 12;
const ORIENTATION_TAG = 0x0112;
/** The note stands at the beginning of a photo, before its pixels. */
const SEARCHED_BYTES = 1 << 17;

/** How a camera was held, from 1 to 8 as photos note it; 1 when nothing is said. */
export function orientationOf(photo: Uint8Array): number {
  if (photo[0] !== 0xff || photo[1] !== 0xd8) return 1;
  const head = Buffer.from(photo.buffer, photo.byteOffset, Math.min(photo.length, SEARCHED_BYTES));
  const mark = head.indexOf("Exif\0\0", 0, "latin1");
  if (mark < 0) return 1;
  const tiff = head.subarray(mark + 6);
  const isLittle = tiff.toString("latin1", 0, 2) === "II";
  const read16 = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  try {
    const list = isLittle ? tiff.readUInt32LE(4) : tiff.readUInt32BE(4);
    for (let index = 0; index < read16(list); index += 1) {
      const entry = list + 2 + index * TIFF_ENTRY_BYTES;
      if (read16(entry) !== ORIENTATION_TAG) continue;
      const value = read16(entry + 8);
      return value >= 1 && value <= 8 ? value : 1;
    }
  } catch {
    // The note leads out of what was read.
  }
  return 1;
}

/** From where in a stored picture of this size the pixel at `x`, `y` of the upright one comes. */
const SOURCES: Record<number, (x: number, y: number, width: number, height: number) => [number, number]> = {
  2: (x, y, width) => [width - 1 - x, y],
  3: (x, y, width, height) => [width - 1 - x, height - 1 - y],
  4: (x, y, _, height) => [x, height - 1 - y],
  5: (x, y) => [y, x],
  6: (x, y, _, height) => [y, height - 1 - x],
  7: (x, y, width, height) => [width - 1 - y, height - 1 - x],
  8: (x, y, width) => [width - 1 - y, x],
};

/** Turns pixels of four bytes as the camera was held. */
export function upright(pixels: Uint8Array, width: number, height: number, orientation: number) {
  const sourceOf = SOURCES[orientation];
  if (!sourceOf) return { pixels, width, height };
  const turned = orientation > 4 ? { width: height, height: width } : { width, height };
  const stored = new Uint32Array(pixels.slice().buffer);
  const shown = new Uint32Array(stored.length);
  for (let y = 0; y < turned.height; y += 1) {
    for (let x = 0; x < turned.width; x += 1) {
      const [fromX, fromY] = sourceOf(x, y, width, height);
      shown[y * turned.width + x] = stored[fromY * width + fromX] ?? 0;
    }
  }
  return { ...turned, pixels: new Uint8Array(shown.buffer) };
}
