import type { PointerEvent } from "react";
import type { OpenCanvas } from "../open-canvas.ts";
import { boxSelection } from "./box-selection.ts";
import { closeConnectionMenu } from "./connection-drag.ts";
import { followPointer, type Gesture } from "./follow-pointer.ts";
import { nodeDrag } from "./node-drag.ts";
import { panGesture } from "./pan.ts";
import { pickReference } from "./reference-selection.ts";
import { clearSelection, clickNode, holdNode, leavePanel, selectConnection } from "./selection.ts";

/** Panels, menus and open floating parts of the kit keep wheel and pointer to themselves. */
export const OWN_INPUT = [
  "[data-canvas-no-zoom]",
  "[data-connection-create-menu]",
  "[role=dialog]",
  "[role=alertdialog]",
  "[role=menu]",
  "[role=listbox]",
  "[data-radix-popper-content-wrapper]",
].join();
/** The height of a player's own controls along its lower edge, in the world. */
const PLAYER_CONTROLS = 72;

/**
 * A press that is cancelled leaves the focus and a selected text where they were: the next Delete would edit a text
 * instead of deleting what was just selected, Space would press a button, and Ctrl+C copy the text.
 */
export function takeFocusFrom(target: Element): void {
  const { activeElement, body } = target.ownerDocument;
  getSelection()?.removeAllRanges();
  if (activeElement instanceof HTMLElement && activeElement !== body && !activeElement.contains(target)) {
    activeElement.blur();
  }
}

function isOnPlayerControls(media: Element, clientY: number) {
  const player = media.matches("video,audio") ? media : media.querySelector("video,audio");
  if (!player?.hasAttribute("controls")) return false;
  const { bottom, height } = player.getBoundingClientRect();
  const zoom = height / (player.clientHeight || 1);
  return player.tagName === "AUDIO" || clientY > bottom - PLAYER_CONTROLS * zoom;
}

const PLAIN = { shiftKey: false, metaKey: false, ctrlKey: false };

interface Press {
  event: PointerEvent<HTMLElement>;
  target: Element;
  nodeId: string | null;
  connectionId: string | null;
}

function pan(canvas: OpenCanvas, { event }: Press, onClick: () => void): Gesture {
  const surface = event.currentTarget;
  event.preventDefault();
  surface.toggleAttribute("data-panning", true);
  return panGesture(canvas, onClick, () => surface.toggleAttribute("data-panning", false));
}

function clickWhilePanning({ board }: OpenCanvas, { event, nodeId, connectionId }: Press): void {
  if (board.getState().referenceTargetId) return;
  if (nodeId) clickNode(board, event, nodeId);
  else if (connectionId) selectConnection(board, connectionId);
  else clearSelection(board);
}

/** A press on something of the node's own, which is no click on the node. */
export function workInNode({ board }: OpenCanvas, nodeId: string): void {
  const { selectedNodeIds, referenceTargetId } = board.getState();
  if (referenceTargetId || selectedNodeIds.has(nodeId)) return;
  holdNode(board, PLAIN, nodeId);
  leavePanel(board);
}

function pressNode(canvas: OpenCanvas, event: PointerEvent, nodeId: string): Gesture {
  const { board } = canvas;
  const wasSelected = board.getState().selectedNodeIds.has(nodeId);
  holdNode(board, event, nodeId);
  return nodeDrag(canvas, { x: event.clientX, y: event.clientY }, () => clickNode(board, event, nodeId, wasSelected));
}

function pressBackground(canvas: OpenCanvas, { event }: Press): Gesture {
  const { board } = canvas;
  event.preventDefault();
  if (board.getState().connectionMenu) closeConnectionMenu(board);
  board.set({
    contextMenu: null,
    createMenuPosition: null,
    hoveredNodeId: null,
    dialogNodeId: null,
  });
  return boxSelection(canvas, { x: event.clientX, y: event.clientY }, event.shiftKey);
}

/** What a press on the surface begins: a pan, a node drag, a box selection, or nothing. */
function gestureOf(canvas: OpenCanvas, press: Press): Gesture | null {
  const { board, held } = canvas;
  const { event, target, nodeId, connectionId } = press;
  if (event.button === 1) return pan(canvas, press, () => undefined);
  if (event.button !== 0) return null;

  const { tool, referenceTargetId } = board.getState();
  const media = target.closest("[data-canvas-media]");
  const isPlayer = media !== null && !event.ctrlKey && !held.space();
  if (isPlayer && isOnPlayerControls(media, event.clientY)) {
    if (nodeId) workInNode(canvas, nodeId);
    return null;
  }
  if (referenceTargetId && nodeId) {
    pickReference(board, canvas.derived, nodeId);
    return null;
  }
  // A film's own face moves its node with either tool.
  if (!(isPlayer && nodeId) && held.effectiveTool(tool, event) === "pan") {
    return pan(canvas, press, () => clickWhilePanning(canvas, press));
  }
  if (referenceTargetId) return null;
  if (nodeId) return pressNode(canvas, event, nodeId);
  if (!connectionId) return pressBackground(canvas, press);
  selectConnection(board, connectionId);
  return null;
}

/** The press that has come up to the surface last. */
let heard: MouseEvent | null = null;

/** Whether the surface was pressed there last: the second press of a double click may follow. */
export const wasPressedIn = ({ left, right, top, bottom }: DOMRect): boolean =>
  heard !== null && heard.clientX > left && heard.clientX < right && heard.clientY > top && heard.clientY < bottom;

/** For parts of a node that may keep the press to themselves: it selects the node all the same. */
export function watchPress(canvas: OpenCanvas, { nativeEvent }: PointerEvent, nodeId: string): void {
  setTimeout(() => heard !== nativeEvent && workInNode(canvas, nodeId));
}

export function pressSurface(canvas: OpenCanvas, event: PointerEvent<HTMLElement>): void {
  heard = event.nativeEvent;
  const { target, currentTarget } = event;
  // Floating parts that a node opened are its children for React, but not on the page.
  if (!(target instanceof Element) || !currentTarget.contains(target)) return;
  const nodeId = target.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId ?? null;
  if (target.closest(OWN_INPUT)) {
    // Whoever works in a node's panel means that node.
    if (nodeId) workInNode(canvas, nodeId);
    return;
  }
  const gesture = gestureOf(canvas, {
    event,
    target,
    nodeId,
    connectionId: target.closest("[data-connection-id]")?.getAttribute("data-connection-id") ?? null,
  });
  if (!gesture) return;
  takeFocusFrom(target);
  followPointer(event.nativeEvent, gesture);
}
