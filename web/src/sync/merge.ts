import { isFields } from "../lib/fields.ts";
import { atOnce } from "../lib/slices.ts";
import type { Canvas, CanvasNode, Project } from "../types/canvas.ts";
import type { ScriptEntity } from "../types/script.ts";
import { withRefs } from "./addresses.ts";
import { isWaiting, restingCanvas, withRunOf } from "./runs.ts";
import {
  canvasContent,
  contentOf,
  idOf,
  isEqual,
  isMadeFrom,
  isOtherVersion,
  joinedVersions,
  mediaOf,
  projectContent,
  type SideFiles,
  stamped,
  versionsOf,
} from "./versions.ts";

/** When a record was changed; 0 when it doesn't say. */
export function timeOf(value: unknown): number {
  if (typeof value === "number") return value;
  return (typeof value === "string" && Date.parse(value)) || 0;
}

const newestFirst = <T>(list: readonly T[], time: (one: T) => unknown): T[] =>
  [...list].sort((a, b) => timeOf(time(b)) - timeOf(time(a)));

/** The first list when the second one holds the same. */
export const sameList = <T>(before: readonly T[], after: T[]): T[] =>
  before.length === after.length && after.every((one, index) => one === before[index]) ? (before as T[]) : after;

/** Saved assets and logs: of two with one id the later stays, at equal times the local one. Newest first. */
export function mergeRecords<T extends { id?: unknown }>(
  local: readonly T[],
  remote: readonly T[],
  field: keyof T & string,
): T[] {
  const merged = new Map(remote.filter(({ id }) => id).map((one) => [one.id, one]));
  for (const one of local) {
    const other = merged.get(one.id);
    if (one.id && (!other || timeOf(one[field]) >= timeOf(other[field]))) merged.set(one.id, one);
  }
  return sameList(
    local,
    newestFirst([...merged.values()], (one) => one[field]),
  );
}

/** Characters, scenes and props, in the order in which they stand here. `place` gives them the references of this side. */
export function mergeEntities(
  local: readonly ScriptEntity[],
  remote: readonly ScriptEntity[],
  place = (entity: ScriptEntity) => entity,
): ScriptEntity[] {
  const merged = new Map(local.map((entity) => [entity.id, entity]));
  for (const theirs of remote) {
    const mine = merged.get(theirs.id);
    if (mine && timeOf(mine.updatedAt) >= timeOf(theirs.updatedAt)) continue;
    const waiting = new Map(mine?.refs.filter(({ state }) => state === "queued").map((slot) => [slot.id, slot]));
    const { refs, ...placed } = place(theirs);
    merged.set(theirs.id, { ...placed, refs: refs.map((slot) => waiting.get(slot.id) ?? slot) });
  }
  return sameList(local, [...merged.values()]);
}

export interface Side {
  projects: readonly Project[];
  files: SideFiles;
  /** For what comes from elsewhere: its files may lie under other references here. */
  place?(node: CanvasNode): CanvasNode;
}
const asIs = (node: CanvasNode) => node;
const placing = ({ place = asIs }: Side) => place;

/** A canvas with its place and the side that it comes from. */
interface Placed {
  canvas: Canvas;
  projectId: string;
  side: Side;
}

function placeNodes(canvas: Canvas, place: (node: CanvasNode) => CanvasNode): Canvas {
  const nodes = sameList(canvas.nodes, canvas.nodes.map(place));
  return nodes === canvas.nodes ? canvas : { ...canvas, nodes };
}

interface Meeting {
  mine: readonly object[];
  here: SideFiles;
  there: SideFiles;
  met: readonly object[];
}
/** By the other side's list: what was prepared in small steps needs no time in a merge. */
const meetings = new WeakMap<readonly object[], Meeting>();

