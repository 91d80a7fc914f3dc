/** What a film or a sound says of itself, as far as it does. */
interface MediaHeader {
  width?: number;
  height?: number;
  seconds?: number;
}

/** MP3 and AAC are nothing but frames, and parts of many other files pass for one: only their start tells. */
async function beginsWithFrame(file: Blob): Promise<boolean> {
  const [a = 0, b = 0, c = 0] = new Uint8Array(await file.slice(0, 3).arrayBuffer());
  return (a === 0xff && b >= 0xe0) || String.fromCharCode(a, b, c) === "ID3";
}

async function read(file: Blob, header: MediaHeader, signal: AbortSignal): Promise<void> {
  const { ADTS, BlobSource, FLAC, Input, MATROSKA, MP3, MP4, OGG, QTFF, WAVE, WEBM } = await import("mediabunny");
  const formats = [MP4, QTFF, WEBM, MATROSKA, WAVE, FLAC, OGG, ...((await beginsWithFrame(file)) ? [MP3, ADTS] : [])];
  signal.throwIfAborted();
  const input = new Input({ source: new BlobSource(file), formats });
  // Whatever is still being read fails then.
  const close = () => input.dispose();
  signal.addEventListener("abort", close);
  try {
    const film = await input.getPrimaryVideoTrack();
    if (film) Object.assign(header, { width: await film.getDisplayWidth(), height: await film.getDisplayHeight() });
    // What others tell of their length may be false. To measure a FLAC, all of it would be read.
    const told = (await input.getFormat()) === FLAC ? await input.getDurationFromMetadata() : null;
    header.seconds = told ?? (await input.computeDuration()) - Math.max(0, await input.getFirstTimestamp());
  } finally {
    signal.removeEventListener("abort", close);
    close();
  }
}

/**
 * What is known by the time the signal ends: a recording without an index is read whole for its length. Nothing where a
 * file can't be read. A page that nobody looks at loads no film, and this needs none.
 */
export async function readMediaHeader(file: Blob, signal: AbortSignal): Promise<MediaHeader> {
  const header: MediaHeader = {};
  await read(file, header, signal).catch(() => undefined);
  return header;
}
