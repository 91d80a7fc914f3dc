/*
 * Walks the tagged elements at the head of a film for its size and length. readWebm takes an id
 * and a size with numberAt, enters the containers in INSIDE, steps over the rest, and keeps small
 * values in a map from which the answer is made at the end. What lies beyond the first HEAD bytes
 * stays undefined.
 */
import { type MediaHeader, partOf } from "./bytes.ts";

/** What comes before the first picture; covers and lists of places may stand there too. */
const HEAD = 1_000_000;

const SEGMENT = 0x18538067;
const INFO = 0x1549a966;
const TIME_SCALE = 0x2ad7b1;
const DURATION = 0x4489;
const TRACKS = 0x1654ae6b;
const TRACK = 0xae;
const FILM = 0xe0;
const WIDTH = 0xb0;
const HEIGHT = 0xba;
const SHOWN_WIDTH = 0x54b0;
const SHOWN_HEIGHT = 0x54ba;
const INSIDE = new Set([SEGMENT, INFO, TRACKS, TRACK, FILM]);

/** A number whose leading zeros tell its length. Without `isId` the bit that ends them doesn't count. */
function numberAt(view: DataView, at: number, isId: boolean): { value: number; length: number } {
  const first = view.getUint8(at);
  // clz32 counts over 32 bits, 24 of them above the byte: 0x1a gives 27, so the number takes 4
  // bytes.
  const length = Math.clz32(first) - 23;
  let value = isId ? first : first & (0xff >> length);
  for (let i = 1; i < length; i += 1) value = value * 256 + view.getUint8(at + i);
  return { value, length };
}

/** WebM and Matroska. */
export async function readWebm(file: Blob): Promise<MediaHeader> {
  const view = await partOf(file, 0, HEAD);
  const found = new Map<number, number>();
  for (let at = 0; at + 12 < view.byteLength; ) {
    const id = numberAt(view, at, true);
    const size = numberAt(view, at + id.length, false);
    const start = at + id.length + size.length;
    at = INSIDE.has(id.value) ? start : start + size.value;
    // The first value of an id wins, so a later track can't change the size. A value that the head
    // cuts off is left out.
    if (INSIDE.has(id.value) || found.has(id.value) || at > view.byteLength || size.value > 8) continue;
    if (id.value === DURATION) found.set(DURATION, size.value === 4 ? view.getFloat32(start) : view.getFloat64(start));
    else found.set(id.value, whole(view, start, size.value));
  }
  // Counted in units of TIME_SCALE nanoseconds: 5000 at the default of 1,000,000 makes 5 seconds.
  const duration = found.get(DURATION);
  return {
    width: found.get(SHOWN_WIDTH) ?? found.get(WIDTH),
    height: found.get(SHOWN_HEIGHT) ?? found.get(HEIGHT),
    seconds: duration && (duration * (found.get(TIME_SCALE) ?? 1_000_000)) / 1e9,
  };
}

function whole(view: DataView, start: number, length: number): number {
  let value = 0;
  for (let i = 0; i < length; i += 1) value = value * 256 + view.getUint8(start + i);
  return value;
}
