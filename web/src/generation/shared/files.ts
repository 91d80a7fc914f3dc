/*
 * Converts between blobs, data URLs and files, and tells their sizes. The data URL is the common
 * form: its header gives the type, and what follows the comma is the base64 payload. Byte sizes
 * are computed from the length of that text, without decoding it.
 */
import { decodeBase64 } from "../../lib/base64.ts";
import { loadImageMeta } from "../../project/media/media-meta.ts";
import { translate } from "../../ui/i18n/runtime.ts";

const META_TIMEOUT = 3_000;
const UNKNOWN_EDGE = 1024;

export function readFileAsDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    // The reader's own error is kept as the cause behind the translated message.
    reader.onerror = () => reject(new Error(translate("common.imageReadFailed"), { cause: reader.error }));
    reader.readAsDataURL(blob);
  });
}

/** The type that a data URL declares, or an empty text. */
export const dataUrlType = (dataUrl: string): string => /^data:([^;,]*)/i.exec(dataUrl)?.[1] ?? "";

/** Never fails: a picture that can't be measured counts as a square. */
export async function readImageMeta(dataUrl: string): Promise<{ width: number; height: number; mimeType: string }> {
  // A failure becomes null here, so both edges fall back below; an edge of 0 is replaced as well,
  // each on its own.
  const size = await loadImageMeta(dataUrl, {}, META_TIMEOUT).catch(() => null);
  return {
    width: size?.width || UNKNOWN_EDGE,
    height: size?.height || UNKNOWN_EDGE,
    mimeType: dataUrlType(dataUrl) || "image/png",
  };
}

/**
 * Without a comma the search gives -1 and the slice starts at 0, so bare base64 passes through
 * whole.
 */
const payloadOf = (dataUrl: string) => dataUrl.slice(dataUrl.indexOf(",") + 1);

export const withJpegExtension = (name: string): string => `${name.replace(/\.[^.]*$/, "")}.jpg`;

export function dataUrlToFile({ dataUrl, type, name }: { dataUrl: string; type?: string; name?: string }): File {
  // The type in the data URL wins over the one handed in, which counts only when the header has
  // none.
  const mimeType = dataUrlType(dataUrl) || type || "image/png";
  const given = name || "reference.png";
  const fileName = mimeType === "image/jpeg" ? withJpegExtension(given) : given;
  return new File([decodeBase64(payloadOf(dataUrl))], fileName, { type: mimeType });
}

export function getDataUrlByteSize(dataUrl: string): number {
  // A text without a comma counts as empty here, unlike in payloadOf.
  const payload = dataUrl.includes(",") ? payloadOf(dataUrl) : "";
  const padding = payload.endsWith("==") ? 2 : Number(payload.endsWith("="));
  // Four characters carry three bytes and each "=" takes one away: "AP8=" gives 3 - 1 = 2.
  return Math.max(0, Math.floor((payload.length * 3) / 4) - padding);
}

const UNITS = ["B", "KB", "MB", "GB"];

export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return "";
  let value = bytes;
  let unit = 0;
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  // Whole bytes and values from 10 up have no decimals: 1536 is divided once and reads "1.5 KB",
  // while 10,240 reads "10 KB".
  return `${value.toFixed(unit === 0 || value >= 10 ? 0 : 1)} ${UNITS[unit]}`;
}

/** The utilities together, for parts that load them on demand. */
export const fileUtilsModule = { dataUrlToFile, formatBytes, getDataUrlByteSize, readFileAsDataUrl, readImageMeta };
