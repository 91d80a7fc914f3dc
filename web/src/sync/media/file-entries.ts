/*
 * Translates between the file list of a manifest and the media of this machine, without any
 * reading or sending of its own. On the way in, entries are checked field by field and those whose
 * path leaves the domain's folder are dropped. On the way out, a local medium becomes an entry,
 * and the main decision is whether it keeps its path on the server or needs a new one. Both ways
 * build on the same folder rule.
 */
import {
  PROJECT_ASSET_KINDS,
  PROJECT_ASSET_SOURCE_TYPES,
  type ProjectAssetRecord,
  type ProjectAssetSource,
} from "../../lib/assets/records.ts";
import { isFields, number, oneOf, type Reader, readFields, recordOf, text } from "../../lib/fields.ts";
import { SCRIPT_SOURCE_ROLES } from "../../types/remote-task.ts";
import type { WebdavDomain } from "../../ui/shared/settings-tables.ts";
import type { LocalMedium } from "../contract.ts";
import { nameBeside } from "../second-files.ts";
import type { Medium } from "../travel.ts";
import type { WebdavFileEntry } from "../webdav/manifest.ts";

/** Whether a path stays below a folder. On some servers and machines "\" parts folders as well. */
export function isBelow(folder: string, path: string): boolean {
  // The prefix alone would let "canvas/files/../manifest.json" through; its ".." segment stops it.
  // Empty segments rule out doubled and trailing slashes.
  const segments = path.split(/[\\/]/);
  return path.startsWith(`${folder}/`) && segments.every((segment) => !["", ".", ".."].includes(segment));
}

const filesOf = (domain: WebdavDomain) => `${domain}/files`;

const wholeNumber: Reader<number> = (value) => (Number.isInteger(value) ? (value as number) : undefined);
/**
 * Hashes are compared with ===, so both spellings are brought to lower case.
 */
const hash: Reader<string> = (value) =>
  typeof value === "string" && /^[\da-f]{64}$/i.test(value) ? value.toLowerCase() : undefined;

/** What nobody here knows is kept; what the host would refuse is left out. */
const source: Reader<ProjectAssetSource> = (value) => {
  const type = isFields(value) && oneOf(...PROJECT_ASSET_SOURCE_TYPES)(value.type);
  if (!isFields(value) || !type) return undefined;
  // The known fields are taken out first, so that a bad value can't return through the spread:
  // canvasId: 5 disappears, while an unknown note stays.
  const { canvasId: _, nodeId: __, scriptNodeId: ___, shotId: ____, role: _____, version: ______, ...others } = value;
  const known = readFields<Omit<ProjectAssetSource, "type">>(value, {
    canvasId: text,
    nodeId: text,
    scriptNodeId: text,
    shotId: text,
    role: oneOf(...SCRIPT_SOURCE_ROLES),
    version: wholeNumber,
  });
  return { ...others, ...known, type };
};

/**
 * The three names at the end are required, and an entry without one of them is dropped. Any other
 * bad field only loses itself.
 */
const readEntry = recordOf<WebdavFileEntry>(
  {
    storageKey: (value) => text(value) || undefined,
    path: text,
    mimeType: text,
    // Zero is allowed. A negative number or a text fails the first check, 1.5 the second.
    bytes: (value) => ((number(value) ?? -1) >= 0 ? wholeNumber(value) : undefined),
    assetId: text,
    projectId: text,
    relativePath: text,
    revision: wholeNumber,
    sha256: hash,
    originalName: text,
    kind: oneOf(...PROJECT_ASSET_KINDS),
    createdAt: text,
    source,
    isLost: (value) => value === true || undefined,
  },
  "storageKey",
  "path",
  "bytes",
);

/** The files of a manifest, without those that point out of their domain's folder. */
export const readFileEntries = (files: readonly unknown[], domain: WebdavDomain): WebdavFileEntry[] =>
  files
    .map(readEntry)
    .filter((entry) => entry !== undefined)
    .filter(({ path }) => isBelow(filesOf(domain), path))
    .map((entry) => ({ ...entry, mimeType: entry.mimeType || "application/octet-stream" }));

const EXTENSIONS = ["png", "jpeg", "webp", "gif", "mp4", "webm", "wav", "mpeg", "mp3"];
const OTHER_NAMES: Record<string, string> = { jpeg: "jpg", mpeg: "mp3" };

/**
 * The first match in the list wins: "audio/mpeg" gives mp3, "video/webm;codecs=vp9" gives webm.
 * Otherwise the key decides, so "image:d" without a type gets png.
 */
function extensionOf(mimeType: string, storageKey: string): string {
  const named = EXTENSIONS.find((extension) => mimeType.includes(extension));
  if (named) return OTHER_NAMES[named] ?? named;
  return storageKey.startsWith("image:") ? "png" : "bin";
}

/**
 * Hash, size and type are missing here because describeFile sets them from what was found locally.
 */
const factsOf = ({ assetId, projectId, relativePath, revision, ...record }: ProjectAssetRecord) => {
  const { originalName, kind, createdAt, source } = record;
  return { assetId, projectId, relativePath, revision, originalName, kind, createdAt, source };
};

/** A file of this machine as it goes out; the server may know it under a name already. */
export function describeFile(
  domain: WebdavDomain,
  { key }: Medium,
  { bytes, mimeType, sha256, originalName, record }: LocalMedium,
  known?: WebdavFileEntry,
  hashAt: (path: string) => string | undefined = () => undefined,
): WebdavFileEntry {
  const type = mimeType || known?.mimeType || "application/octet-stream";
  const pathOf = () => {
    if (!record) return `${filesOf(domain)}/${key.replace(/[\\/:*?"<>|]/g, "_")}.${extensionOf(type, key)}`;
    const path = `${filesOf(domain)}/projects/${record.projectId}/${record.relativePath}`;
    // Manifests of other machines may still name the earlier one, and it may be the only one that is left.
    const isTaken = known || (hashAt(path) ?? sha256) !== sha256;
    // Without a hash for that path in the manifest, nothing counts as taken.
    return isTaken && sha256 ? nameBeside(path, sha256) : path;
  };
  // A project file can change under its key, so it keeps the known path only while the hash is the
  // same. If the server has A and B lies here, B gets a name beside the old one.
  const isKnown = known && (!record || known.sha256 === sha256);
  return {
    storageKey: key,
    path: isKnown ? known.path : pathOf(),
    mimeType: type,
    bytes,
    ...(originalName && { originalName }),
    ...(record && factsOf(record)),
    ...(sha256 && { sha256 }),
  };
}
