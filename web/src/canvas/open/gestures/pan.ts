import type { OpenCanvas } from "../open-canvas.ts";
import type { Gesture } from "./follow-pointer.ts";

/**
 * Moves the view with the pointer, from wherever the wheel or a flight has taken it meanwhile. Without a movement it was
 * a click, and the press decides what that means.
 */
export function panGesture({ camera }: OpenCanvas, onClick: () => void, onEnd: () => void): Gesture {
  let done = { x: 0, y: 0 };
  return {
    move({ dx, dy, moved }) {
      if (!moved) return;
      const { x, y, k } = camera.get();
      camera.set({ x: x + dx - done.x, y: y + dy - done.y, k });
      done = { x: dx, y: dy };
      camera.flush();
    },
    end({ moved }) {
      onEnd();
      if (!moved) onClick();
    },
    cancel: onEnd,
  };
}
