import type { ProjectAssetKind, ProjectAssetSource } from "../../lib/assets/records.ts";
import { isFields } from "../../lib/fields.ts";

/** A file on the server, as a manifest lists it. Those of projects say where they belong. */
export interface WebdavFileEntry {
  storageKey: string;
  path: string;
  mimeType: string;
  bytes: number;
  assetId?: string;
  projectId?: string;
  relativePath?: string;
  revision?: number;
  sha256?: string;
  originalName?: string;
  kind?: ProjectAssetKind;
  createdAt?: string;
  source?: ProjectAssetSource;
  /** Another machine didn't find it on the server, or only half of it: whoever has it sends it again. */
  isLost?: boolean;
}

/** Data and files as they came: whoever uses them reads them field by field. */
export interface WebdavManifest {
  exportedAt: string;
  data: Record<string, unknown>;
  files: unknown[];
}

const APP = "lumavane";
const HEAD = `{\n  "app": "${APP}"`;

export const manifestOf = (
  domain: string,
  data: Record<string, unknown>,
  files: readonly WebdavFileEntry[],
  exportedAt = new Date().toISOString(),
) => ({ app: APP, version: 1, domain, exportedAt, data, files });

/** An upload was cut off. Only the last line of a whole one begins with its bracket. */
const isCutShort = (text: string) =>
  (text.startsWith(HEAD) || HEAD.startsWith(text)) && !text.trimEnd().endsWith("\n}");

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** "none" for half of one: the next write mends it. "foreign" for what other programs or domains have put there. */
export function readManifestText(text: string, domain: string): WebdavManifest | "none" | "foreign" {
  const value = parse(text);
  if (!isFields(value)) return isCutShort(text) ? "none" : "foreign";
  if (value.app !== APP || value.domain !== domain) return "foreign";
  const { exportedAt, data, files } = value;
  return {
    exportedAt: typeof exportedAt === "string" ? exportedAt : new Date().toISOString(),
    data: isFields(data) ? data : {},
    files: Array.isArray(files) ? files : [],
  };
}
