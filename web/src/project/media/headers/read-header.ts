import { type MediaHeader, partOf, textAt } from "./bytes.ts";
import { readMp4 } from "./mp4.ts";
import { readFlac, readFrames, readOgg, readWav } from "./sounds.ts";
import { readWebm } from "./webm.ts";

const FORMATS: readonly [start: RegExp, read: (file: Blob) => Promise<MediaHeader | undefined>][] = [
  [/^.{4}(?:ftyp|moov|wide|mdat|free)/s, readMp4],
  [/^.E\xdf\xa3/s, readWebm],
  [/^RIFF.{4}WAVE/s, readWav],
  [/^fLaC/, readFlac],
  [/^OggS/, readOgg],
  [/^(?:ID3|\xff[\xe0-\xff])/, readFrames],
];

/**
 * What a film or a sound says of itself, known by its first bytes; nothing where it can't be read. A page that nobody
 * looks at loads no film, and this needs none.
 */
export async function readMediaHeader(file: Blob): Promise<MediaHeader> {
  try {
    const start = textAt(await partOf(file, 0, 12), 0, 12);
    const [, read] = FORMATS.find(([pattern]) => pattern.test(start)) ?? [];
    return (await read?.(file)) ?? {};
  } catch {
    return {};
  }
}
