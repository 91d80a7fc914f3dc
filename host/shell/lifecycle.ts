/*
 * Moves from running to quitting to ended: `quit` asks the windows to close, and the last one
 * reported closed starts the teardown, then the exit. A refused close leads back to running, so
 * that a later quit can ask again.
 */
import { createEvent, isCancelled } from "./event.ts";
import type { ShellWindow } from "./types.ts";

/** The order in which the program ends: beforeQuit, each window's close, willQuit, exit. */
export function createLifecycle(exit: () => void | Promise<void>) {
  const beforeQuit = createEvent<[cancel: () => void]>();
  const allWindowsClosed = createEvent<[]>();
  const willQuit = createEvent<[], void | Promise<void>>();
  const windows = new Set<ShellWindow>();
  let state: "running" | "quitting" | "ended" = "running";

  async function end(): Promise<void> {
    if (state === "ended") return;
    // Set before the first wait, so a second call can't tear down twice.
    state = "ended";
    const outcomes = await Promise.allSettled(willQuit.emit());
    for (const outcome of outcomes)
      if (outcome.status === "rejected") console.error("[shell] teardown", outcome.reason);
    await exit();
  }

  return {
    beforeQuit,
    allWindowsClosed,
    willQuit,
    windows,
    quit() {
      if (state !== "running" || isCancelled((cancel) => beforeQuit.emit(cancel))) return;
      state = "quitting";
      if (windows.size === 0) void end();
      // Goes over a copy, as a close may change the set at once.
      for (const window of [...windows]) window.close();
    },
    /** A window that stays open ends the quit that asked it to close. */
    closeRefused() {
      if (state === "quitting") state = "running";
    },
    windowClosed(window: ShellWindow) {
      // With two windows the first report stops here; an unknown or repeated one does too.
      if (!windows.delete(window) || windows.size > 0) return;
      if (state === "quitting") void end();
      else allWindowsClosed.emit();
    },
  };
}

export type Lifecycle = ReturnType<typeof createLifecycle>;
