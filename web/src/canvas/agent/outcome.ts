import type { CanvasOpReceipt } from "../../types/canvas.ts";

export { idText, invalid, missingNode, skipped } from "../../project/ops/outcome.ts";

/** What became of one operation. Its place in the list and its name are added by whoever has the list. */
export type OpOutcome = Omit<CanvasOpReceipt, "opIndex" | "opType">;

export const applied = (more: Partial<OpOutcome> = {}): OpOutcome => ({ status: "applied", ...more });
