/** What a film or a sound says of itself, as far as it does. */
interface MediaHeader {
  width?: number;
  height?: number;
  seconds?: number;
}

async function read(file: Blob): Promise<MediaHeader> {
  const { ADTS, BlobSource, FLAC, Input, MATROSKA, MP3, MP4, OGG, QTFF, WAVE, WEBM } = await import("mediabunny");
  const films = [MP4, QTFF, WEBM, MATROSKA];
  // Some films of other kinds would pass for an MP3.
  const formats = file.type.startsWith("video/") ? films : [...films, WAVE, FLAC, OGG, MP3, ADTS];
  const input = new Input({ source: new BlobSource(file), formats });
  try {
    const film = await input.getPrimaryVideoTrack();
    // What others tell of their length may be false. To measure a FLAC, all of it would be read.
    const told = (await input.getFormat()) === FLAC ? await input.getDurationFromMetadata() : null;
    return {
      ...(film && { width: await film.getDisplayWidth(), height: await film.getDisplayHeight() }),
      seconds: told ?? (await input.computeDuration()) - Math.max(0, await input.getFirstTimestamp()),
    };
  } finally {
    input.dispose();
  }
}

/** Nothing where a file can't be read. A page that nobody looks at loads no film, and this needs none. */
export const readMediaHeader = (file: Blob): Promise<MediaHeader> => read(file).catch(() => ({}));
