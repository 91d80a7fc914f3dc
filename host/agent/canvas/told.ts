/*
 * Keeps in memory what the page last told and lets the host read it. Whole snapshots and lists
 * replace the earlier ones, while changes to a canvas are laid over its snapshot, if need be
 * gathered from several pieces first. Readers share one told object whose fields are set anew, so
 * they must read a field when they need it and not hold on to its value.
 */
import { fieldsOf } from "#lib/agent/plain.ts";
import { parseSessionScope } from "#lib/agent/session.ts";
import {
  AGENT,
  type AgentGenerationTask,
  type AgentModelEntry,
  type AgentProjectEntry,
  type AgentScriptEntity,
} from "#lib/desktop/agent.ts";
import type { AgentCanvasChange, AgentCanvasSnapshot, RecordChanges } from "#lib/desktop/agent-canvas.ts";
import type { HostContext } from "../../context.ts";

/** What the page told last. */
export interface Told {
  /** A canvas of which nothing was told is empty. */
  snapshot(canvasId: string): AgentCanvasSnapshot;
  projects: readonly AgentProjectEntry[];
  tasks: readonly AgentGenerationTask[];
  /** Nothing before the page has told of them. */
  models?: readonly AgentModelEntry[];
  entities?: readonly AgentScriptEntity[];
}

const EMPTY_SNAPSHOT: AgentCanvasSnapshot = {
  projectId: "",
  canvasId: "",
  title: "",
  nodes: [],
  connections: [],
  selectedNodeIds: [],
  viewport: { x: 0, y: 0, k: 1 },
  viewportSize: { width: 0, height: 0 },
};

/** Listens to what the page tells of canvases, projects, generations, models and entities. */
export function listenToPage({ door }: Pick<HostContext, "door">): { told: Told; stop(): void } {
  const snapshots = new Map<string, AgentCanvasSnapshot>();
  // The pieces of a change that is still under way, by canvas. Until the last one arrives, readers
  // go on seeing the old snapshot.
  const unfinished = new Map<string, AgentCanvasChange[]>();
  const told: Told = {
    snapshot: (canvasId) => snapshots.get(canvasId) ?? EMPTY_SNAPSHOT,
    projects: [],
    tasks: [],
  };

  function change(canvasId: string, projectId: string, piece: AgentCanvasChange): boolean {
    // A piece marked isNew starts over and drops pieces that were waiting.
    const pieces = [...(piece.isNew ? [] : (unfinished.get(canvasId) ?? [])), piece];
    // The first piece decides: if it is new, the pieces are laid over an empty canvas, even when
    // the last piece isn't marked itself. Otherwise they build on the known snapshot.
    const start = pieces[0]?.isNew ? { ...EMPTY_SNAPSHOT, canvasId } : snapshots.get(canvasId);
    // There is nothing to lay the change over. The false goes back to the page as the answer, and
    // the piece is not kept.
    if (!start) return false;
    unfinished.delete(canvasId);
    if (piece.isUnfinished) unfinished.set(canvasId, pieces);
    else snapshots.set(canvasId, { ...pieces.reduce(withChange, start), projectId });
    return true;
  }

  const agentDoor = door.with({ refusal: "untrusted_sender" });
  const removers = [
    agentDoor.listen(
      AGENT.setCanvasSnapshot,
      ([scope, snapshot]) => [scopeOf(scope), recordOf<AgentCanvasSnapshot>(snapshot)],
      ([{ canvasId }, snapshot]) => {
        // A whole snapshot overrides a change under way; its later pieces must not be laid over
        // the older ones.
        unfinished.delete(canvasId);
        // Fields that the page left out get their empty values, so readers find lists and not
        // undefined.
        snapshots.set(canvasId, { ...EMPTY_SNAPSHOT, ...snapshot });
      },
    ),
    agentDoor.handle(
      AGENT.changeCanvasSnapshot,
      ([scope, piece]) => [scopeOf(scope), recordOf<AgentCanvasChange>(piece)],
      ([{ canvasId, projectId }, piece]) => change(canvasId, projectId, piece),
    ),
    agentDoor.listen(
      AGENT.setProjects,
      ([projects]) => [listOf<AgentProjectEntry>(projects)],
      ([projects]) => {
        told.projects = projects;
      },
    ),
    agentDoor.listen(
      AGENT.setGenerationStatus,
      ([tasks]) => [listOf<AgentGenerationTask>(tasks)],
      ([tasks]) => {
        told.tasks = tasks;
      },
    ),
    agentDoor.listen(
      AGENT.setModels,
      ([models]) => [listOf<AgentModelEntry>(models)],
      ([models]) => {
        told.models = models;
      },
    ),
    agentDoor.listen(
      AGENT.setScriptEntities,
      ([entities]) => [listOf<AgentScriptEntity>(entities)],
      ([entities]) => {
        told.entities = entities;
      },
    ),
  ];
  return {
    told,
    stop() {
      for (const remove of removers) remove();
    },
  };
}

function withChange(snapshot: AgentCanvasSnapshot, change: AgentCanvasChange): AgentCanvasSnapshot {
  const { title, selectedNodeIds, viewport, viewportSize, nodes, connections } = change;
  // A field that isn't in the change stays as it was. The title is compared with undefined because
  // an empty title is a change too.
  return {
    ...snapshot,
    ...(title !== undefined && { title }),
    ...(selectedNodeIds && { selectedNodeIds }),
    ...(viewport && { viewport }),
    ...(viewportSize && { viewportSize }),
    ...(nodes && { nodes: withRecords(snapshot.nodes, nodes) }),
    ...(connections && { connections: withRecords(snapshot.connections, connections) }),
  };
}

/** Without an order new records come last. */
function withRecords<Item extends { id: string }>(list: Item[], { changed, ids }: RecordChanges<Item>): Item[] {
  // A changed record keeps its old place, because a Map keeps the position of a key that is set
  // again: a, b with changed b and c gives a, b, c.
  const records = new Map([...list, ...changed].map((record) => [record.id, record]));
  // The ids set both order and membership: with c, a the record b is gone. An id without a record
  // is passed over.
  return ids ? ids.flatMap((id) => records.get(id) ?? []) : [...records.values()];
}

function scopeOf(raw: unknown) {
  const scope = parseSessionScope(raw);
  if (!scope) throw new Error("非法 Agent 会话范围");
  return scope;
}
/** The page's own data: their fields are read where they are used. */
function recordOf<T>(raw: unknown): T {
  if (!fieldsOf(raw)) throw new Error("非法画布快照");
  return raw as T;
}
/**
 * Checks only that it is a list; the items are taken as they come.
 */
function listOf<T>(raw: unknown): T[] {
  if (!Array.isArray(raw)) throw new Error("A list was expected");
  return raw;
}
