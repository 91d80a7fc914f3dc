import { runtimeSetting } from "../../lib/endpoints.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { stopReason } from "./run-context.ts";

/** Large results of slow services take their time. */
export const IMAGE_TIMEOUT = 600_000;

/** A picture's address answered with something other than the picture. */
export class ImageResponseError extends Error {
  override name = "ImageResponseError";
}
export class ImageTimeoutError extends Error {
  override name = "ImageTimeoutError";
}

export async function fetchImageBlob(url: string, { signal }: { signal?: AbortSignal } = {}): Promise<Blob> {
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(), IMAGE_TIMEOUT);
  try {
    const response = await fetch(url, { signal: AbortSignal.any([timeout.signal, ...(signal ? [signal] : [])]) });
    if (!response.ok) throw new ImageResponseError(translate("common.imageReadFailed"));
    return await response.blob();
  } catch (error) {
    const stopped = stopReason({ signal });
    if (stopped) throw stopped;
    if (timeout.signal.aborted) throw new ImageTimeoutError(translate("common.imageReadFailed"));
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

const DOWNLOAD_FAILED = "Failed to download remote media";

/** The address answered, but not with the medium. */
export class DownloadStatusError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`${DOWNLOAD_FAILED} (${status})`);
    this.status = status;
  }
}

/** A page that tells of an error is never taken for the medium. */
export async function downloadDirectly(url: string, signal?: AbortSignal): Promise<Blob> {
  const response = await fetch(url, { signal });
  if (!response.ok) throw new DownloadStatusError(response.status);
  return response.blob();
}

/** Media of this storage can't be read across origins: the host fetches them for the page. */
export function isAllowedMediaOrigin(url: string): boolean {
  const allowed = runtimeSetting("REMOTE_MEDIA_ORIGIN");
  if (!URL.canParse(url) || !URL.canParse(allowed)) return false;
  const { origin, username, password } = new URL(url);
  return origin === new URL(allowed).origin && !username && !password;
}

async function downloadThroughHost(
  { fetch: request, abortFetch }: Pick<NonNullable<Window["lumavane"]>["agent"], "fetch" | "abortFetch">,
  url: string,
  signal: AbortSignal,
): Promise<Blob> {
  const id = crypto.randomUUID();
  const over = new AbortController();
  const stopped = new Promise<never>((_, reject) => {
    const stop = () => {
      void abortFetch(id).catch(() => undefined);
      reject(signal.reason);
    };
    signal.addEventListener("abort", stop, { signal: over.signal });
  });
  try {
    const reply = await Promise.race([request({ id, url, method: "GET", responseType: "bytes" }), stopped]);
    if (reply.error !== undefined) throw new Error(reply.error);
    if (reply.status < 200 || reply.status > 299) throw new DownloadStatusError(reply.status);
    if (!(reply.bytes instanceof Uint8Array)) throw new Error("missing_bytes");
    const type = new Headers(reply.headers).get("content-type") ?? "application/octet-stream";
    return new Blob([reply.bytes as Uint8Array<ArrayBuffer>], { type });
  } catch (error) {
    if (error instanceof DownloadStatusError) throw error;
    throw stopReason({ signal }) ?? new Error(DOWNLOAD_FAILED, { cause: error });
  } finally {
    over.abort();
  }
}

export async function downloadRemoteMedia(url: string, signal: AbortSignal): Promise<Blob> {
  const stopped = stopReason({ signal });
  if (stopped) throw stopped;
  const agent = window.lumavane?.agent;
  return agent && isAllowedMediaOrigin(url) ? downloadThroughHost(agent, url, signal) : downloadDirectly(url, signal);
}
