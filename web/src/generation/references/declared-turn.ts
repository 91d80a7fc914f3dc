const START = 0xffd8;
const NOTES = 0xffe1;
const PIXELS = 0xffda;
const EXIF = 0x45786966;
const LITTLE_ENDIAN = 0x4949;
const ORIENTATION = 0x0112;
const UPRIGHT = 1;
/** The notes of a photograph stand at its beginning, and each of its segments is at most 64 KB long. */
const HEAD = 256 * 1024;

/** The orientation in a block of Exif notes. */
function orientationIn(notes: DataView): number {
  const little = notes.getUint16(0) === LITTLE_ENDIAN;
  const list = notes.getUint32(4, little);
  const count = notes.getUint16(list, little);
  for (let i = 0; i < count; i += 1) {
    const entry = list + 2 + i * 12;
    if (notes.getUint16(entry, little) === ORIENTATION) return notes.getUint16(entry + 8, little);
  }
  return UPRIGHT;
}

/** Whether a JPEG file asks to be turned or mirrored when it is shown. */
export async function isTurned(file: Blob): Promise<boolean> {
  const head = new DataView(await file.slice(0, HEAD).arrayBuffer());
  try {
    if (head.getUint16(0) !== START) return false;
    for (let at = 2; head.getUint16(at) !== PIXELS; at += 2 + head.getUint16(at + 2)) {
      if (head.getUint16(at) !== NOTES || head.getUint32(at + 4) !== EXIF) continue;
      return orientationIn(new DataView(head.buffer, at + 10)) !== UPRIGHT;
    }
  } catch {
    // The file ends in the middle of its notes: nobody turns it.
  }
  return false;
}
