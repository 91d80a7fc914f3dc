import { isFields } from "../lib/script/fields.ts";
import { collectProjectFileAssetRefs } from "../project/media/project-file-references.ts";
import type { Canvas, Project } from "../types/canvas.ts";
import type { AssetRef, ProjectFileAssetRef } from "../types/media.ts";
import { withoutObjectUrls, withRefs } from "./addresses.ts";
import { restingCanvas } from "./runs.ts";
import { sha256 } from "./sha256.ts";

/** What one side knows of the files that its canvases name, for one sync. */
export interface SideFiles {
  /** Of the file on this side; of one that is missing here, what the manifest says of it. */
  sha256Of(ref: ProjectFileAssetRef): string | undefined;
  /** The reference under which a medium goes to other machines. */
  travelRef?(ref: AssetRef): AssetRef;
}

const MAX_VERSIONS = 100;
const ID_LENGTH = 32;
/** An id that every machine makes alike from the same texts. */
export const idOf = (...parts: string[]): string => sha256(JSON.stringify(parts)).slice(0, ID_LENGTH);

/**
 * Titles of canvases that stand beside another version. Both languages know all of them: machines that find the same
 * other version would otherwise take each other's for a third one.
 */
const OTHER_VERSION = / \(other version\)$|（另一版本）$/;
export const isOtherVersion = (title: string): boolean => OTHER_VERSION.test(title);

/** The same text for the same data, in whatever order their fields stand. */
function canonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonical).join()}]`;
  if (!isFields(value)) return JSON.stringify(value) ?? "null";
  const fields = Object.keys(value).filter((field) => value[field] !== undefined);
  return `{${fields
    .sort()
    .map((field) => `${JSON.stringify(field)}:${canonical(value[field])}`)
    .join()}}`;
}
export const isEqual = (a: unknown, b: unknown): boolean => a === b || canonical(a) === canonical(b);

/** A record at rest as it goes to other machines. */
export const travelling = <T>(value: T, { travelRef }: Pick<SideFiles, "travelRef">): T =>
  withoutObjectUrls(travelRef ? withRefs(value, travelRef) : value);

function hashCanvas(canvas: Canvas, projectId: string, files: SideFiles): string {
  const {
    createdAt: _,
    updatedAt: __,
    viewport: ___,
    versions: ____,
    ...content
  } = travelling(restingCanvas(canvas), files);
  const title = content.title.replace(OTHER_VERSION, "\n");
  const refs = collectProjectFileAssetRefs(content);
  const hashes = refs.map((ref) => [ref.projectId, ref.assetId, files.sha256Of(ref) ?? ""]);
  return sha256(canonical([projectId, { ...content, title }, hashes]));
}

const hashed = new WeakMap<SideFiles, WeakMap<Canvas, { projectId: string; content: string }>>();

/** Spares the page the hashing of what a worker has hashed. */
export function rememberContent(canvas: Canvas, projectId: string, files: SideFiles, content: string): string {
  const known = hashed.get(files) ?? new WeakMap();
  hashed.set(files, known.set(canvas, { projectId, content }));
  return content;
}

/** What the user has made of a canvas, as a hash: looking at it changes nothing. */
export function canvasContent(canvas: Canvas, projectId: string, files: SideFiles): string {
  const known = hashed.get(files)?.get(canvas);
  if (known?.projectId === projectId) return known.content;
  return rememberContent(canvas, projectId, files, hashCanvas(canvas, projectId, files));
}

/** The project's own fields; its canvases have versions of their own. */
export function projectContent(project: Project): string {
  const { createdAt: _, updatedAt: __, canvases: ___, workspacePath: ____, ...rest } = project;
  const { versions: _____, deletedCanvases: ______, ...content } = rest;
  return sha256(canonical(content));
}

interface Versioned {
  versions?: string[];
}

/** Records from outside may hold anything there. */
export const versionsOf = ({ versions }: Versioned): string[] =>
  Array.isArray(versions) ? versions.filter((id) => typeof id === "string") : [];

/** Gives a record that was changed since its first version a new one. */
export function stamped<T extends Versioned>(record: T, content: string): T {
  const versions = versionsOf(record);
  const [first, before = ""] = versions;
  if (first !== undefined && first === idOf(content, before)) return record;
  return { ...record, versions: [idOf(content, first ?? ""), ...versions].slice(0, MAX_VERSIONS) };
}

/** Whether a record has been made from the other one, or is the same. */
export function isMadeFrom(record: Versioned, other: Versioned): boolean {
  const [first] = versionsOf(other);
  return first !== undefined && versionsOf(record).includes(first);
}

/** The versions of a record that takes the place of another one which it wasn't made from. */
export function joinedVersions(winner: Versioned, loser: Versioned, content: string): string[] {
  const [mine, theirs] = [versionsOf(winner), versionsOf(loser)];
  // Machines that join the same two get the same id, whoever comes first.
  const meeting = idOf(...[mine[0] ?? "", theirs[0] ?? ""].sort());
  // By turns, so that neither side's latest are cut off.
  const turns = Array.from({ length: Math.max(mine.length, theirs.length) }, (_, index) => [
    mine[index],
    theirs[index],
  ]);
  const known = new Set([meeting, ...turns.flat().filter((id) => id !== undefined)]);
  return [idOf(content, meeting), ...known].slice(0, MAX_VERSIONS);
}
