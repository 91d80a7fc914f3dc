import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { resolveCapabilityModel } from "../../generation/config/model-config.ts";
import { applyCanvasAgentOps } from "../../project/ops/apply-canvas-ops.ts";
import { type CanvasOp, isFields, isText, normalizeCanvasOp } from "../../project/ops/canvas-op.ts";
import type { ModelDefaults } from "../../project/ops/outcome.ts";
import { projectsRead } from "../../project/store/projects-read.ts";
import type { CanvasOpReceipt, CanvasSnapshot } from "../../types/canvas.ts";
import { endpointDefaults } from "../node-settings/model-change.ts";
import { canvasHost, lentCanvas, whenCanvasOpens } from "../open/canvas-host.ts";
import { leavePanel } from "../open/gestures/selection.ts";
import type { CanvasEdit, CanvasHost } from "../open/host-contract.ts";
import { areEntitiesRead, assignEntityRef, resolveShotRefs, UNREAD, UNREAD_WORDS, upsertEntity } from "./entities.ts";
import { invalid, type OpOutcome, skipped } from "./outcome.ts";
import { isOwnSelection, noteSelection } from "./own-selection.ts";
import { deletionRefusal } from "./paid-work.ts";
import { createTurns } from "./queue.ts";
import { showNewNodes } from "./show-made.ts";
import { startGeneration, startStoryboard } from "./start-run.ts";
import { guardUsersText, USER_IS_WRITING } from "./users-text.ts";

interface Entry {
  value: unknown;
  op?: CanvasOp;
  outcome?: OpOutcome;
}

const ENTITY_OPS = ["script_entity_upsert", "script_assign_entity_ref", "script_resolve_shot_refs"];
const RUNS = ["run_generation", "script_generate_storyboard"];

const inTurn = createTurns();

/**
 * Carries out what an agent or a plug-in wants of a canvas, open or not, and answers each entry of the list with a
 * receipt, in the order of the list. Lists of one canvas wait for each other. What a list lays out is one step of undo;
 * a generation is answered once it has begun. An agent, which was asked at some time, writes over nothing that the user
 * has written since, and takes nothing out of his hand; a plug-in acts for the user who works in it.
 */
export const applyAgentOps = (canvasId: string, ops: unknown, askedAt?: number): Promise<CanvasOpReceipt[]> =>
  inTurn(canvasId, async () => {
    const entries = (Array.isArray(ops) ? ops : []).map((value): Entry => ({ value, op: normalizeCanvasOp(value) }));
    await projectsRead();
    await carryOut(canvasHost(canvasId), entries, askedAt);
    return entries.map(({ value, outcome = invalid("op 结构无法解析") }, opIndex) => {
      const opType = isFields(value) && isText(value.type) ? value.type : "unknown";
      return { opIndex, opType, ...outcome };
    });
  });

async function carryOut(host: CanvasHost, entries: readonly Entry[], askedAt?: number): Promise<void> {
  const { canvasId } = host;
  const left = (...types: string[]) => entries.filter(({ op, outcome }) => op && !outcome && types.includes(op.type));
  const answer = (answered: readonly Entry[], outcomeOf: (op: CanvasOp, entry: Entry) => OpOutcome) => {
    for (const entry of answered) if (entry.op) entry.outcome = outcomeOf(entry.op, entry);
  };

  if (left(...ENTITY_OPS).length > 0 && !(await areEntitiesRead())) answer(left(...ENTITY_OPS), () => skipped(UNREAD));
  if (!host.snapshot()) {
    for (const entry of entries) entry.outcome = skipped("目标白板数据不可用");
    return;
  }
  if (!host.isOpen()) {
    answer(left(...RUNS), ({ type }) => skipped(`目标白板未打开，无法执行 ${type}；请让用户打开该白板后重试`));
    answer(left("select_nodes"), (_, { value }) => {
      whenCanvasOpens(canvasId, () => void applyAgentOps(canvasId, [value]));
      return skipped("目标白板未打开，操作已排队，将在打开白板时应用；请勿重试该操作");
    });
  }

  const show = askedAt === undefined ? () => {} : showNewNodes(host, askedAt);
  const projectId = host.projectId();
  answer(left("script_entity_upsert"), (op) => upsertEntity(projectId, op, askedAt !== undefined));
  // The picture of a character would be made, and paid for, after the words that were just refused.
  if (entries.some(({ outcome }) => outcome?.reason === UNREAD_WORDS)) {
    for (const entry of entries) entry.outcome ??= skipped(UNREAD_WORDS);
    return;
  }
  const later = left(...RUNS, "script_assign_entity_ref");
  const now = entries.filter((entry) => !entry.outcome && !later.includes(entry));
  if (now.length > 0) layOut(host, now, askedAt);
  show(now.flatMap(({ outcome }) => outcome?.nodeIds ?? []));
  answer(left("script_assign_entity_ref"), (op) => assignEntityRef(projectId, host.getNodes(), op));
  for (const entry of [...left("run_generation"), ...left("script_generate_storyboard")]) {
    if (!entry.op) continue;
    const start = entry.op.type === "run_generation" ? startGeneration : startStoryboard;
    entry.outcome = await start(host, entry.op, askedAt);
    show(entry.outcome.nodeIds ?? []);
  }
}

const IN_HAND = "用户正在操作节点，为避免打断，选区和视口未变更";

