import { type RefObject, useEffect, useRef, useState } from "react";
import type { Sequence } from "./sequence.ts";

const HIDE_AFTER_MS = 2500;

/**
 * Shows an element over the whole screen; over the whole window where the system refuses. Tells whether the controls
 * are to be seen: they are as long as the pointer moves.
 */
export function useFullscreen(
  target: RefObject<HTMLElement | null>,
  { isOpen, onClose, sequence }: { isOpen: boolean; onClose(): void; sequence: Sequence },
): boolean {
  const [isActive, setActive] = useState(true);
  const close = useRef(onClose);
  close.current = onClose;

  useEffect(() => {
    const element = target.current;
    if (!isOpen || !element) return;
    const listening = new AbortController();
    const { signal } = listening;
    const leave = () => {
      if (document.fullscreenElement === element) void document.exitFullscreen().catch(() => undefined);
    };
    element.requestFullscreen().then(
      () => signal.aborted && leave(),
      () => undefined,
    );
    // In full screen the system takes Escape for itself: this is all that the page hears of it.
    document.addEventListener("fullscreenchange", () => document.fullscreenElement !== element && close.current(), {
      signal,
    });

    let hiding: ReturnType<typeof setTimeout> | undefined;
    const wake = () => {
      clearTimeout(hiding);
      setActive(true);
      hiding = setTimeout(() => setActive(false), HIDE_AFTER_MS);
    };
    wake();
    addEventListener("pointermove", wake, { signal });
    const keys: Record<string, () => void> = {
      Escape: () => close.current(),
      " ": sequence.toggle,
      ArrowLeft: () => sequence.step(-1),
      ArrowRight: () => sequence.step(1),
    };
    addEventListener(
      "keydown",
      (event) => {
        const run = keys[event.key];
        if (!run) return;
        event.preventDefault();
        event.stopPropagation();
        run();
      },
      { signal, capture: true },
    );
    // What lies below can't be seen, so the focus stays here.
    element.focus();
    document.addEventListener(
      "focusin",
      ({ target: to }) => to instanceof Node && !element.contains(to) && element.focus(),
      {
        signal,
      },
    );
    return () => {
      listening.abort();
      clearTimeout(hiding);
      setActive(true);
      leave();
    };
  }, [isOpen, target, sequence]);
  return isActive;
}
