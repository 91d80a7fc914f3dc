import type { Point } from "../../types/canvas.ts";

/** What `applyCanvasAgentOps` carries out. */
export const CANVAS_OP_TYPES = [
  "add_node",
  "update_node",
  "delete_node",
  "delete_connections",
  "connect_nodes",
  "set_viewport",
  "select_nodes",
  "set_3d_camera",
  "add_text_nodes",
  "script_set_instruction",
  "script_upsert_shot",
  "script_delete_shot",
  "script_reorder_shots",
  "script_replace_shots",
  "script_entity_upsert",
  "script_resolve_shot_refs",
  "script_bind_entity",
  "script_assign_entity_ref",
  "run_generation",
] as const;
export type CanvasOpType = (typeof CANVAS_OP_TYPES)[number];

/** One change of a canvas. It comes from an agent: each field is checked where it is used. */
export interface CanvasOp {
  type: string;
  [field: string]: unknown;
}

export type Fields = Record<string, unknown>;
export const isFields = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);
export const isText = (value: unknown): value is string => typeof value === "string";
export const textsIn = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isText) : []);

/** Agents often write numbers as texts. */
export function toFiniteNumber(value: unknown): number | undefined {
  const number = isText(value) && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}

export function toPoint(value: unknown): Point | undefined {
  if (!isFields(value)) return undefined;
  const [x, y] = [toFiniteNumber(value.x), toFiniteNumber(value.y)];
  return x === undefined || y === undefined ? undefined : { x, y };
}

const withoutAbsent = (fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));

/** Replaces the named fields by their numbers where they are numbers. */
function convertNumbers(fields: Fields, names: readonly string[]): Fields {
  const numbers = names.map((name) => [name, toFiniteNumber(fields[name])]);
  return { ...fields, ...withoutAbsent(Object.fromEntries(numbers)) };
}

function convertTyped(op: CanvasOp): CanvasOp {
  switch (op.type) {
    case "add_node": {
      const position = toPoint(op.position);
      return { ...convertNumbers(op, ["width", "height", "x", "y"]), ...(position && { position }), type: op.type };
    }
    case "update_node": {
      const position = isFields(op.patch) && toPoint(op.patch.position);
      return position ? { ...op, patch: { ...(op.patch as Fields), position } } : op;
    }
    case "set_viewport":
      return isFields(op.viewport) ? { ...op, viewport: convertNumbers(op.viewport, ["x", "y", "k"]) } : op;
    default:
      return op;
  }
}

const textOf = (value: unknown) => (isText(value) ? value : undefined);
const geometryOf = (fields: Fields): Fields => ({
  position: toPoint(fields.position),
  width: toFiniteNumber(fields.width),
  height: toFiniteNumber(fields.height),
  title: textOf(fields.title),
});

/** The earlier shape of operations, which stored conversations still hold. */
function readLegacy(op: Fields): CanvasOp | undefined {
  const read = (type: CanvasOpType, fields: Fields): CanvasOp => ({ ...withoutAbsent(fields), type });
  const nodeId = textOf(op.nodeId);
  switch (op.op) {
    case "addNode":
    case "addText": {
      const node = isFields(op.textNode) ? op.textNode : {};
      const nodeType = textOf(node.type) ?? (op.op === "addText" ? "text" : undefined);
      const metadata = withoutAbsent({ content: textOf(node.content) });
      return read("add_node", { id: textOf(op.id), nodeType, ...geometryOf(node), metadata });
    }
    case "updateNode":
    case "moveNode": {
      if (nodeId === undefined) return undefined;
      const content = textOf(op.content);
      const metadata = content === undefined ? undefined : { content };
      return read("update_node", { id: nodeId, patch: withoutAbsent({ ...geometryOf(op), metadata }) });
    }
    case "addConnection": {
      const { id, fromNodeId, toNodeId } = isFields(op.connection) ? op.connection : ({} as Fields);
      if (!isText(fromNodeId) || !isText(toNodeId)) return undefined;
      return read("connect_nodes", { id: textOf(id), fromNodeId, toNodeId });
    }
    case "deleteConnection":
      return read("delete_connections", { id: textOf(op.connectionId) });
    case "select":
      return read("select_nodes", { ids: textsIn(op.nodeIds) });
    case "setViewport": {
      const { viewport } = op;
      const [point, k] = [toPoint(viewport), isFields(viewport) ? toFiniteNumber(viewport.k) : undefined];
      return point && k !== undefined ? read("set_viewport", { viewport: { ...point, k } }) : undefined;
    }
    case "deleteNode":
      return read("delete_node", {
        ids: [...new Set([...(nodeId === undefined ? [] : [nodeId]), ...textsIn(op.nodeIds)])],
      });
    default:
      return undefined;
  }
}

/** Reads an operation of either shape; nothing when it can't be read. */
export function normalizeCanvasOp(value: unknown): CanvasOp | undefined {
  if (!isFields(value)) return undefined;
  if (isText(value.type)) return convertTyped(value as CanvasOp);
  return isText(value.op) ? readLegacy(value) : undefined;
}
