/*
 * Turns stored or foreign data of uncertain shape into projects with usable fields. Both exported
 * readers end in readProject, which completes a project as it is or first wraps a lone canvas in
 * one; completion then runs from the project down to its canvases and their nodes. Completion maps
 * over nodes without checking them, so entries for normalizeLegacyProjects have to pass
 * isStoredProject first, while readForeignProject filters for itself. Canvases and nodes that need
 * no repair come back as the same objects.
 */
import { type Fields, isFields, isText } from "../../lib/fields.ts";
import { randomId } from "../../lib/ids.ts";
import type { Canvas, CanvasNode, Connection, Project, Viewport } from "../../types/canvas.ts";
import { isNestedTooDeep } from "../model/nesting.ts";
import { readNodeMetadata } from "../model/node-fields.ts";
import { getNodeTypePreset } from "../model/node-types.ts";
import {
  createCanvasRecord,
  DEFAULT_PROJECT_COLOR,
  DEFAULT_PROJECT_ICON,
  isoNow,
  normalizeCategory,
} from "./project-records.ts";

/**
 * Number.isFinite is false for NaN, for Infinity and for texts such as "12", so all of these count
 * as missing.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);
const textOr = (value: unknown, fallback: string): string => (isText(value) ? value : fallback);

const isStoredNode = (value: unknown): value is CanvasNode => isFields(value) && isText(value.id) && isText(value.type);
const isStoredCanvas = (value: unknown): value is Canvas =>
  isFields(value) && isText(value.id) && Array.isArray(value.nodes) && value.nodes.every(isStoredNode);

/** What may stand in storage: a project, or a single canvas of an older version. */
export const isStoredProject = (value: unknown): boolean =>
  isFields(value) &&
  isText(value.id) &&
  (Array.isArray(value.canvases)
    ? value.canvases.every(isStoredCanvas)
    : Array.isArray(value.nodes) && value.nodes.every(isStoredNode));

const isConnection = (value: unknown): value is Connection =>
  isFields(value) && isText(value.id) && isText(value.fromNodeId) && isText(value.toNodeId);
/**
 * The viewport is judged as a whole: { x: 40, y: 10, k: 0 } fails because k must be above 0, and
 * completeCanvas then replaces x and y too.
 */
const isViewport = (value: unknown): value is Viewport =>
  isFields(value) && isNumber(value.x) && isNumber(value.y) && isNumber(value.k) && value.k > 0;

/** Gives a stored node what every reader counts on; a whole node stays the same value. */
function completeNode(node: CanvasNode): CanvasNode {
  const { position, width, height, metadata, title } = node as Partial<CanvasNode>;
  const isPlaced = isFields(position) && isNumber(position.x) && isNumber(position.y);
  // Metadata that isn't an object becomes {}. The test below compares by identity, so a node
  // counts as whole only if readNodeMetadata hands back the very object it was given.
  const known = isFields(metadata) ? readNodeMetadata(node.type, metadata) : {};
  if (isPlaced && isNumber(width) && isNumber(height) && known === metadata && isText(title)) return node;
  const preset = getNodeTypePreset(node.type);
  // A position is replaced as a pair, so { x: 5 } without y becomes 0, 0. Width and height fall
  // back to the preset one by one.
  return {
    ...node,
    title: textOr(title, preset.title),
    position: isPlaced ? position : { x: 0, y: 0 },
    width: isNumber(width) ? width : preset.width,
    height: isNumber(height) ? height : preset.height,
    metadata: known,
  };
}

/** Undo once put pictures there twice. Whoever looked for such a node found the last; only one may hold its picture. */
function onceEach(nodes: CanvasNode[]): CanvasNode[] {
  // A later node replaces an earlier one of the same id unless that would lose content: with
  // content first and none after, the first stays; with content in both, the last wins. A Map
  // keeps a key where it was first set, so the survivor stands in the place of the first.
  const byId = new Map<string, CanvasNode>();
  for (const node of nodes) {
    if (node.metadata.content || !byId.get(node.id)?.metadata.content) byId.set(node.id, node);
  }
  return byId.size === nodes.length ? nodes : [...byId.values()];
}

