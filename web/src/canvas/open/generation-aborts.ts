/*
 * Keeps the abort controllers of running generations outside any session, one registry for each
 * canvas id. A run registers under its target node and releases itself when done; the page asks
 * whether a node is running, stops it and subscribes to changes.
 */
import type { GenerationAbortEntry, GenerationAborts } from "./host-contract.ts";

const byCanvas = new Map<string, GenerationAborts>();

/** A run goes on when its canvas is closed: whoever opens the canvas again finds it, and can stop it. */
export function generationAbortsOf(canvasId: string): GenerationAborts {
  const known = byCanvas.get(canvasId) ?? createGenerationAborts();
  byCanvas.set(canvasId, known);
  return known;
}

/** The running generations of one canvas, by the node that each writes to. */
export function createGenerationAborts(): GenerationAborts {
  const entries = new Map<string, GenerationAbortEntry>();
  const listeners = new Set<() => void>();
  const tell = () => {
    // Goes over a copy, so listeners may subscribe or unsubscribe while being told.
    for (const listener of [...listeners]) listener();
  };
  const concerns = (entry: GenerationAbortEntry, nodeId: string) =>
    entry.originNodeId === nodeId || entry.targetNodeId === nodeId;
  return {
    register(target, origin, controller = new AbortController()) {
      const old = entries.get(target);
      // A new run on the same target aborts the old one; registering the same controller again
      // doesn't.
      if (old && old.controller !== controller) old.controller.abort();
      entries.set(target, { targetNodeId: target, originNodeId: origin, controller });
      tell();
      return controller;
    },
    release(target, controller) {
      // A replaced run that finishes late must not remove its successor's entry.
      if (entries.get(target)?.controller !== controller) return;
      entries.delete(target);
      tell();
    },
    entries: () => [...entries.values()],
    isRunning: (nodeId) => [...entries.values()].some((entry) => concerns(entry, nodeId)),
    stop(nodeId) {
      const stopped = [...entries.values()].filter((entry) => concerns(entry, nodeId));
      for (const { targetNodeId, controller } of stopped) {
        // Removed before the abort, so a release() set off by it finds nothing and listeners are
        // told once.
        entries.delete(targetNodeId);
        controller.abort();
      }
      if (stopped.length > 0) tell();
      return stopped;
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
