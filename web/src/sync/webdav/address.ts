import { completeBaseUrl } from "../../generation/config/channels.ts";
import type { WebdavConfig } from "../../types/ai-config.ts";

/** A manifest names paths too, and none may lead out of the user's folder. */
export const segmentsOf = (path: string): string[] =>
  path
    .trim()
    .split("/")
    .filter((segment) => !["", ".", ".."].includes(segment));

const addressOf = ({ url }: Pick<WebdavConfig, "url">, segments: string[]): string =>
  [completeBaseUrl(url).replace(/\/+$/, ""), ...segments.map(encodeURIComponent)].join("/");

export const fileAddress = (config: WebdavConfig, path: string): string =>
  addressOf(config, [...segmentsOf(config.directory), ...segmentsOf(path)]);

/** Counted from the server's address. Some servers know a folder only by the slash at its end. */
export const folderAddress = (config: WebdavConfig, segments: string[]): string => `${addressOf(config, segments)}/`;

export function authorization({ username, password }: WebdavConfig): Record<string, string> {
  if (!username && !password) return {};
  const bytes = new TextEncoder().encode(`${username}:${password}`);
  return { Authorization: `Basic ${btoa(String.fromCharCode(...bytes))}` };
}
