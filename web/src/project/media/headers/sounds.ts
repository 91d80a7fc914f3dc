import { type MediaHeader, partOf, textAt } from "./bytes.ts";

export async function readWav(file: Blob): Promise<MediaHeader> {
  let bytesPerSecond = 0;
  for (let at = 12; at < file.size; ) {
    const view = await partOf(file, at, 24);
    const type = textAt(view, 0, 4);
    const size = view.getUint32(4, true);
    if (type === "fmt ") bytesPerSecond = view.getUint32(16, true);
    // Who wrote it while it was made didn't know its length.
    if (type === "data") return { seconds: Math.min(size, file.size - at - 8) / bytesPerSecond };
    // Behind a damaged list silence alone would be read eight bytes at a time.
    if (size === 0) break;
    at += 8 + size + (size % 2);
  }
  return {};
}

/** The samples of a FLAC stream, whose description begins there. */
function flacSeconds(view: DataView, at: number): number {
  const rate = view.getUint32(at + 10) >>> 12;
  return ((view.getUint8(at + 13) & 15) * 2 ** 32 + view.getUint32(at + 14)) / rate;
}

export const readFlac = async (file: Blob): Promise<MediaHeader> => ({
  seconds: flacSeconds(await partOf(file, 8, 34), 0),
});

/** No page of an Ogg file is longer. */
const LONGEST_PAGE = 65_307;

/** The last page of an Ogg file counts all samples until there. */
export async function readOgg(file: Blob): Promise<MediaHeader> {
  const first = await partOf(file, 28, 64);
  const start = Math.max(0, file.size - LONGEST_PAGE);
  const end = await partOf(file, start, LONGEST_PAGE);
  const last = textAt(end, 0, end.byteLength).lastIndexOf("OggS");
  const samples = Number(end.getBigUint64(last + 6, true));
  if (textAt(first, 0, 8) === "OpusHead") return { seconds: (samples - first.getUint16(10, true)) / 48_000 };
  if (textAt(first, 1, 6) === "vorbis") return { seconds: samples / first.getUint32(12, true) };
  return textAt(first, 1, 4) === "FLAC" ? { seconds: samples / (first.getUint32(27) >>> 12) } : {};
}

interface Frame {
  bytes: number;
  samples: number;
  seconds: number;
}

const AAC_RATES = [
  96_000, 88_200, 64_000, 48_000, 44_100, 32_000, 24_000, 22_050, 16_000, 12_000, 11_025, 8_000, 7_350,
];
const MP3_RATES = [44_100, 48_000, 32_000];
const MP3_KBITS = [
  [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
  [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
];

/** A frame of MP3 or AAC tells its own length, and nothing tells that of the whole. */
function frameAt(view: DataView, at: number): Frame | undefined {
  const head = view.getUint32(at);
  if (head >>> 20 !== 0xfff && head >>> 21 !== 0x7ff) return undefined;
  const version = (head >>> 19) & 3;
  const layer = (head >>> 17) & 3;
  if (layer === 0) {
    const rate = AAC_RATES[(head >>> 10) & 15];
    const bytes = ((head & 3) << 11) | (view.getUint16(at + 4) >>> 5);
    return rate && bytes > 7 ? { bytes, samples: 1024, seconds: 1024 / rate } : undefined;
  }
  const isFirst = version === 3;
  const rate = (MP3_RATES[(head >>> 10) & 3] ?? 0) / (isFirst ? 1 : version === 2 ? 2 : 4);
  const kbits = MP3_KBITS[Number(isFirst)]?.[(head >>> 12) & 15];
  if (layer !== 1 || !rate || !kbits) return undefined;
  const samples = isFirst ? 1152 : 576;
  const bytes = Math.floor((samples * 125 * kbits) / rate) + ((head >>> 9) & 1);
  return { bytes, samples, seconds: samples / rate };
}

/** Music of an hour. What comes after that sounds as dense as what was before. */
const MOST_READ = 60_000_000;

/**
 * The first frame of an MP3 may hold a table of places in place of sound, and the samples that its encoder added at
 * both ends.
 */
function addedSamples(view: DataView): number | undefined {
  const start = textAt(view, 0, 40).search(/Xing|Info/);
  if (start < 0) return undefined;
  const both = view.getUint32(start + 140) & 0xffffff;
  return (both >>> 12) + (both & 0xfff);
}

/** MP3 and AAC, which are nothing but frames, behind words and pictures about them. */
export async function readFrames(file: Blob): Promise<MediaHeader> {
  const head = await partOf(file, 0, 10);
  const digits = [6, 7, 8, 9].map((at) => head.getUint8(at));
  const start = textAt(head, 0, 3) === "ID3" ? 10 + digits.reduce((sum, digit) => sum * 128 + digit, 0) : 0;
  const view = await partOf(file, start, MOST_READ);
  const first = frameAt(view, 0);
  if (!first) return {};
  const added = addedSamples(view);
  let at = 0;
  let seconds = added === undefined ? 0 : -first.seconds * (1 + added / first.samples);
  for (let frame: Frame | undefined = first; frame; frame = at + 8 < view.byteLength ? frameAt(view, at) : undefined) {
    seconds += frame.seconds;
    at += frame.bytes;
  }
  if (view.byteLength === MOST_READ) seconds *= (file.size - start) / at;
  // More than some words at its end: these were no frames.
  return view.byteLength > 2 * at ? {} : { seconds };
}
