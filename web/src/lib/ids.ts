import { customAlphabet, nanoid } from "nanoid";

/** 21 characters of the URL-safe alphabet, or as many as asked for. */
export const randomId = (length?: number): string => nanoid(length);

/** The browser's own is only for pages with HTTPS. */
export function randomUuid(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  bytes[6] = ((bytes[6] ?? 0) & 0x0f) | 0x40;
  bytes[8] = ((bytes[8] ?? 0) & 0x3f) | 0x80;
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}

const suffix = customAlphabet("0123456789abcdefghijklmnopqrstuvwxyz", 5);

/** The id of a node made by hand: its type, the time in milliseconds and five characters. */
export const nodeId = (type: string, now = Date.now()): string => `${type}-${now}-${suffix()}`;
