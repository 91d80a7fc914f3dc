import type { OpenCanvas } from "../open-canvas.ts";
import { workInNode } from "./press.ts";

/** The browser tells of nothing when the focus goes from one frame straight to another. */
const NEXT_FRAME_MS = 200;

/** Only the page that a node shows hears of a press in it. But it has the focus then: that is the node at work. */
export function listenToFrames(canvas: OpenCanvas): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let focused: Element | null = null;
  let timer = 0;
  const look = () => {
    const { activeElement } = document;
    if (activeElement === focused) return;
    focused = activeElement;
    const nodeId = focused?.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId;
    if (focused instanceof HTMLIFrameElement && nodeId) workInNode(canvas, nodeId);
  };
  const stop = () => {
    clearInterval(timer);
    focused = null;
  };
  addEventListener(
    "blur",
    () => {
      stop();
      look();
      if (focused instanceof HTMLIFrameElement) timer = Number(setInterval(look, NEXT_FRAME_MS));
    },
    { signal },
  );
  addEventListener("focus", stop, { signal });
  signal.addEventListener("abort", stop);
  return () => listening.abort();
}

/** What tells of a press on a player's button. The focus tells nothing when it was in the player already. */
const PLAYER_EVENTS = ["focusin", "play", "pause", "seeked", "volumechange"];

/**
 * A player keeps to itself the presses on its buttons, and all keys once one of them has the focus. So the player takes
 * the focus in their place: its own keys go on working, and the canvas hears the others.
 */
export function listenToPlayers(canvas: OpenCanvas): () => void {
  const listening = new AbortController();
  let isPassedOn = false;
  const takeFocus = ({ type, target: player }: Event) => {
    if (isPassedOn || !(player instanceof HTMLMediaElement) || player !== document.activeElement) return;
    const nodeId = player.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId;
    // Who came by the keyboard goes on from button to button.
    if (!nodeId || player.matches(":focus-visible")) return;
    if (type === "focusin") workInNode(canvas, nodeId);
    isPassedOn = true;
    player.blur();
    player.focus({ preventScroll: true });
    isPassedOn = false;
  };
  for (const type of PLAYER_EVENTS) addEventListener(type, takeFocus, { capture: true, signal: listening.signal });
  return () => listening.abort();
}
