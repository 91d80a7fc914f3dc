import { type Camera, zoomAbout, zoomFactorOfWheel } from "../../surface/camera.ts";
import { OWN_INPUT } from "./press.ts";

/** A text that scrolls keeps the plain wheel as long as it can move that way. */
function scrollsItself(target: Element, deltaY: number): boolean {
  const text = target.closest("[data-canvas-scroll]");
  if (!text || text.scrollHeight <= text.clientHeight) return false;
  return deltaY < 0 ? text.scrollTop > 0 : text.scrollTop + text.clientHeight < text.scrollHeight - 1;
}

/** The wheel and two fingers pan; with Ctrl, and for a pinch, they zoom about the pointer. */
export function listenToWheel(surface: HTMLElement, camera: Camera): () => void {
  const onWheel = (event: WheelEvent) => {
    const { target, deltaX, deltaY, ctrlKey } = event;
    if (!(target instanceof Element) || target.closest(OWN_INPUT)) return;
    if (!ctrlKey && scrollsItself(target, deltaY)) return;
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
  surface.addEventListener("wheel", onWheel, { passive: false });
  return () => surface.removeEventListener("wheel", onWheel);
}
