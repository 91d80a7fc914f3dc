import { shrinksPage } from "../../ui/shared/page-pinch.ts";

/**
 * Two fingers on a trackpad would enlarge the page, and the canvas, where they mean the canvas, would never let it shrink
 * again. They come as a wheel with Ctrl. Who really holds that key wants the browser's own zoom.
 */
export function keepPinchesOffPage(): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let isCtrlHeld = false;
  const onKey = ({ ctrlKey }: KeyboardEvent) => {
    isCtrlHeld = ctrlKey;
  };
  addEventListener("keydown", onKey, { signal, capture: true });
  addEventListener("keyup", onKey, { signal, capture: true });
  // Whoever leaves the window with the key down lets go of it elsewhere.
  addEventListener("blur", () => (isCtrlHeld = false), { signal });
  const onWheel = (event: WheelEvent) => {
    if (event.ctrlKey && !isCtrlHeld && !shrinksPage(event)) event.preventDefault();
  };
  // It delays the first frame of a scroll by one, and none of the others.
  addEventListener("wheel", onWheel, { signal, passive: false });
  return () => listening.abort();
}
