/*
 * Applies one script operation to the script of one canvas node. Each change function takes the
 * old script and the operation and gives back a new script, or a text that says why the operation
 * can't be read; nothing is edited in place. changeScript first looks for the node and its script,
 * checks a reordering against the existing shots, then turns a text into an invalid outcome.
 * Otherwise applyScriptOp puts the new script into the node list.
 */
import { readScriptShot } from "../../lib/script/read-record.ts";
import { renumberShots, settleScriptOutputStatus } from "../../lib/script/record.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ScriptRecord, ScriptShot } from "../../types/script.ts";
import { scriptOf } from "../model/script-node.ts";
import { type CanvasOp, isFields, isText, textsIn } from "./canvas-op.ts";
import { applied, idText, invalid, missingNode, type OpHandler, type Outcome, skipped } from "./outcome.ts";

/**
 * Changes to the shot list end here, so renumberShots gets the shots in their new order.
 */
const withShots = (script: ScriptRecord, shots: readonly ScriptShot[]): ScriptRecord => ({
  ...script,
  output: { ...script.output, shots: renumberShots(shots) },
});

/**
 * The template is merged field by field: { a: 1, b: 2 } with { b: 3 } gives { a: 1, b: 3 }. A
 * globalStyle that is left out keeps its old value.
 */
function setInstruction(script: ScriptRecord, op: CanvasOp): ScriptRecord | string {
  if (!isText(op.instruction)) return "script_set_instruction 缺少 instruction";
  return {
    ...script,
    instruction: op.instruction,
    globalStyle: isText(op.globalStyle) ? op.globalStyle : script.globalStyle,
    ...(isFields(op.template) && { template: { ...script.template, ...op.template } }),
  };
}

function upsertShot(script: ScriptRecord, op: CanvasOp): ScriptRecord | string {
  const shot = readScriptShot(op.shot);
  if (!shot) return "script_upsert_shot 缺少 shot 或 shotId";
  const { shots } = script.output;
  const index = shots.findIndex(({ shotId }) => shotId === shot.shotId);
  // The test for a negative index matters: with(-1, shot) would replace the last shot instead of
  // adding one.
  return settleScriptOutputStatus(withShots(script, index < 0 ? [...shots, shot] : shots.with(index, shot)));
}

function deleteShot(script: ScriptRecord, op: CanvasOp): ScriptRecord | string {
  if (!isText(op.shotId)) return "script_delete_shot 缺少 shotId";
  return withShots(
    script,
    script.output.shots.filter(({ shotId }) => shotId !== op.shotId),
  );
}

/** Listed shots stand at their place in the list, the others keep their number as their place. */
function reorderShots(script: ScriptRecord, op: CanvasOp): ScriptRecord | string {
  const ids = textsIn(op.shotIds);
  if (!Array.isArray(op.shotIds) || ids.length !== op.shotIds.length) return "script_reorder_shots 缺少 shotIds";
  // With A, B, C numbered 1, 2, 3 and the list [C, A], the places are C 0, A 1 and B 2, which
  // gives C, A, B. On equal places the sort keeps the former order.
  const placeOf = (shot: ScriptShot) => {
    const place = ids.indexOf(shot.shotId);
    return place < 0 ? shot.no : place;
  };
  return withShots(
    script,
    script.output.shots.toSorted((a, b) => placeOf(a) - placeOf(b)),
  );
}

function replaceShots(script: ScriptRecord, op: CanvasOp): ScriptRecord | string {
  // A missing list becomes one unreadable entry, so the length check below refuses it too. An
  // empty list passes and clears the shots.
  const shots = Array.isArray(op.shots) ? op.shots.map(readScriptShot) : [undefined];
  const readable = shots.filter((shot) => shot !== undefined);
  if (readable.length !== shots.length) return "script_replace_shots.shots 无效";
  return settleScriptOutputStatus(withShots(script, readable));
}

function bindEntity(script: ScriptRecord, op: CanvasOp): ScriptRecord | string {
  if (!isText(op.entityId) || !op.entityId) return "script_bind_entity 缺少 entityId";
  // Binding twice adds no duplicate; the same script counts as a success.
  if (script.entityIds.includes(op.entityId)) return script;
  return { ...script, entityIds: [...script.entityIds, op.entityId] };
}

/** The changed script, or why the operation can't be read. */
const CHANGES: Record<string, (script: ScriptRecord, op: CanvasOp) => ScriptRecord | string> = {
  script_set_instruction: setInstruction,
  script_upsert_shot: upsertShot,
  script_delete_shot: deleteShot,
  script_reorder_shots: reorderShots,
  script_replace_shots: replaceShots,
  script_bind_entity: bindEntity,
};

/** The nodes with the changed script; the same list when there is nothing to change. */
export function applyScriptOp(nodes: CanvasNode[], op: CanvasOp): CanvasNode[] {
  const index = nodes.findIndex(({ id }) => id === op.nodeId);
  const node = nodes[index];
  const script = scriptOf(node);
  const changed = script && CHANGES[op.type]?.(script, op);
  // Past this line the index is a real one, so with() can't hit the last node through -1.
  if (!node || !changed || isText(changed)) return nodes;
  return nodes.with(index, { ...node, metadata: { ...node.metadata, script: changed } });
}

function reorderProblem(script: ScriptRecord, op: CanvasOp): Outcome | undefined {
  const ids = textsIn(op.shotIds);
  const unknown = ids.filter((id) => !script.output.shots.some(({ shotId }) => shotId === id));
  if (unknown.length > 0) return skipped(`镜头 id 无效：${unknown.join("、")}，顺序未变更`);
  // An id counts as repeated from its second place on: in [a, b, a] only the last a is.
  const repeated = ids.filter((id, index) => ids.indexOf(id) !== index);
  if (repeated.length > 0) return skipped(`镜头 id 重复：${[...new Set(repeated)].join("、")}，顺序未变更`);
  return undefined;
}

export const changeScript: OpHandler = (canvas, op) => {
  const node = canvas.nodes.find(({ id }) => id === op.nodeId);
  if (!node) return missingNode(op.nodeId);
  const script = scriptOf(node);
  if (!script) return skipped(`不是脚本节点：${idText(op.nodeId)}`);
  const problem = op.type === "script_reorder_shots" ? reorderProblem(script, op) : undefined;
  if (problem) return problem;
  const changed = CHANGES[op.type]?.(script, op);
  if (isText(changed)) return invalid(changed);
  // The change runs again in here; the result above only served to find a refusal.
  return applied({ nodes: applyScriptOp(canvas.nodes, op) }, [node.id]);
};
