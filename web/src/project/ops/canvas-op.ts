/*
 * Brings whatever an agent sent into one operation shape, so that handlers deal with a single
 * vocabulary. `normalizeCanvasOp` is the way in: a value with a text `type` has its numeric fields
 * converted, one with only a text `op` is translated from the earlier shape. Conversion is lenient
 * and leaves unreadable fields as they came, whereas translation gives undefined when an id or
 * coordinate it requires is missing.
 */
import type { AgentCanvasOp } from "../../lib/desktop/agent-canvas.ts";
import { type Fields, isFields, isText, text } from "../../lib/fields.ts";
import type { Point } from "../../types/canvas.ts";

/** What `applyCanvasAgentOps` carries out. Storyboard images are made by `applyAgentOps` alone. */
export type CanvasOpType = Exclude<AgentCanvasOp["type"], "script_generate_storyboard"> | "delete_connections";

/** One change of a canvas. It comes from an agent: each field is checked where it is used. */
export interface CanvasOp {
  type: string;
  [field: string]: unknown;
}

export { type Fields, isFields, isText };
export const textsIn = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isText) : []);

/** Agents often write numbers as texts. */
export function toFiniteNumber(value: unknown): number | undefined {
  // Blank text is kept from `Number`, which would make it 0. So "12" gives 12, while "", "12px"
  // and null give undefined.
  const number = isText(value) && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}

export function toPoint(value: unknown): Point | undefined {
  if (!isFields(value)) return undefined;
  const [x, y] = [toFiniteNumber(value.x), toFiniteNumber(value.y)];
  // Half a point is no point: both coordinates must be readable.
  return x === undefined || y === undefined ? undefined : { x, y };
}

const withoutAbsent = (fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));

/** Replaces the named fields by their numbers where they are numbers. */
function convertNumbers(fields: Fields, names: readonly string[]): Fields {
  const numbers = names.map((name) => [name, toFiniteNumber(fields[name])]);
  // Only successful conversions overwrite: a width of "300" becomes 300, while a height of "auto"
  // stays as it is for the handler to judge.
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
      // Other fields of the patch pass through unconverted.
      return position ? { ...op, patch: { ...(op.patch as Fields), position } } : op;
    }
    case "set_viewport":
      return isFields(op.viewport) ? { ...op, viewport: convertNumbers(op.viewport, ["x", "y", "k"]) } : op;
    default:
      return op;
  }
}

/**
 * Fields that can't be read are present as undefined here, so callers strip them before use;
 * otherwise a patch would name fields that nobody meant to change.
 */
const geometryOf = (fields: Fields): Fields => ({
  position: toPoint(fields.position),
  width: toFiniteNumber(fields.width),
  height: toFiniteNumber(fields.height),
  title: text(fields.title),
});

/** The earlier shape of operations, which stored conversations still hold. */
function readLegacy(op: Fields): CanvasOp | undefined {
  // Strips absent fields at the top level only, which is why nested records such as `patch` are
  // stripped where they are built.
  const read = (type: CanvasOpType, fields: Fields): CanvasOp => ({ ...withoutAbsent(fields), type });
  const nodeId = text(op.nodeId);
  switch (op.op) {
    case "addNode":
    case "addText": {
      const node = isFields(op.textNode) ? op.textNode : {};
      // Only "addText" implies a type; an "addNode" without one leaves `nodeType` out.
      const nodeType = text(node.type) ?? (op.op === "addText" ? "text" : undefined);
      const metadata = withoutAbsent({ content: text(node.content) });
      return read("add_node", { id: text(op.id), nodeType, ...geometryOf(node), metadata });
    }
    case "updateNode":
    case "moveNode": {
      if (nodeId === undefined) return undefined;
      const content = text(op.content);
      // A plain move carries no `metadata` at all.
      const metadata = content === undefined ? undefined : { content };
      return read("update_node", { id: nodeId, patch: withoutAbsent({ ...geometryOf(op), metadata }) });
    }
    case "addConnection": {
      // The empty record keeps the destructuring from throwing when `connection` is missing; the
      // check below then rejects it.
      const { id, fromNodeId, toNodeId } = isFields(op.connection) ? op.connection : ({} as Fields);
      if (!isText(fromNodeId) || !isText(toNodeId)) return undefined;
      return read("connect_nodes", { id: text(id), fromNodeId, toNodeId });
    }
    case "deleteConnection":
      return read("delete_connections", { id: text(op.connectionId) });
    case "select":
      return read("select_nodes", { ids: textsIn(op.nodeIds) });
    case "setViewport": {
      const { viewport } = op;
      const [point, k] = [toPoint(viewport), isFields(viewport) ? toFiniteNumber(viewport.k) : undefined];
      return point && k !== undefined ? read("set_viewport", { viewport: { ...point, k } }) : undefined;
    }
    case "deleteNode":
      // The single id and the list are merged without duplicates: "a" with ["a", "b"] gives ["a",
      // "b"].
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
  // A text `type` decides first, so a value that has both `type` and `op` is never read as the
  // earlier shape.
  if (isText(value.type)) return convertTyped(value as CanvasOp);
  return isText(value.op) ? readLegacy(value) : undefined;
}
