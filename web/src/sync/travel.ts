import { readScriptEntity } from "../lib/script/entities.ts";
import { releaseSlot } from "../lib/script/entity-refs.ts";
import { type Fields, isFields, text } from "../lib/script/fields.ts";
import { isNestedTooDeep } from "../project/model/nesting.ts";
import { isStoredProject, normalizeLegacyProjects } from "../project/store/stored-projects.ts";
import type { Canvas, Project } from "../types/canvas.ts";
import type { ProjectFileAssetRef } from "../types/media.ts";
import type { ScriptEntity } from "../types/script.ts";
import { refInText, withDeadUrls } from "./addresses.ts";
import { mergeEntities } from "./merge.ts";
import { restingCanvas } from "./runs.ts";
import { idOf, type SideFiles, travelling } from "./versions.ts";

/** What a manifest tells of projects. */
export interface ArrivedProjects {
  projects: Project[];
  /** The characters, scenes and props that the projects bring along. */
  entities: ScriptEntity[];
  /** Damaged records, and those of a later version of the program: they go back as they came. */
  unread: unknown[];
}

const isReadable = (canvas: unknown): canvas is Canvas => isStoredProject({ id: "", canvases: [canvas] });

function readProject(value: unknown): { known?: Fields; unread?: unknown } {
  if (!isFields(value) || !text(value.id) || isNestedTooDeep(value)) return { unread: value };
  if (!Array.isArray(value.canvases)) return isStoredProject(value) ? { known: value } : { unread: value };
  const canvases = value.canvases.filter(isReadable);
  if (canvases.length === value.canvases.length) return { known: value };
  // One bad canvas doesn't keep the others from travelling.
  const unread = { ...value, canvases: value.canvases.filter((canvas) => !isReadable(canvas)) };
  return canvases.length > 0 ? { known: { ...value, canvases }, unread } : { unread };
}

function complete(value: Fields): Project[] {
  // The folder is another machine's: here, the host would write into any folder that it names.
  const { workspacePath: _, scriptEntities: __, ...fields } = value;
  const projects = normalizeLegacyProjects([withDeadUrls(fields)]);
  if (Array.isArray(value.canvases)) return projects;
  // An old record is one canvas without an id of its own, and must not become another one with each reading.
  const withId = (canvas: Canvas) => ({ ...canvas, id: idOf(String(value.id), "canvas") });
  return projects.map((project) => ({ ...project, canvases: project.canvases.map(withId) }));
}

export function arrivingProjects(values: readonly unknown[]): ArrivedProjects {
  const read = values.map(readProject);
  const known = read.map((one) => one.known).filter((one) => one !== undefined);
  const entities = known.flatMap(({ scriptEntities }) => (Array.isArray(scriptEntities) ? scriptEntities : []));
  return {
    projects: known.flatMap(complete),
    // Scripts that have moved bring the same ones from several projects.
    entities: mergeEntities(
      [],
      entities.map(readScriptEntity).filter((entity) => entity !== undefined),
    ),
    unread: read.flatMap(({ unread }) => (unread === undefined ? [] : [unread])),
  };
}

const restingEntity = (entity: ScriptEntity): ScriptEntity => ({
  ...entity,
  refs: entity.refs.map((slot) => (slot.state === "queued" ? releaseSlot(slot) : slot)),
});

export interface Departure extends Pick<SideFiles, "travelRef"> {
  entitiesOf(projectId: string): readonly ScriptEntity[];
  unread: readonly unknown[];
}

/** The projects as a manifest holds them. */
export function departingProjects(
  projects: readonly Project[],
  { entitiesOf, unread, ...files }: Departure,
): unknown[] {
  const known = projects.map(({ workspacePath: _, ...project }) => {
    const scriptEntities = travelling(entitiesOf(project.id).map(restingEntity), files);
    const canvases = project.canvases.map((canvas) => travelling(restingCanvas(canvas), files));
    return { ...project, canvases, ...(scriptEntities.length > 0 && { scriptEntities }) };
  });
  // Installations that take the last of two records with one id shall take the one that can be read.
  return [...unread, ...known];
}

/** Something that has to be there beside the records: under its key, for a project file with its reference. */
export interface Medium {
  key: string;
  ref?: ProjectFileAssetRef;
}

export const projectFileKey = ({ projectId, assetId }: ProjectFileAssetRef): string =>
  `project:${projectId}:${assetId}`;

/** The media that a value names, each once, in the order in which they stand. */
export function collectMedia(value: unknown): Medium[] {
  const found = new Map<string, Medium>();
  const add = (key: string, ref?: ProjectFileAssetRef) =>
    found.has(key) || found.set(key, { key, ...(ref && { ref }) });
  const walk = (one: unknown): void => {
    if (typeof one === "string") {
      const ref = refInText(one);
      if (ref?.backend === "project-file") add(projectFileKey(ref), ref);
      else if (ref) add(one);
    } else if (isProjectFile(one)) add(projectFileKey(one), one);
    else if (typeof one === "object" && one !== null) for (const held of Object.values(one)) walk(held);
  };
  walk(value);
  return [...found.values()];
}

const isProjectFile = (value: unknown): value is ProjectFileAssetRef =>
  isFields(value) &&
  value.backend === "project-file" &&
  [value.assetId, value.projectId, value.relativePath].every((field) => typeof field === "string") &&
  typeof value.revision === "number";
