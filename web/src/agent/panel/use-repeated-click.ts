import { useRef } from "react";

const CLICKS = 5;
const PAUSE = 2000;

/** Calls back at the fifth click without a long pause between two: what is hidden from everyday use. */
export function useRepeatedClick(onReached: () => void): () => void {
  const clicks = useRef({ count: 0, last: 0 });
  return () => {
    const now = performance.now();
    const { count, last } = clicks.current;
    const next = now - last > PAUSE ? 1 : count + 1;
    clicks.current = { count: next % CLICKS, last: now };
    if (next === CLICKS) onReached();
  };
}
