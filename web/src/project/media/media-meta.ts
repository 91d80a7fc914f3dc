import { readMediaHeader } from "./headers/read-header.ts";

const META_TIMEOUT = 10_000;
/** A page that nobody looks at may load no film and no sound, until it has played some. */
const HIDDEN_META_TIMEOUT = 2_000;
const DEFAULT_FRAME = { width: 1280, height: 720 };

interface MeasureOptions {
  signal?: AbortSignal;
}

const abortReason = (signal: AbortSignal): Error =>
  signal.reason instanceof Error ? signal.reason : new DOMException("Aborted", "AbortError");

/**
 * Waits for the first of some events of an element, or for the signal; then nobody listens any more. When the time is
 * over, its own "timeout" comes: the timer also keeps the browser from collecting an element that nobody else holds.
 */
function firstEvent(
  target: EventTarget,
  names: readonly string[],
  { timeout, signal }: MeasureOptions & { timeout: number },
): Promise<string> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      reject(abortReason(signal));
      return;
    }
    const over = new AbortController();
    const timer = setTimeout(() => target.dispatchEvent(new Event("timeout")), timeout);
    const end = (finish: () => void) => () => {
      clearTimeout(timer);
      over.abort();
      finish();
    };
    for (const name of [...names, "timeout"])
      target.addEventListener(
        name,
        end(() => resolve(name)),
        { signal: over.signal },
      );
    if (signal)
      signal.addEventListener(
        "abort",
        end(() => reject(abortReason(signal))),
        { signal: over.signal },
      );
  });
}

/** The size of a picture, or null when it can't be shown. */
export async function loadImageMeta(
  url: string,
  { signal }: MeasureOptions = {},
  timeout = META_TIMEOUT,
): Promise<{ width: number; height: number } | null> {
  const image = new Image();
  const event = firstEvent(image, ["load", "error"], { timeout, signal });
  if (!signal?.aborted) image.src = url;
  if ((await event) !== "load" || !image.naturalWidth || !image.naturalHeight) return null;
  return { width: image.naturalWidth, height: image.naturalHeight };
}

async function loadPlayable<E extends HTMLMediaElement>(element: E, url: string, signal?: AbortSignal): Promise<E> {
  const timeout = document.hidden ? HIDDEN_META_TIMEOUT : META_TIMEOUT;
  const event = firstEvent(element, ["loadedmetadata", "error"], { timeout, signal });
  element.preload = "metadata";
  if (!signal?.aborted) element.src = url;
  try {
    if ((await event) === "timeout") element.removeAttribute("src");
    return element;
  } catch (error) {
    element.removeAttribute("src");
    throw error;
  }
}

const duration = ({ duration: seconds }: HTMLMediaElement): { durationMs?: number } =>
  Number.isFinite(seconds) ? { durationMs: Math.round(seconds * 1000) } : {};

export async function loadVideoMeta(
  url: string,
  signal?: AbortSignal,
): Promise<{ width: number; height: number; durationMs?: number }> {
  const video = await loadPlayable(document.createElement("video"), url, signal);
  return {
    width: video.videoWidth || DEFAULT_FRAME.width,
    height: video.videoHeight || DEFAULT_FRAME.height,
    ...duration(video),
  };
}

export async function loadAudioMeta(url: string, signal?: AbortSignal): Promise<{ durationMs?: number }> {
  return duration(await loadPlayable(document.createElement("audio"), url, signal));
}

export type PlayableMeta = { width?: number; height?: number; durationMs?: number };

/** Measures films and sounds; other files have nothing to measure. */
export async function loadPlayableMeta(url: string, mimeType: string, signal?: AbortSignal): Promise<PlayableMeta> {
  if (mimeType.startsWith("video/")) return loadVideoMeta(url, signal);
  if (mimeType.startsWith("audio/")) return loadAudioMeta(url, signal);
  return {};
}

/** The same for a file, which tells most of it itself, also while nobody looks at the page. */
export async function measurePlayable(file: Blob, signal?: AbortSignal): Promise<PlayableMeta> {
  const isFilm = file.type.startsWith("video/");
  if (!isFilm && !file.type.startsWith("audio/")) return {};
  const { width, height, seconds } = await readMediaHeader(file);
  const told: PlayableMeta = {
    ...(isFilm && width && height && { width, height }),
    ...(seconds && { durationMs: Math.round(seconds * 1000) }),
  };
  if (told.durationMs && (told.width || !isFilm)) return told;
  const url = URL.createObjectURL(file);
  try {
    return { ...(await loadPlayableMeta(url, file.type, signal)), ...told };
  } finally {
    URL.revokeObjectURL(url);
  }
}
