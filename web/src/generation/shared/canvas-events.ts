type Handler = (payload: unknown) => void;

const handlers = new Map<string, Set<Handler>>();

/** Listens to a named event of the canvas; returns how to stop. */
export function onCanvasEvent(name: string, handler: Handler): () => void {
  const known = handlers.get(name) ?? new Set();
  handlers.set(name, known.add(handler));
  return () => void known.delete(handler);
}

/** A handler that fails doesn't keep the others from hearing. */
export function emitCanvasEvent(name: string, payload: unknown): void {
  for (const handler of [...(handlers.get(name) ?? [])]) {
    try {
      handler(payload);
    } catch (error) {
      console.error(`[canvas-event] handler for "${name}" failed`, error);
    }
  }
}
