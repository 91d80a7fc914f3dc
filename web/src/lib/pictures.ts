import type { Size } from "../types/canvas.ts";

/** How files of the formats begin that every model with eyes can read. Gemini refuses a GIF, others one that moves. */
const BEGINNINGS = {
  "image/png": /^\x89PNG/,
  "image/jpeg": /^\xff\xd8\xff/,
  "image/webp": /^RIFF.{4}WEBP/s,
};
const FORMATS = Object.entries(BEGINNINGS);

/** The type of a picture that every model can read, whatever its name says: services refuse one with a wrong type. */
export function typeSeenByModels(file: Uint8Array): string | undefined {
  const beginning = String.fromCharCode(...file.subarray(0, 16));
  return FORMATS.find(([, pattern]) => pattern.test(beginning))?.[0];
}

/** Of a picture, what tells how the camera was held: it stands before the pixels, in pieces of at most 64 KB. */
export const HEAD_BYTES = 256 * 1024;

const JPEG_START = 0xffd8;
const JPEG_NOTES = 0xffe1;
const JPEG_PIXELS = 0xffda;
const EXIF = 0x45786966;
const PNG_START = 0x89504e47;
const PNG_NOTES = 0x65584966;
const PNG_PIXELS = 0x49444154;
const LITTLE_ENDIAN = 0x4949;
const ORIENTATION = 0x0112;
const UPRIGHT = 1;

/** Where the notes of the camera begin; 0 when there are none. */
function notesIn(file: DataView): number {
  if (file.getUint16(0) === JPEG_START) {
    for (let at = 2; file.getUint16(at) !== JPEG_PIXELS; at += 2 + file.getUint16(at + 2)) {
      if (file.getUint16(at) === JPEG_NOTES && file.getUint32(at + 4) === EXIF) return at + 10;
    }
  } else if (file.getUint32(0) === PNG_START) {
    for (let at = 8; file.getUint32(at + 4) !== PNG_PIXELS; at += 12 + file.getUint32(at)) {
      if (file.getUint32(at + 4) === PNG_NOTES) return at + 8;
    }
  }
  return 0;
}

function orientationAt(notes: number, { buffer, byteOffset, byteLength }: DataView): number {
  const view = new DataView(buffer, byteOffset + notes, byteLength - notes);
  const little = view.getUint16(0) === LITTLE_ENDIAN;
  const list = view.getUint32(4, little);
  const count = view.getUint16(list, little);
  for (let entry = list + 2; entry < list + 2 + count * 12; entry += 12) {
    if (view.getUint16(entry, little) === ORIENTATION) return view.getUint16(entry + 8, little);
  }
  return UPRIGHT;
}

/**
 * How a JPEG or PNG asks to be turned or mirrored when it is shown, from 2 to 8 as cameras note it; 1 for all others.
 * Browsers leave a WebP as it lies.
 */
export function orientationOf(file: Uint8Array): number {
  const head = new DataView(file.buffer, file.byteOffset, Math.min(file.byteLength, HEAD_BYTES));
  try {
    const notes = notesIn(head);
    const orientation = notes && orientationAt(notes, head);
    return orientation > UPRIGHT && orientation <= 8 ? orientation : UPRIGHT;
  } catch {
    // The file ends in the middle of its notes: nobody turns it.
    return UPRIGHT;
  }
}

/** The size of a picture in whole pixels when it is drawn larger or smaller. */
export const scaledSize = ({ width, height }: Size, scale: number): Size => ({
  width: Math.max(1, Math.round(width * scale)),
  height: Math.max(1, Math.round(height * scale)),
});

/** Of 255: how much a colour must differ from the ground to be seen there. */
const HARDLY_SEEN = 25;

/** Whether a picture shows on black but not on white, as a white logo does. A pixel is red, green, blue and opacity. */
export function vanishesOnWhite(pixels: Uint8Array | Uint8ClampedArray): boolean {
  let [onWhite, onBlack] = [0, 0];
  for (let at = 0; at < pixels.length; at += 4) {
    const [red = 0, green = 0, blue = 0, opacity = 0] = [pixels[at], pixels[at + 1], pixels[at + 2], pixels[at + 3]];
    onWhite = Math.max(onWhite, (255 - Math.min(red, green, blue)) * opacity);
    onBlack = Math.max(onBlack, Math.max(red, green, blue) * opacity);
  }
  return onWhite < HARDLY_SEEN * 255 && onWhite < onBlack;
}
