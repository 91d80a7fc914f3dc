import { type Fields, isFields, text } from "../lib/fields.ts";
import { readScriptEntity } from "../lib/script/entities.ts";
import { releaseSlot } from "../lib/script/entity-refs.ts";
import { isNestedTooDeep } from "../project/model/nesting.ts";
import { isStoredProject, normalizeLegacyProjects } from "../project/store/stored-projects.ts";
import type { Canvas, CanvasNode, Project } from "../types/canvas.ts";
import type { ScriptEntity } from "../types/script.ts";
import { withDeadUrls, withoutObjectUrls } from "./addresses.ts";
import { mergeEntities } from "./merge.ts";
import { restingNode } from "./runs.ts";
import { idOf } from "./versions.ts";

export { collectMedia, type Medium } from "./named-media.ts";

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

export interface Departure {
  entitiesOf(projectId: string): readonly ScriptEntity[];
  unread: readonly unknown[];
}

/** The projects as a manifest holds them, made in small steps. */
export function* departingProjects(
  projects: readonly Project[],
  { entitiesOf, unread }: Departure,
): Generator<void, unknown[]> {
  // Installations that take the last of two records with one id shall take the one that can be read.
  const departing = [...unread];
  for (const { workspacePath: _, canvases, ...project } of projects) {
    const sent: Canvas[] = [];
    for (const { nodes, ...canvas } of canvases) {
      const resting: CanvasNode[] = [];
      for (const node of nodes) yield void resting.push(withoutObjectUrls(restingNode(node)));
      sent.push({ ...withoutObjectUrls(canvas), nodes: resting });
    }
    const scriptEntities = withoutObjectUrls(entitiesOf(project.id).map(restingEntity));
    departing.push({ ...project, canvases: sent, ...(scriptEntities.length > 0 && { scriptEntities }) });
  }
  return departing;
}
