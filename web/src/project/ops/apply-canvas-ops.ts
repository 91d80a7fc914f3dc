/*
 * Runs a list of agent operations against a canvas snapshot, one after the other, and reports on
 * each. Every entry is normalized, checked and handed to the handler of its type, whose change is
 * merged into the working canvas before the next entry is read. A bad entry therefore yields a
 * receipt instead of ending the run. A second function only counts the operations by type for
 * display.
 */
import { type CanvasNode, type CanvasOpReceipt, type CanvasSnapshot, MAX_ZOOM, MIN_ZOOM } from "../../types/canvas.ts";
import { translateKey } from "../../ui/i18n/runtime.ts";
import { isNestedTooDeep } from "../model/nesting.ts";
import { type CanvasOpType, isFields, isText, normalizeCanvasOp, toFiniteNumber, toPoint } from "./canvas-op.ts";
import {
  addNode,
  addTextNodes,
  connectNodes,
  deleteConnections,
  deleteNode,
  selectNodes,
  set3dCamera,
  updateNode,
} from "./node-ops.ts";
import {
  applied,
  type CanvasContent,
  invalid,
  type ModelDefaults,
  type OpContext,
  type OpHandler,
  type Outcome,
  skipped,
} from "./outcome.ts";
import { changeScript } from "./script-ops.ts";

const setViewport: OpHandler = (_, { viewport }) => {
  const point = toPoint(viewport);
  const k = isFields(viewport) ? toFiniteNumber(viewport.k) : undefined;
  // Comparing with undefined lets a zoom of 0 through, which the clamp below then raises to the
  // minimum.
  if (!point || k === undefined) return invalid("set_viewport 缺少 viewport");
  return applied({ viewport: { ...point, k: Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, k)) } });
};
/** The open canvas does the work; the list only notes that it was asked for. */
const elsewhere: OpHandler = () => applied();

/**
 * The record type demands a handler for every operation type, so a new one doesn't compile until
 * it is listed here. The entries that share `changeScript` are told apart by the type of the
 * operation passed along.
 */
const HANDLERS: Record<CanvasOpType, OpHandler> = {
  add_node: addNode,
  add_text_nodes: addTextNodes,
  update_node: updateNode,
  delete_node: deleteNode,
  delete_connections: deleteConnections,
  connect_nodes: connectNodes,
  select_nodes: selectNodes,
  set_viewport: setViewport,
  set_3d_camera: set3dCamera,
  run_generation: () => skipped("run_generation 由生成派发分支处理（applyCanvasAgentOps 不触发生成）"),
  script_set_instruction: changeScript,
  script_upsert_shot: changeScript,
  script_delete_shot: changeScript,
  script_reorder_shots: changeScript,
  script_replace_shots: changeScript,
  script_bind_entity: changeScript,
  script_entity_upsert: elsewhere,
  script_resolve_shot_refs: elsewhere,
  script_assign_entity_ref: elsewhere,
};
export const CANVAS_OP_TYPES: readonly string[] = Object.keys(HANDLERS);
/**
 * Tests the table's own keys, so an inherited name such as "constructor" never reaches the lookup
 * in `HANDLERS`.
 */
const isOpType = (type: string): type is CanvasOpType => CANVAS_OP_TYPES.includes(type);

function applyOne(canvas: CanvasContent, value: unknown, context: OpContext): Outcome {
  const op = normalizeCanvasOp(value);
  if (!op || isNestedTooDeep(op)) return invalid("op 结构无法解析");
  if (!isOpType(op.type)) return invalid(`不支持的 op 类型：${op.type}`);
  return HANDLERS[op.type](canvas, op, context);
}

/** That field is made for the agent's view of a canvas and never belongs to the canvas itself. */
function withoutContract(node: CanvasNode): CanvasNode {
  if (!("generationContract" in node)) return node;
  const { generationContract: _, ...rest } = node;
  return rest;
}

/**
 * Applies a list of operations to a canvas and answers each with a receipt. Nothing is saved or generated here,
 * and the incoming state stays as it is.
 */
export function applyCanvasAgentOps(
  state: CanvasSnapshot,
  ops: unknown,
  modelDefaults?: ModelDefaults,
): { next: CanvasSnapshot; receipts: CanvasOpReceipt[] } {
  const { connections, selectedNodeIds, viewport } = state;
  // The working canvas starts with new node objects only where the contract field had to go; the
  // others are shared with the incoming state, so handlers must replace nodes, not alter them.
  let canvas: CanvasContent = { nodes: state.nodes.map(withoutContract), connections, selectedNodeIds, viewport };
  const receipts = (Array.isArray(ops) ? ops : []).map((value: unknown, opIndex): CanvasOpReceipt => {
    // Handlers see the canvas as the earlier operations left it, while `initial` still shows it as
    // it was before the first one.
    const { change, status, reason, nodeIds } = applyOne(canvas, value, { opIndex, initial: state, modelDefaults });
    canvas = { ...canvas, ...change };
    // Entries without a readable type still get a receipt, so receipts and operations match by
    // index.
    const opType = isFields(value) && isText(value.type) ? value.type : "unknown";
    return { opIndex, opType, status, ...(reason && { reason }), ...(nodeIds?.length && { nodeIds }) };
  });
  return { next: { ...state, ...canvas }, receipts };
}

/** One line on what a list of operations does, for the agent's tool cards. */
export function summarizeCanvasOps(ops: unknown): string {
  const counts = new Map<string, number>();
  for (const value of Array.isArray(ops) ? ops : []) {
    const type = normalizeCanvasOp(value)?.type;
    // Counting after normalization puts both shapes under one name: an "addNode" and an "add_node"
    // give a count of 2.
    if (type !== undefined) counts.set(type, (counts.get(type) ?? 0) + 1);
  }
  const labelOf = (type: string) => translateKey(`canvas.agentOps.${type}`, { defaultValue: type });
  return [...counts].map(([type, count]) => `${labelOf(type)} ${count}`).join("，");
}
