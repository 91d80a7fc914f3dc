/** A list of listeners. `on` gives back the function that removes exactly that listener. */
export interface ShellEvent<Arguments extends unknown[], Result = void> {
  on(listener: (...args: Arguments) => Result): () => void;
  emit(...args: Arguments): Result[];
}

export function createEvent<Arguments extends unknown[], Result = void>(): ShellEvent<Arguments, Result> {
  const listeners = new Set<{ call: (...args: Arguments) => Result }>();
  return {
    on(call) {
      const entry = { call };
      listeners.add(entry);
      return () => {
        listeners.delete(entry);
      };
    },
    emit: (...args) => [...listeners].map((listener) => listener.call(...args)),
  };
}

/** Asks every listener; true when one of them cancelled. */
export function isCancelled(ask: (cancel: () => void) => void): boolean {
  let cancelled = false;
  ask(() => {
    cancelled = true;
  });
  return cancelled;
}
