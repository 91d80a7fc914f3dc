/*
 * Draws a long list by rendering the rows around the visible part alone. Scrolling and resizing
 * update which row comes first and how many are needed; the list element keeps the height of all
 * rows, so the scrollbar stays true.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { cn } from "../../../ui/controls/cn.ts";

const BEYOND = 6;

interface RowWindowProps<T> {
  rows: readonly T[];
  height: number;
  label: string;
  className?: string;
  /**
   * Must return an element with a key.
   */
  children: (row: T) => ReactNode;
}

/** A scrolling list of rows of one height, of which only those in view are drawn. */
export function RowWindow<T>({ rows, height, label, className, children }: RowWindowProps<T>) {
  const box = useRef<HTMLDivElement>(null);
  // Nothing is drawn until the layout effect has measured the box, which happens before the
  // browser paints.
  const [view, setView] = useState({ first: 0, count: 0 });
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    const look = () => {
      // With rows of 52, a scroll of 1040 and a box of 400, first is 20 - 6 = 14 and count is 8 +
      // 12 = 20.
      const first = Math.max(0, Math.floor(element.scrollTop / height) - BEYOND);
      const count = Math.ceil(element.clientHeight / height) + 2 * BEYOND;
      // Returning the same object spares a render while scrolling within one row.
      setView((now) => (now.first === first && now.count === count ? now : { first, count }));
    };
    look();
    const sizes = new ResizeObserver(look);
    sizes.observe(element);
    element.addEventListener("scroll", look, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener("scroll", look);
    };
  }, [height]);
  // After a shorter list the old place may lie behind its end.
  const first = Math.max(0, Math.min(view.first, rows.length - view.count));
  return (
    <div ref={box} className={cn("overflow-y-auto [scrollbar-gutter:stable]", className)}>
      <ul aria-label={label} style={{ height: rows.length * height, paddingTop: first * height }}>
        {rows.slice(first, first + view.count).map(children)}
      </ul>
    </div>
  );
}
