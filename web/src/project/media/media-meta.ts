import { readMediaHeader } from "./headers/read-header.ts";

const META_TIMEOUT = 10_000;
/** Long enough for a page that has played something, and so may load more. */
const HIDDEN_META_TIMEOUT = 2_000;
const DEFAULT_FRAME = { width: 1280, height: 720 };

interface MeasureOptions {
  signal?: AbortSignal;
}

const abortReason = (signal: AbortSignal): Error =>
  signal.reason instanceof Error ? signal.reason : new DOMException("Aborted", "AbortError");

/** Waits for the first of some events of an element, or for the signal; then nobody listens any more. */
function firstEvent(target: EventTarget, names: readonly string[], signal?: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      reject(abortReason(signal));
      return;
    }
    const over = new AbortController();
    const end = (finish: () => void) => () => {
      over.abort();
      finish();
    };
    for (const name of names)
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
  const timer = setTimeout(() => image.dispatchEvent(new Event("timeout")), timeout);
  try {
    const event = firstEvent(image, ["load", "error", "timeout"], signal);
    if (!signal?.aborted) image.src = url;
    if ((await event) !== "load" || !image.naturalWidth || !image.naturalHeight) return null;
    return { width: image.naturalWidth, height: image.naturalHeight };
  } finally {
    clearTimeout(timer);
  }
}

/** The same for a file. */
export async function measurePicture(file: Blob): Promise<{ width: number; height: number } | null> {
  const url = URL.createObjectURL(file);
  try {
    return await loadImageMeta(url);
  } finally {
    URL.revokeObjectURL(url);
  }
}

/**
 * A page that nobody looks at may load no film and no sound until it is seen again. Meanwhile the browser would collect
 * an element that nothing else holds, and nobody would ever hear of it.
 */
export const loading = new Set<HTMLMediaElement>();

async function loadPlayable<E extends HTMLMediaElement>(element: E, url: string, signal?: AbortSignal): Promise<E> {
  const event = firstEvent(element, ["loadedmetadata", "error"], signal);
  element.preload = "metadata";
  if (!signal?.aborted) element.src = url;
  loading.add(element);
  try {
    await event;
    return element;
  } catch (error) {
    element.removeAttribute("src");
    throw error;
  } finally {
    loading.delete(element);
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
  const within = (ms: number) => AbortSignal.any([AbortSignal.timeout(ms), ...(signal ? [signal] : [])]);
  const { width, height, seconds = 0 } = await readMediaHeader(file, within(META_TIMEOUT));
  const durationMs = Math.round(seconds * 1000);
  const told: PlayableMeta = {
    ...(isFilm && width && height && { width, height }),
    ...(durationMs > 0 && durationMs < Infinity && { durationMs }),
  };
  if (told.durationMs && (told.width || !isFilm)) return told;
  const url = URL.createObjectURL(file);
  try {
    const limit = within(document.hidden ? HIDDEN_META_TIMEOUT : META_TIMEOUT);
    return { ...(await loadPlayableMeta(url, file.type, limit)), ...told };
  } catch (error) {
    if (signal?.aborted) throw error;
    return { ...(isFilm && DEFAULT_FRAME), ...told };
  } finally {
    URL.revokeObjectURL(url);
  }
}