/** Of a node, or of the larger editor of its prompt, which goes with its panel. */
const TEXT_BOX = ":is(.canvas-node,[role=dialog]) :is(input,textarea,[contenteditable]:not([contenteditable=false]))";

/**
 * Whoever writes in a node or drags it would lose sight of it, or go on with others in hand and delete them with the
 * next key.
 */
function holdsNode(canvasId: string): boolean {
  const canvas = lentCanvas(canvasId);
  if (!canvas) return false;
  const { draggingNode, resizingNode } = canvas.board.getState();
  return draggingNode || resizingNode || Boolean(document.activeElement?.matches(TEXT_BOX));
}

const IN_EDITOR = "用户正在编辑器中编辑该节点，未作更改；请稍后再试";

/** What the user works on in an editor: with the node, or with its picture, his strokes and words would be gone. */
function editedPicture({ canvasId, nodes }: CanvasSnapshot): string | undefined {
  const editor = lentCanvas(canvasId)?.board.getState().editor;
  const node = nodes.find(({ id }) => id === editor?.nodeId);
  if (!editor || !node || ["info", "preview", "preview-3d"].includes(editor.kind)) return undefined;
  const { assetRef, storageKey, content } = node.metadata;
  return JSON.stringify([assetRef, storageKey, content]);
}

/** Changes the canvas itself, all at once. */
function layOut(host: CanvasHost, entries: readonly Entry[], askedAt?: number): void {
  if (askedAt !== undefined && holdsNode(host.canvasId)) {
    const isTurning = ({ op }: Entry) => op?.type === "select_nodes" || op?.type === "set_viewport";
    for (const entry of entries.filter(isTurning)) entry.outcome = skipped(IN_HAND);
  }
  let isSelecting = false;
  const isRefs = ({ op }: Entry) => op?.type === "script_resolve_shot_refs";
  const isOverwriting = guardUsersText(host.canvasId, askedAt);
  host.edit((now) => {
    for (const entry of entries.filter(({ op }) => op?.type === "delete_node" || op?.type === "update_node")) {
      const { next, receipts } = applyCanvasAgentOps(now, [entry.value]);
      const deleted = entry.op?.type === "delete_node" ? receipts[0]?.nodeIds : undefined;
      const isEdited = editedPicture(next) !== editedPicture(now);
      const refusal = isEdited ? IN_EDITOR : deletionRefusal(host.canvasId, deleted ?? []);
      if (refusal) entry.outcome = skipped(refusal);
    }
    for (const entry of isOverwriting ? entries.filter((one) => !one.outcome && !isRefs(one)) : []) {
      const { next } = applyCanvasAgentOps(now, [entry.value]);
      if (isOverwriting?.(now.nodes, next.nodes)) entry.outcome = skipped(USER_IS_WRITING);
    }
    const plain = entries.filter((entry) => !entry.outcome && !isRefs(entry));
    const values = plain.map(({ value }) => value);
    const { next, receipts } = applyCanvasAgentOps(now, values, modelDefaults);
    for (const { opIndex, opType: _, ...outcome } of receipts) Object.assign(plain[opIndex] ?? {}, { outcome });
    let { nodes } = next;
    const leftAlone = new Set(
      entries.flatMap(({ op, outcome }) => (outcome?.reason === USER_IS_WRITING ? op?.nodeId : [])),
    );
    for (const entry of entries.filter(isRefs)) {
      if (!entry.op) continue;
      const bound = resolveShotRefs(now.projectId, nodes, entry.op);
      // They belong to the new shots: the old ones don't name them.
      const isRefused = leftAlone.has(entry.op.nodeId) || isOverwriting?.(nodes, bound.nodes);
      entry.outcome = isRefused ? skipped(USER_IS_WRITING) : bound.outcome;
      if (!isRefused) ({ nodes } = bound);
    }
    isSelecting = plain.some(({ op, outcome }) => op?.type === "select_nodes" && outcome?.status === "applied");
    return changesBetween(now, { ...next, nodes }, isSelecting || isSelectionFree(now));
  });
  const board = lentCanvas(host.canvasId)?.board;
  if (isSelecting && board) leavePanel(board);
}

const modelDefaults: ModelDefaults = (mode, model) => {
  const { config } = useAiConfigStore.getState();
  return endpointDefaults(config, model ?? resolveCapabilityModel(config, undefined, mode));
};

/** Whether a new node may be selected: what the user has selected, or works on, stays in hand. */
function isSelectionFree({ canvasId, selectedNodeIds }: CanvasSnapshot): boolean {
  const { dialogNodeId, selectedConnectionId, draggingNode, resizingNode } =
    lentCanvas(canvasId)?.board.getState() ?? {};
  if (dialogNodeId || selectedConnectionId || draggingNode || resizingNode) return false;
  return isOwnSelection(canvasId, selectedNodeIds);
}

/** A list that changed nothing must not become a step of undo. */
function changesBetween(before: CanvasSnapshot, after: CanvasSnapshot, selects: boolean): CanvasEdit {
  const { nodes, connections, selectedNodeIds, viewport } = after;
  const isSame = nodes.length === before.nodes.length && nodes.every((node, index) => node === before.nodes[index]);
  const isSelected = selects && selectedNodeIds !== before.selectedNodeIds;
  if (isSelected) noteSelection(before.canvasId, selectedNodeIds);
  return {
    ...(!isSame && { nodes }),
    ...(connections !== before.connections && { connections }),
    ...(isSelected && { selectedNodeIds }),
    ...(viewport !== before.viewport && { viewport }),
  };
}
