import type { Point } from "../../../types/canvas.ts";
import type { Camera } from "../view/camera.ts";

/** A press that goes no further than this, in pixels of the screen, is a click. */
export const CLICK_DISTANCE = 3;

export interface Travel {
  /** Where the pointer is on the page. */
  client: Point;
  dx: number;
  dy: number;
  /** It has once been further away than a click allows. */
  moved: boolean;
}
export interface Gesture {
  /** Called once a frame at most, and once more before the end. */
  move?(travel: Travel): void;
  end(travel: Travel): void;
  /** The user thought better of it, or the system took the pointer away. */
  cancel(): void;
}
type Press = Pick<PointerEvent, "clientX" | "clientY" | "pointerId">;

/** How far the pointer has come in the world since the press, also while the view moves or zooms under it. */
export function travelInWorld(camera: Camera, press: Point): (travel: Pick<Travel, "dx" | "dy">) => Point {
  const start = camera.toWorld(press);
  return ({ dx, dy }) => {
    const { k } = camera.get();
    const now = camera.toWorld(press);
    return { x: dx / k + (now.x - start.x), y: dy / k + (now.y - start.y) };
  };
}

/** A click after a drag would press what the drag began on: it starts a film, or opens a picture. */
function swallowClick() {
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener("click", swallow, { capture: true, once: true });
  setTimeout(() => removeEventListener("click", swallow, { capture: true }));
}

/** Follows the pointer over the whole page until it is released. Escape gives the gesture up. */
export function followPointer(press: Press, gesture: Gesture): void {
  let travel: Travel = { client: { x: press.clientX, y: press.clientY }, dx: 0, dy: 0, moved: false };
  let frame = 0;
  const listening = new AbortController();
  const { signal } = listening;

  const take = ({ clientX, clientY }: PointerEvent) => {
    const [dx, dy] = [clientX - press.clientX, clientY - press.clientY];
    const moved = travel.moved || Math.abs(dx) > CLICK_DISTANCE || Math.abs(dy) > CLICK_DISTANCE;
    travel = { client: { x: clientX, y: clientY }, dx, dy, moved };
  };
  const stop = () => {
    cancelAnimationFrame(frame);
    listening.abort();
  };
  const cancel = () => {
    stop();
    gesture.cancel();
  };
  const isOther = (event: PointerEvent) => event.pointerId !== press.pointerId;

  addEventListener(
    "pointermove",
    (event) => {
      if (isOther(event)) return;
      // The release happened where the page couldn't hear it.
      if (event.buttons === 0) {
        cancel();
        return;
      }
      take(event);
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        gesture.move?.(travel);
      });
    },
    { signal },
  );
  addEventListener(
    "pointerup",
    (event) => {
      if (isOther(event)) return;
      take(event);
      stop();
      if (travel.moved) {
        gesture.move?.(travel);
        swallowClick();
      }
      gesture.end(travel);
    },
    { signal },
  );
  addEventListener("pointercancel", (event) => isOther(event) || cancel(), { signal });
  addEventListener("blur", cancel, { signal });
  // On a Mac the press that opens a menu is one of the main button, with Ctrl.
  addEventListener("contextmenu", cancel, { signal });
  addEventListener("keydown", ({ key }) => key === "Escape" && cancel(), { signal });
}