/** The other side's list, with this side's objects where they are the same: what is drawn of them stays. */
function* meetLists<T extends { id: string }>(
  mine: readonly T[],
  theirs: readonly T[],
  { here, there }: Pick<Meeting, "here" | "there">,
  change: (other: T, own: T | undefined) => T,
): Generator<void, T[]> {
  const known = meetings.get(theirs);
  if (known?.mine === mine && known.here === here && known.there === there) return known.met as T[];
  const own = new Map<string, T>();
  for (const one of mine) yield void own.set(one.id, one);
  const list: T[] = [];
  for (const other of theirs) {
    const one = own.get(other.id);
    const isSame = one && contentOf(one, here) === contentOf(other, there);
    yield void list.push(isSame ? one : change(other, one));
  }
  const met = sameList(mine, list);
  meetings.set(theirs, { mine, here, there, met });
  return met;
}

/** A file that is the same on both sides keeps its reference here: other programs may be working on it. */
function withOwnFiles(
  other: CanvasNode,
  own: CanvasNode,
  { here, there }: Pick<Meeting, "here" | "there">,
): CanvasNode {
  const refs = mediaOf(own).flatMap(({ ref }) => ref ?? []);
  if (refs.length === 0) return other;
  return withRefs(other, (ref) => {
    if (ref.backend !== "project-file" || refs.some(({ assetId }) => assetId === ref.assetId)) return ref;
    const sha256 = there.sha256Of(ref);
    return refs.find((one) => sha256 && here.sha256Of(one) === sha256) ?? ref;
  });
}

function* meetContents(mine: Placed, theirs: Placed) {
  const files = { here: mine.side.files, there: theirs.side.files };
  const place = mine.side === theirs.side ? asIs : placing(theirs.side);
  const nodes = yield* meetLists(mine.canvas.nodes, theirs.canvas.nodes, files, (other, own) =>
    own ? withRunOf(withOwnFiles(place(other), own, files), own) : place(other),
  );
  const connections = yield* meetLists(mine.canvas.connections, theirs.canvas.connections, files, (other) => other);
  return { nodes, connections };
}

const waitingIn = new WeakMap<readonly CanvasNode[], CanvasNode[]>();

function* findWaiting(nodes: readonly CanvasNode[]): Generator<void, CanvasNode[]> {
  const known = waitingIn.get(nodes);
  if (known) return known;
  const waiting: CanvasNode[] = [];
  for (const node of nodes) yield void (isWaiting(node) && waiting.push(node));
  waitingIn.set(nodes, waiting);
  return waiting;
}

/** Does beforehand, in small steps, what a merge of these two has to do for large canvases. */
export function* prepareMerge(local: Side, remote: Side): Generator<void, void> {
  const here = byCanvas(local);
  for (const theirs of [...byCanvas(remote).values()].flat()) {
    const mine = here.get(theirs.canvas.id)?.[0];
    if (mine) {
      yield* findWaiting(mine.canvas.nodes);
      yield* meetContents(mine, theirs);
    } else for (const node of theirs.canvas.nodes) yield void placing(remote)(node);
  }
}

/** Takes over another machine's version of a canvas that is here as well, and may be open. */
function takeOver(mine: Placed, theirs: Placed): Canvas {
  const { nodes, connections } = atOnce(meetContents(mine, theirs));
  const canvas = { ...theirs.canvas, viewport: mine.canvas.viewport, nodes, connections };
  const busy = atOnce(findWaiting(mine.canvas.nodes));
  if (busy.length === 0) return canvas;
  const there = new Set(nodes.map(({ id }) => id));
  // What is being made for them is paid for, and has no other place to arrive at.
  const waiting = busy.filter(({ id }) => !there.has(id));
  if (waiting.length === 0) return canvas;
  const added = new Set(waiting.map(({ id }) => id));
  for (const id of added) there.add(id);
  const lines = mine.canvas.connections.filter(
    ({ fromNodeId: from, toNodeId: to }) => (added.has(from) || added.has(to)) && there.has(from) && there.has(to),
  );
  return { ...canvas, nodes: [...nodes, ...waiting], connections: [...connections, ...lines] };
}

