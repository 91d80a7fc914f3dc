/** Time as the tasks see it, so that a test plays a day in a moment. */
export interface Clock {
  now(): number;
  /** Calls back once after the delay; the function given back prevents it. */
  after(ms: number, action: () => void): () => void;
}

/** Longer waits overflow a timer, which would then ring at once. */
const LONGEST_WAIT = 2 ** 31 - 1;

export const systemClock: Clock = {
  now: () => Date.now(),
  after(ms, action) {
    const timer = setTimeout(action, Math.min(Math.max(0, ms), LONGEST_WAIT));
    return () => clearTimeout(timer);
  },
};

/** Ends early when the signal does; whoever waits looks at the signal then. */
export function pause(clock: Clock, ms: number, signal: AbortSignal): Promise<void> {
  if (signal.aborted) return Promise.resolve();
  return new Promise((resolve) => {
    const end = () => {
      cancel();
      signal.removeEventListener("abort", end);
      resolve();
    };
    const cancel = clock.after(ms, end);
    signal.addEventListener("abort", end);
  });
}

/** Calls back at a point in time. A machine that slept, or a clock that was set, wakes it at another one: it looks again. */
export function atTime(clock: Clock, time: number, action: () => void): () => void {
  let cancel = () => {};
  const wait = () => {
    cancel = clock.after(time - clock.now(), () => (clock.now() < time ? wait() : action()));
  };
  wait();
  return () => cancel();
}
