import { afterDoubleClick } from "../../ui/controls/double-click.ts";
import { lentCanvas } from "../open/canvas-host.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";
import { revealMade } from "../open/view/reveal-panel.ts";
import { isOwnSelection } from "./own-selection.ts";

const WRITING = "input,textarea,[contenteditable]:not([contenteditable=false])";
const MENU = "[role=menu],[role=dialog],[role=listbox]";

/** The caret alone says nothing beside the canvas: the agent's own text box has it from one prompt to the next. */
function isWriting(): boolean {
  const field = document.activeElement;
  if (!field?.matches(WRITING)) return false;
  const text = "value" in field ? String(field.value) : field.textContent;
  return field.closest(".canvas-node") !== null || text.trim() !== "";
}

/** The nodes, and whatever they were made of, however far back. */
function withOrigins({ board }: OpenCanvas, nodeIds: readonly string[]): ReadonlySet<string> {
  const madeOf = new Map<string, string[]>();
  for (const { fromNodeId, toNodeId } of board.getState().connections) {
    madeOf.set(toNodeId, madeOf.get(toNodeId) ?? []);
    madeOf.get(toNodeId)?.push(fromNodeId);
  }
  const found = new Set(nodeIds);
  for (const id of found) for (const origin of madeOf.get(id) ?? []) found.add(origin);
  return found;
}

/** Whether the user looks on: he has nothing in hand but what these nodes were made of. */
function isLookingOn(canvas: OpenCanvas, made: readonly string[]): boolean {
  const { selectedNodeIds, dialogNodeId, ...now } = canvas.board.getState();
  if (now.draggingNode || now.resizingNode || now.boxSelection || now.connecting) return false;
  if (now.editor || now.referenceTargetId || now.selectedConnectionId) return false;
  if (isWriting() || document.querySelector(MENU)) return false;
  const selected = [...selectedNodeIds];
  if (!dialogNodeId && isOwnSelection(canvas.canvasId, selected)) return true;
  const origins = withOrigins(canvas, made);
  return selected.every((id) => origins.has(id));
}

const isViewEmpty = ({ camera, frames }: OpenCanvas): boolean => frames.find(camera.visible()).size === 0;

const movedLast = new Map<string, { askedAt: number; nodeIds: Set<string> }>();

/** What an agent has moved since it was asked: it may take a list for each node, and turn the view in another one. */
function movedSince(canvasId: string, askedAt: number): Set<string> {
  const last = movedLast.get(canvasId);
  if (last?.askedAt === askedAt) return last.nodeIds;
  const nodeIds = new Set<string>();
  movedLast.set(canvasId, { askedAt, nodeIds });
  return nodeIds;
}

/**
 * For one list of an agent that was asked at that time: is told of its nodes as they come, and shows the new ones as
 * "Generate" does, or those that were moved when nothing is left in view. Whoever is busy, or has moved the view since he
 * asked, keeps it.
 */
export function showNewNodes({ canvasId, getNodes }: CanvasHost, askedAt: number): (nodeIds: string[]) => void {
  const before = new Map(getNodes().map(({ id, position }) => [id, position]));
  const made = new Set<string>();
  const moved = movedSince(canvasId, askedAt);
  const show = (nodeIds: ReadonlySet<string>, isNeeded = (_: OpenCanvas) => true) => {
    const follower = () => {
      const canvas = lentCanvas(canvasId);
      const isFree = canvas && canvas.camera.setAt() <= askedAt && isLookingOn(canvas, [...nodeIds]);
      return isFree && isNeeded(canvas) ? canvas : undefined;
    };
    if (!follower()) return;
    afterDoubleClick(() => {
      const canvas = follower();
      if (canvas) revealMade(canvas, [...nodeIds]);
    });
  };
  return (nodeIds) => {
    const fresh = nodeIds.filter((id) => !before.has(id) && !made.has(id));
    for (const id of fresh) made.add(id);
    const changed = new Set(nodeIds);
    for (const { id, position } of getNodes()) {
      const { x, y } = before.get(id) ?? position;
      if (changed.has(id) && (x !== position.x || y !== position.y)) moved.add(id);
    }
    if (fresh.length > 0) show(made);
    else if (moved.size > 0) show(moved, isViewEmpty);
  };
}
