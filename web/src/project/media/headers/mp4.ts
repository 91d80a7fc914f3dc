/*
 * Reads the length and picture size of an MP4-like file from its nested boxes. The top level is
 * walked with reads of 16 bytes, so the large media data is skipped, and only the "moov" box is
 * loaded whole. Within it, positions count from its own content, and the generator and path search
 * find the boxes that hold the values.
 */
import { type MediaHeader, partOf, textAt } from "./bytes.ts";

/** The list of all frames of a very long film stays below this. */
const LARGEST_INDEX = 64_000_000;

interface Box {
  type: string;
  /** Where its content begins and ends. */
  start: number;
  end: number;
}

/**
 * "at" is the place in the view, "from" the same place in the file or view that the result refers
 * to. A size of 1 means that 64 bits follow, 0 that the box reaches to the end. A size below the
 * header's is refused, since the walk could otherwise stand still.
 */
function boxAt(view: DataView, at: number, from: number, end: number): Box | undefined {
  if (at + 8 > view.byteLength) return undefined;
  const short = view.getUint32(at);
  const isLong = short === 1 && at + 16 <= view.byteLength;
  const size = isLong ? Number(view.getBigUint64(at + 8)) : short || end - from;
  const head = isLong ? 16 : 8;
  return size < head
    ? undefined
    : { type: textAt(view, at + 4, 4), start: from + head, end: Math.min(from + size, end) };
}

function* boxesIn(view: DataView, { start, end }: Pick<Box, "start" | "end">): Generator<Box> {
  for (let at = start; at < end; ) {
    const box = boxAt(view, at, at, end);
    if (!box) return;
    yield box;
    at = box.end;
  }
}

/**
 * Follows the first box of each name on the path and does not go back to try a later one.
 */
function find(view: DataView, within: Pick<Box, "start" | "end">, ...path: string[]): Box | undefined {
  const [first, ...rest] = path;
  const found = [...boxesIn(view, within)].find(({ type }) => type === first);
  return found && rest.length > 0 ? find(view, found, ...rest) : found;
}

/** Seconds, from a box that holds a time scale and a length; the second version has longer fields. */
function secondsOf(view: DataView, { start }: Box): number {
  const isLong = view.getUint8(start) === 1;
  // With a scale of 1000 and a length of 600 this gives 0.6 seconds.
  const scale = view.getUint32(start + (isLong ? 20 : 12));
  const length = isLong ? Number(view.getBigUint64(start + 24)) : view.getUint32(start + 16);
  return length / scale;
}

/** As the film is shown: telephones record upright films lying, and say so. */
function sizeOf(view: DataView, { start }: Box): Pick<MediaHeader, "width" | "height"> {
  const matrix = start + (view.getUint8(start) === 1 ? 52 : 40);
  // A first matrix value of zero with a second that isn't means a quarter turn, so the sides are
  // swapped.
  const isTurned = view.getInt32(matrix) === 0 && view.getInt32(matrix + 4) !== 0;
  // The sizes are fixed-point numbers with 16 fractional bits: 4194304 / 65536 = 64.
  const [width, height] = [36, 40].map((at) => Math.round(view.getUint32(matrix + at) / 2 ** 16));
  return isTurned ? { width: height, height: width } : { width, height };
}

/** MP4, M4A and MOV. */
export async function readMp4(file: Blob): Promise<MediaHeader | undefined> {
  for (let at = 0; at < file.size; ) {
    const box = boxAt(await partOf(file, at, 16), 0, at, file.size);
    if (!box) return undefined;
    at = box.end;
    if (box.type !== "moov") continue;
    if (box.end - box.start > LARGEST_INDEX) return undefined;
    const view = await partOf(file, box.start, box.end - box.start);
    const all = { start: 0, end: view.byteLength };
    const whole = find(view, all, "mvhd");
    const isFilm = (track: Box) => {
      const handler = find(view, track, "mdia", "hdlr");
      return handler !== undefined && textAt(view, handler.start + 8, 4) === "vide";
    };
    // A file with sound only has no such track and gives just its length.
    const film = [...boxesIn(view, all)].find((track) => track.type === "trak" && isFilm(track));
    const shape = film && find(view, film, "tkhd");
    return { ...(whole && { seconds: secondsOf(view, whole) }), ...(shape && sizeOf(view, shape)) };
  }
  return undefined;
}
