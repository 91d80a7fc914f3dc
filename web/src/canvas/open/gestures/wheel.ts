import type { Point } from "../../../types/canvas.ts";
import { shrinksPage } from "../../../ui/shared/page-pinch.ts";
import { type Camera, zoomAbout, zoomFactorOfWheel } from "../view/camera.ts";
import { OWN_INPUT } from "./press.ts";

/** Two wheel events that are further apart belong to two movements of the hand. */
const PAUSE = 200;
/** A pointer that moved this far points at something else. */
const SAME_PLACE = 4;

/** A text that scrolls keeps the plain wheel as long as it can move that way. */
function scrollsItself(target: Element, deltaY: number): boolean {
  const text = target.closest("[data-canvas-scroll]");
  if (!text || text.scrollHeight <= text.clientHeight) return false;
  return deltaY < 0 ? text.scrollTop > 0 : text.scrollTop + text.clientHeight < text.scrollHeight - 1;
}

/** Bars stand over the surface, and a node's own one moves with it. Only one too long for the window needs the wheel. */
function isFreeBar(target: Element, ctrlKey: boolean): boolean {
  const bar = target.closest("[role=toolbar]");
  return bar !== null && (ctrlKey || bar.scrollWidth <= bar.clientWidth + 1);
}

function isCanvas({ target, deltaY, ctrlKey }: WheelEvent, surface: HTMLElement): boolean {
  if (!(target instanceof Element) || target.closest(OWN_INPUT)) return false;
  if (!surface.contains(target)) return isFreeBar(target, ctrlKey);
  return ctrlKey || !scrollsItself(target, deltaY);
}

/**
 * Tells whether a wheel event is the canvas's. What a movement of the hand began on keeps it until its end: a panel that
 * comes under the resting pointer doesn't stop a pan, and a text that reaches its end doesn't start one.
 */
function followHand(surface: HTMLElement): (event: WheelEvent) => boolean {
  let last: (Point & { time: number; isCanvas: boolean }) | null = null;
  return (event) => {
    const { clientX: x, clientY: y, timeStamp: time } = event;
    const goesOn =
      last && time - last.time < PAUSE && Math.abs(x - last.x) < SAME_PLACE && Math.abs(y - last.y) < SAME_PLACE;
    last = { x, y, time, isCanvas: goesOn && last ? last.isCanvas : isCanvas(event, surface) };
    return last.isCanvas;
  };
}

/** The wheel and two fingers pan; with Ctrl, and for a pinch, they zoom about the pointer. */
export function listenToWheel(surface: HTMLElement, camera: Camera): () => void {
  const area = surface.parentElement ?? surface;
  const isOurs = followHand(surface);
  const onWheel = (event: WheelEvent) => {
    const { deltaX, deltaY, ctrlKey } = event;
    if (shrinksPage(event)) return;
    if (!isOurs(event)) {
      // A pinch over a panel would enlarge the whole page.
      if (ctrlKey) event.preventDefault();
      return;
    }
    event.preventDefault();
    const view = camera.get();
    if (!ctrlKey) {
      camera.set({ x: view.x - deltaX, y: view.y - deltaY, k: view.k });
      return;
    }
    const box = camera.surface();
    const point = { x: event.clientX - box.x, y: event.clientY - box.y };
    camera.set(zoomAbout(view, view.k * zoomFactorOfWheel(deltaY), point));
  };
  // Only a listener that isn't passive can keep the browser from scrolling or zooming the page.
  area.addEventListener("wheel", onWheel, { passive: false });
  return () => area.removeEventListener("wheel", onWheel);
}
