import type { CanvasOpReceipt, CanvasSnapshot, GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import { type CanvasOp, isText } from "./canvas-op.ts";

/** The part of a canvas that operations change. */
export type CanvasContent = Pick<CanvasSnapshot, "nodes" | "connections" | "selectedNodeIds" | "viewport">;

/** What became of one operation: the receipt's fields and, when applied, what changed. */
export interface Outcome extends Pick<CanvasOpReceipt, "status" | "reason" | "nodeIds"> {
  change?: Partial<CanvasContent>;
}

/** The settings that a new node of this mode starts with, for the given model or the standard one. */
export type ModelDefaults = (mode: GenerationMode, model: string | undefined) => NodeMetadata;

export interface OpContext {
  opIndex: number;
  /** The state that the list started with. */
  initial: CanvasSnapshot;
  modelDefaults?: ModelDefaults;
}
export type OpHandler = (canvas: CanvasContent, op: CanvasOp, context: OpContext) => Outcome;

export const applied = (change?: Partial<CanvasContent>, nodeIds?: string[], reason?: string): Outcome => ({
  status: "applied",
  change,
  nodeIds,
  reason,
});
export const skipped = (reason: string): Outcome => ({ status: "skipped", reason });
export const invalid = (reason: string): Outcome => ({ status: "invalid", reason });

/** An id as it is named in a reason; ids that are no texts can't name anything. */
export const idText = (id: unknown, absent = "（缺少 id）"): string => {
  if (isText(id) || typeof id === "number") return String(id);
  return id === undefined || id === null ? absent : "（id 无效）";
};
export const missingNode = (id: unknown): Outcome => skipped(`节点不存在：${idText(id)}`);
