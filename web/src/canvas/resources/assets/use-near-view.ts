import { type RefObject, useEffect, useState } from "react";

const waiting = new WeakMap<Element, () => void>();
let observer: IntersectionObserver | undefined;

/** One observer for all tiles: hundreds of them would take as long as the tiles themselves. */
function observe(element: Element, onNear: () => void): () => void {
  // The margin is that of the list in which the tiles scroll; older browsers take them as they come into view.
  const options: IntersectionObserverInit & { scrollMargin: string } = { scrollMargin: "300px" };
  observer ??= new IntersectionObserver((entries) => {
    for (const { isIntersecting, target } of entries) if (isIntersecting) waiting.get(target)?.();
  }, options);
  const stop = () => observer?.unobserve(element);
  waiting.set(element, () => {
    stop();
    onNear();
  });
  observer.observe(element);
  return stop;
}

/** Whether an element has come near the visible part of what it scrolls in. It stays true. */
export function useNearView(element: RefObject<HTMLElement | null>): boolean {
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    if (!isNear && element.current) return observe(element.current, () => setNear(true));
  }, [element, isNear]);
  return isNear;
}