function completeCanvas(canvas: Canvas): Canvas {
  const { connections, viewport } = canvas as Partial<Canvas>;
  // The order matters: onceEach reads metadata.content, and only completeNode makes sure that
  // there is metadata.
  const nodes = onceEach(canvas.nodes.map(completeNode));
  // The lengths must be compared as well. If [a, b, b] loses its last node, the remaining [a, b]
  // still match index by index, and the canvas would pass as whole.
  const isWhole =
    nodes.length === canvas.nodes.length &&
    nodes.every((node, index) => node === canvas.nodes[index]) &&
    Array.isArray(connections) &&
    connections.every(isConnection) &&
    isViewport(viewport) &&
    isText(canvas.title) &&
    isText(canvas.updatedAt);
  if (isWhole) return canvas;
  // The new record supplies fields the canvas lacks, the canvas then overrides it, and the checked
  // fields come last because the canvas may hold them with a wrong type.
  return {
    ...createCanvasRecord(textOr(canvas.title, ""), textOr(canvas.createdAt, isoNow())),
    ...canvas,
    title: textOr(canvas.title, ""),
    updatedAt: textOr(canvas.updatedAt, isoNow()),
    nodes,
    connections: Array.isArray(connections) ? connections.filter(isConnection) : [],
    viewport: isViewport(viewport) ? viewport : { x: 0, y: 0, k: 1 },
  };
}

function completeProject(project: Partial<Project> & { canvases: Canvas[] }): Project {
  const createdAt = textOr(project.createdAt, isoNow());
  return {
    ...project,
    id: textOr(project.id, randomId()),
    title: textOr(project.title, ""),
    category: normalizeCategory(project.category),
    icon: textOr(project.icon, "") || DEFAULT_PROJECT_ICON,
    color: textOr(project.color, "") || DEFAULT_PROJECT_COLOR,
    createdAt,
    updatedAt: textOr(project.updatedAt, createdAt),
    canvases: project.canvases.map(completeCanvas),
  };
}

/** Wraps the single canvas that older versions stored in place of a project. */
function wrapLegacyCanvas(entry: Fields & { nodes: unknown[] }): Project {
  // The stored id goes to the project, not to the canvas inside it. The casts further down check
  // nothing; completeProject passes the canvas on to completeCanvas, which drops bad connections
  // and replaces a bad viewport.
  const createdAt = textOr(entry.createdAt, isoNow());
  const title = textOr(entry.title, "");
  const updatedAt = textOr(entry.updatedAt, createdAt);
  const canvas = { ...createCanvasRecord(title, createdAt), updatedAt, nodes: entry.nodes } as Canvas;
  return completeProject({
    id: textOr(entry.id, randomId()),
    title,
    category: normalizeCategory(entry.category),
    icon: textOr(entry.icon, ""),
    color: textOr(entry.color, ""),
    createdAt,
    updatedAt,
    canvases: [
      {
        ...canvas,
        connections: (entry.connections ?? []) as Connection[],
        chatSessions: Array.isArray(entry.chatSessions) ? entry.chatSessions : [],
        activeChatId: isText(entry.activeChatId) ? entry.activeChatId : null,
        backgroundMode: (entry.backgroundMode as Canvas["backgroundMode"] | undefined) ?? "lines",
        showImageInfo: Boolean(entry.showImageInfo),
        viewport: entry.viewport as Viewport,
      },
    ],
  });
}

/** Reads one stored or foreign project whose nodes were checked before. */
function readProject(entry: unknown): Project | undefined {
  if (!isFields(entry)) return undefined;
  // An entry with a list of canvases is read as a project even if it has nodes of its own.
  if (Array.isArray(entry.canvases)) return completeProject(entry as unknown as Project);
  return Array.isArray(entry.nodes) ? wrapLegacyCanvas({ ...entry, nodes: entry.nodes }) : undefined;
}

export const normalizeLegacyProjects = (entries: readonly unknown[]): Project[] =>
  entries.map(readProject).filter((project) => project !== undefined);

/** A project that comes from outside; what isn't a canvas or a node in it is left out. */
export function readForeignProject(value: unknown): Project | undefined {
  // Nesting that is too deep refuses the whole value, before its canvases are gone through.
  if (!isFields(value) || isNestedTooDeep(value)) return undefined;
  // For a lone canvas, an id made here ends up as the project's id.
  const withNodes = (canvas: Fields & { nodes: unknown[] }) => ({
    ...canvas,
    id: textOr(canvas.id, "") || randomId(),
    nodes: canvas.nodes.filter(isStoredNode),
  });
  if (Array.isArray(value.canvases)) {
    const canvases = value.canvases
      .filter((canvas): canvas is Fields & { nodes: unknown[] } => isFields(canvas) && Array.isArray(canvas.nodes))
      .map(withNodes);
    return readProject({ ...value, canvases });
  }
  return Array.isArray(value.nodes) ? readProject(withNodes({ ...value, nodes: value.nodes })) : undefined;
}
