import type { OpenCanvas } from "../open-canvas.ts";
import type { Gesture } from "./follow-pointer.ts";

/** Moves the view with the pointer. Without a movement it was a click, and the press decides what that means. */
export function panGesture({ camera }: OpenCanvas, onClick: () => void, onEnd: () => void): Gesture {
  const start = camera.get();
  return {
    move({ dx, dy, moved }) {
      if (!moved) return;
      camera.set({ x: start.x + dx, y: start.y + dy, k: camera.get().k });
      camera.flush();
    },
    end({ moved }) {
      onEnd();
      if (!moved) onClick();
    },
    cancel: onEnd,
  };
}
