import { isFields } from "../lib/fields.ts";
import { sha256 } from "../lib/sha256.ts";
import { projectFileKey } from "../project/media/project-file-references.ts";
import type { Canvas, CanvasNode, Project } from "../types/canvas.ts";
import type { ProjectFileAssetRef } from "../types/media.ts";
import { withoutObjectUrls } from "./addresses.ts";
import { collectMedia, fileIn, type Medium } from "./named-media.ts";
import { restingNode } from "./runs.ts";

/** What one side knows of the files that its canvases name, for one sync. */
export interface SideFiles {
  /** Of the file on this side; of one that is missing here, what the manifest says of it. */
  sha256Of(ref: ProjectFileAssetRef): string | undefined;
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

/**
 * The same text for the same data, in whatever order their fields stand. Files of projects are only counted in it: what
 * they are to each side goes to `files`.
 */
function canonical(value: unknown, files?: ProjectFileAssetRef[]): string {
  const file = files && fileIn(value);
  if (file) return `file${files.push(file)}`;
  if (Array.isArray(value)) return `[${value.map((one) => canonical(one, files)).join()}]`;
  if (!isFields(value)) return JSON.stringify(value) ?? "null";
  const fields = Object.keys(value).filter((field) => value[field] !== undefined);
  return `{${fields
    .sort()
    .map((field) => `${JSON.stringify(field)}:${canonical(value[field], files)}`)
    .join()}}`;
}
export const isEqual = (a: unknown, b: unknown): boolean => a === b || canonical(a) === canonical(b);

/** Fields in which a record may differ from itself: times, places on the screen, and what has a hash of its own. */
function substanceOf(record: object): object {
  if ("canvases" in record) {
    const { createdAt: _, updatedAt: __, canvases: ___, workspacePath: ____, ...rest } = record as Project;
    const { versions: _____, deletedCanvases: ______, ...content } = rest;
    return content;
  }
  if ("nodes" in record) {
    const { createdAt: _, updatedAt: __, viewport: ___, versions: ____, ...rest } = record as Canvas;
    const { nodes: _____, connections: ______, ...content } = rest;
    return { ...content, title: content.title.replace(OTHER_VERSION, "\n") };
  }
  return "metadata" in record ? restingNode(record as CanvasNode) : record;
}

interface Look {
  hash: string;
  media: readonly Medium[];
  /** In the order in which they count. */
  files: readonly ProjectFileAssetRef[];
}
const looks = new WeakMap<object, Look>();

/** Records are never changed in place: each is looked at once. */
function lookAt(record: object): Look {
  const known = looks.get(record);
  if (known) return known;
  const substance = withoutObjectUrls(substanceOf(record));
  const files: ProjectFileAssetRef[] = [];
  const look = { hash: idOf(canonical(substance, files)), media: collectMedia(substance), files };
  looks.set(record, look);
  return look;
}

/** The media that a record names; a canvas's nodes and a project's canvases are records of their own. */
export const mediaOf = (record: object): readonly Medium[] => lookAt(record).media;

/** Remembers for each side what was made of an object. */
function remembered<K extends object, T>(make: (one: K, files: SideFiles) => T) {
  const sides = new WeakMap<SideFiles, WeakMap<K, T>>();
  return (one: K, files: SideFiles): T => {
    const known = sides.get(files) ?? new WeakMap<K, T>();
    sides.set(files, known);
    const found = known.get(one) ?? make(one, files);
    known.set(one, found);
    return found;
  };
}

/** The same file may lie under another reference elsewhere: only where nobody knows what it is, its reference counts. */
const withFiles = remembered((record: object, { sha256Of }) => {
  const { hash, files } = lookAt(record);
  return idOf(hash, ...files.map((ref) => sha256Of(ref) ?? projectFileKey(ref)));
});

/** What the user has made of such a record, with its files. */
export function contentOf(record: object, files: SideFiles): string {
  const look = lookAt(record);
  return look.files.length > 0 ? withFiles(record, files) : look.hash;
}

/** Of hashes a simple sum is as good as another hash, and thousands of them are summed up in a merge. */
const contentOfList = remembered((list: readonly object[], files) => {
  const sums = [0, 0, 0, 0];
  for (const record of list) {
    const content = contentOf(record, files);
    for (let part = 0; part < 4; part++) {
      const word = Number.parseInt(content.slice(part * 8, part * 8 + 8), 16);
      sums[part] = (Math.imul(sums[part] as number, 0x9e3779b1) + word) | 0;
    }
  }
  return [list.length, ...sums].join();
});

const noFiles: SideFiles = { sha256Of: () => undefined };
/** The project's own fields; its canvases have versions of their own. */
export const projectContent = (project: Project): string => contentOf(project, noFiles);

/** What the user has made of a canvas, as a hash: looking at it changes nothing. */
export const canvasContent = (canvas: Canvas, projectId: string, files: SideFiles): string =>
  idOf(
    projectId,
    contentOf(canvas, files),
    contentOfList(canvas.nodes, files),
    contentOfList(canvas.connections, files),
  );

/** Looks at all records in small steps, so that a merge knows them, and answers which media they name. */
export function* namedMedia(projects: readonly Project[], others: readonly object[]): Generator<void, Medium[]> {
  const found = new Map<string, Medium>();
  const add = (record: object) => {
    for (const medium of mediaOf(record)) if (!found.has(medium.key)) found.set(medium.key, medium);
  };
  for (const project of projects) {
    add(project);
    for (const canvas of project.canvases) {
      add(canvas);
      for (const record of [...canvas.nodes, ...canvas.connections]) yield add(record);
    }
  }
  for (const record of others) yield add(record);
  return [...found.values()];
}

/** The same for their contents, once the files are known. */
export function* weigh(projects: readonly Project[], files: SideFiles): Generator<void, void> {
  for (const { id, canvases } of projects) {
    for (const canvas of canvases) {
      for (const record of canvas.nodes) yield void contentOf(record, files);
      yield void canvasContent(canvas, id, files);
    }
  }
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