/** Of every canvas and project that was changed since, the new version is noted: before each merge and each upload. */
export function stampProjects({ projects, files }: Side): Project[] {
  const next = projects.map((project) => {
    const canvases = sameList(
      project.canvases,
      project.canvases.map((canvas) => stamped(canvas, canvasContent(canvas, project.id, files))),
    );
    const own = stamped(project, projectContent(project));
    return canvases === own.canvases ? own : { ...own, canvases };
  });
  return sameList(projects, next);
}

const isLater = (one: { updatedAt: string }, other: { updatedAt: string }) =>
  timeOf(one.updatedAt) > timeOf(other.updatedAt);

/** By their ids, all versions of canvases that were deleted from some projects. */
function deletedFrom(projects: readonly Project[]): Map<string, string[]> {
  const deleted = new Map<string, string[]>();
  for (const { deletedCanvases } of projects) {
    for (const [id, versions] of Object.entries(isFields(deletedCanvases) ? deletedCanvases : {})) {
      deleted.set(id, [...new Set([...(deleted.get(id) ?? []), ...versionsOf({ versions })])]);
    }
  }
  return deleted;
}
const isNamed = (canvas: Canvas, deleted: ReadonlyMap<string, string[]>): boolean =>
  deleted.get(canvas.id)?.includes(versionsOf(canvas)[0] ?? "") ?? false;

/** The project's own fields. Its folder is this machine's. */
function meetProjects(mine: Project, theirs: Project): Project {
  const isTaken = !isMadeFrom(mine, theirs) && (isMadeFrom(theirs, mine) || isLater(theirs, mine));
  const isApart = !isMadeFrom(mine, theirs) && !isMadeFrom(theirs, mine);
  const [winner, loser] = isTaken ? [theirs, mine] : [mine, theirs];
  const deletedCanvases = Object.fromEntries(deletedFrom([mine, theirs]));
  const met: Project = {
    ...winner,
    updatedAt: isLater(theirs, mine) ? theirs.updatedAt : mine.updatedAt,
    canvases: mine.canvases,
    ...(mine.workspacePath !== undefined && { workspacePath: mine.workspacePath }),
    ...(isApart && { versions: joinedVersions(winner, loser, projectContent(winner)) }),
    ...(Object.keys(deletedCanvases).length > 0 && { deletedCanvases }),
  };
  return isEqual({ ...met, canvases: [] }, { ...mine, canvases: [] }) ? mine : met;
}

interface Met {
  winner: Placed;
  /** The version that lost its place, as a canvas of its own. */
  other?: Placed;
}

interface Rules {
  titleOfOther(title: string): string;
  isDeleted(canvas: Canvas): boolean;
}

function meetCanvases(mine: Placed, theirs: Placed, { titleOfOther, isDeleted }: Rules): Met {
  if (isMadeFrom(mine.canvas, theirs.canvas)) return { winner: mine };
  const isNewer = isMadeFrom(theirs.canvas, mine.canvas);
  // Somebody has deleted one of them, and the other was still being worked on: nobody misses the first.
  const [isMineOver, isTheirsOver] = isNewer ? [true, false] : [isDeleted(mine.canvas), isDeleted(theirs.canvas)];
  if (isTheirsOver && !isMineOver) return { winner: mine };
  const isSettled = isMineOver && !isTheirsOver;
  const isTaken = isSettled || isLater(theirs.canvas, mine.canvas);
  const [winner, loser] = isTaken ? [theirs, mine] : [mine, theirs];
  const taken = isTaken ? takeOver(mine, theirs) : mine.canvas;
  // From now on it is this side's, with its objects and references.
  const here = { projectId: winner.projectId, side: mine.side };
  if (isSettled) return { winner: { ...here, canvas: taken } };

  const { projectId } = winner;
  const content = canvasContent(winner.canvas, projectId, winner.side.files);
  const lost = canvasContent(loser.canvas, projectId, loser.side.files);
  const versions = joinedVersions(winner.canvas, loser.canvas, content);
  const met: Met = { winner: { ...here, canvas: { ...taken, versions } } };
  if (lost === content) return met;
  const canvas = restingCanvas(loser.canvas);
  const title = isOtherVersion(canvas.title) ? canvas.title : titleOfOther(canvas.title);
  const other: Canvas = { ...canvas, id: idOf(canvas.id, lost), title, versions: [] };
  const { side } = loser;
  return { ...met, other: { projectId, side, canvas: stamped(other, canvasContent(other, projectId, side.files)) } };
}

