/*
 * Gives components a zoom that changes after the camera has come to rest, rounded up to a power of
 * two. Components under the same camera share one entry of the weak map, and with it one camera
 * subscription and one timer.
 */
import { useSyncExternalStore } from "react";
import { useCanvas } from "../open/canvas-context.ts";
import type { Camera } from "../open/view/camera.ts";

/**
 * Milliseconds without a camera change.
 */
const REST = 200;

interface RestingZoom {
  get(): number;
  subscribe(listener: () => void): () => void;
}
const known = new WeakMap<Camera, RestingZoom>();

/** The zoom as it was when the camera last stood still, as a power of two. One timer serves all pictures. */
function restingZoom(camera: Camera): RestingZoom {
  const made = known.get(camera);
  if (made) return made;
  const listeners = new Set<() => void>();
  // Rounded up, so the result is never below the real zoom: 0.3 gives 0.5, 1 stays 1 and 1.1 gives
  // 2.
  const step = () => 2 ** Math.ceil(Math.log2(camera.get().k));
  let zoom = step();
  let timer: ReturnType<typeof setTimeout>;
  camera.subscribe(() => {
    clearTimeout(timer);
    // The timer is cleared before this check, so a zoom that returns to its old step in time tells
    // nobody.
    if (step() === zoom) return;
    timer = setTimeout(() => {
      zoom = step();
      // Goes through a copy, since a listener may unsubscribe or add others while it is called.
      for (const listener of [...listeners]) listener();
    }, REST);
  });
  const resting: RestingZoom = {
    get: () => zoom,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  known.set(camera, resting);
  return resting;
}

export function useRestingZoom(): number {
  const { camera } = useCanvas();
  const { subscribe, get } = restingZoom(camera);
  return useSyncExternalStore(subscribe, get);
}
