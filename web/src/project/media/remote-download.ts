import { decodeBase64 } from "../../lib/base64.ts";
import { responseBlob } from "../../lib/response-blob.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { fetchThroughHost } from "./host-fetch.ts";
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
    return await downloadRemoteMedia(url, AbortSignal.any([timeout.signal, ...(signal ? [signal] : [])]));
  } catch (error) {
    const stopped = stopReason({ signal });
    if (stopped) throw stopped;
    if (timeout.signal.aborted) throw new ImageTimeoutError(translate("common.imageReadFailed"));
    if (error instanceof DownloadStatusError) throw new ImageResponseError(translate("common.imageReadFailed"));
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

/** The address answered, but not with the medium. */
export class DownloadStatusError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`Failed to download remote media (${status})`);
    this.status = status;
  }
}

const blobOf = (content: BlobPart, headers: Record<string, string>): Blob =>
  new Blob([content], { type: new Headers(headers).get("content-type") ?? "application/octet-stream" });

async function downloadThroughHost(url: string, signal?: AbortSignal, namedBy?: string): Promise<Blob | undefined> {
  const host = window.lumavane?.agent;
  if (!host || !/^https?:/i.test(url)) return undefined;
  try {
    const request = { url, method: "GET", responseType: "bytes", ...(namedBy && { namedBy }) } as const;
    const { status, headers, bytes } = await fetchThroughHost(host, request, signal);
    if (status < 200 || status > 299) throw new DownloadStatusError(status);
    return bytes && blobOf(bytes as Uint8Array<ArrayBuffer>, headers);
  } catch (error) {
    // Only the host knows how far inside an address lies, and where it leads.
    if (error instanceof DownloadStatusError || namedBy) throw error;
    signal?.throwIfAborted();
    // The browser may know a way that the host doesn't, such as the system's proxy.
    return undefined;
  }
}

/** Asking the browser for a data URL of some megabytes takes it seconds. */
function decodeDataUrl(url: string): Blob | undefined {
  const [head, type] = /^data:([^,]*);base64,/i.exec(url.slice(0, 200)) ?? [];
  return head === undefined ? undefined : new Blob([decodeBase64(url.slice(head.length))], { type });
}

/**
 * The bytes at an address. Services seldom let pages read what they have made: on the desktop the host fetches it. A
 * page that tells of an error is never taken for the medium. An address that some server names may lie no further
 * inside than that server itself.
 */
export async function downloadRemoteMedia(url: string, signal?: AbortSignal, namedBy?: string): Promise<Blob> {
  signal?.throwIfAborted();
  const blob = decodeDataUrl(url) ?? (await downloadThroughHost(url, signal, namedBy));
  if (blob) return blob;
  return responseBlob(async () => {
    const response = await fetch(url, { signal });
    if (!response.ok) throw new DownloadStatusError(response.status);
    return response;
  });
}