const byCanvas = (side: Side): Map<string, Placed[]> => {
  const placed = new Map<string, Placed[]>();
  for (const { id: projectId, canvases } of side.projects) {
    for (const canvas of canvases) {
      placed.set(canvas.id, [...(placed.get(canvas.id) ?? []), { canvas, projectId, side }]);
    }
  }
  return placed;
};

/** The ids of both lists: those that only the second one has follow whom they follow there. */
function joinOrder(mine: readonly string[], theirs: readonly string[]): string[] {
  const order = [...new Set(mine)];
  const known = new Set(order);
  for (const [index, id] of theirs.entries()) {
    if (known.has(id)) continue;
    known.add(id);
    order.splice(index === 0 ? 0 : order.indexOf(theirs[index - 1] as string) + 1, 0, id);
  }
  return order;
}

/**
 * Two machines' projects as one list, newest first. No work is lost: a canvas gives way only to what was made from
 * it, or stands beside the other as a canvas of its own. What is the same as before stays the same object.
 */
export function mergeProjects(local: Side, remote: Side, titleOfOther: (title: string) => string): Project[] {
  const mine: Side = { ...local, projects: stampProjects(local) };
  const theirs: Side = { ...remote, projects: stampProjects(remote) };
  const [here, there] = [byCanvas(mine), byCanvas(theirs)];
  const [deletedHere, deletedThere] = [deletedFrom(mine.projects), deletedFrom(theirs.projects)];
  const isDeleted = (canvas: Canvas) => isNamed(canvas, deletedHere) || isNamed(canvas, deletedThere);

  const winners = new Map<string, Placed>();
  const others = new Map<string, Placed[]>();
  for (const id of new Set([...here.keys(), ...there.keys()])) {
    const [own = [], foreign = []] = [here.get(id), there.get(id)];
    const [first, ...rest] = [...own, ...foreign];
    if (!first || (own.length === 0 && isDeleted(first.canvas))) continue;
    // What is being made for it still has to arrive somewhere.
    const isGone = foreign.length === 0 && isNamed(first.canvas, deletedThere);
    if (isGone && !first.canvas.nodes.some(isWaiting)) continue;
    let winner = first;
    for (const next of rest) {
      const met = meetCanvases(winner, next, { titleOfOther, isDeleted });
      winner = met.winner;
      const { other } = met;
      // Made before, it may have been worked on, or deleted.
      if (!other || here.has(other.canvas.id) || there.has(other.canvas.id) || isDeleted(other.canvas)) continue;
      others.set(id, [...(others.get(id) ?? []), other]);
    }
    winners.set(id, winner);
  }

  const projects = new Map<string, Project>();
  const order = new Map<string, string[]>();
  for (const { projects: list } of [mine, theirs]) {
    for (const project of list) {
      const known = projects.get(project.id);
      projects.set(project.id, known ? meetProjects(known, project) : project);
      const ids = project.canvases.map(({ id }) => id);
      order.set(project.id, joinOrder(order.get(project.id) ?? [], ids));
    }
  }
  const standing = ({ canvas, side }: Placed) => (side === theirs ? placeNodes(canvas, placing(theirs)) : canvas);
  const merged = [...projects.values()].map((project) => {
    const canvases = (order.get(project.id) ?? []).flatMap((id) => {
      const winner = winners.get(id);
      return winner?.projectId === project.id ? [winner, ...(others.get(id) ?? [])].map(standing) : [];
    });
    const kept = sameList(project.canvases, canvases);
    return kept === project.canvases ? project : { ...project, canvases: kept };
  });
  return sameList(
    local.projects,
    newestFirst(merged, ({ updatedAt }) => updatedAt),
  );
}
