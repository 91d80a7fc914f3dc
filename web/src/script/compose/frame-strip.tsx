/*
 * Draws the shots as a row of tiles that scrolls sideways and fades at an edge behind which more
 * is hidden. The look callback measures the row and sets the fades; it runs on scrolling, on
 * resizing, and when the active shot or the number of shots changes. In that last case the active
 * tile is first scrolled into view if it sticks out.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { useStudio } from "../studio-context.ts";
import { FrameTile } from "./frame-tile.tsx";
import type { ShotWork } from "./shot-works.ts";

/** Less than this is no way to scroll. */
const SLACK = 4;
/** What is seen beside the shot that is scrolled to. */
const MARGIN = 10;

interface FrameStripProps {
  works: readonly ShotWork[];
  active: string;
  onSelect(shotId: string): void;
}

/** All shots in their order. The one that is shown stays in view. */
export function FrameStrip({ works, active, onSelect }: FrameStripProps) {
  const { entities } = useStudio();
  const strip = useRef<HTMLDivElement>(null);
  const [more, setMore] = useState({ before: false, after: false });
  const look = useCallback(() => {
    const element = strip.current;
    if (!element) return;
    const { scrollLeft, clientWidth, scrollWidth } = element;
    const before = scrollLeft > SLACK;
    // With 600 of 1000 pixels visible this is true at a scrollLeft of 395 and false from 396 on.
    const after = scrollLeft + clientWidth < scrollWidth - SLACK;
    // Giving back the same object lets React skip the render, which matters because scrolling
    // calls this often.
    setMore((now) => (now.before === before && now.after === after ? now : { before, after }));
  }, []);
  const count = works.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: one shot more or less moves all behind it
  useEffect(() => {
    const element = strip.current;
    // The id is escaped because a quote or backslash in it would break the selector.
    const tile = element?.querySelector<HTMLElement>(`[data-frame-shot-id="${CSS.escape(active)}"]`);
    if (!element || !tile) return;
    const seen = element.getBoundingClientRect();
    const place = tile.getBoundingClientRect();
    // A tile 20 pixels beyond the left edge gives -20 - 10 = -30, one 20 beyond the right edge 20
    // + 10 = 30.
    const by = place.left < seen.left ? place.left - seen.left - MARGIN : place.right - seen.right + MARGIN;
    if (place.left < seen.left || place.right > seen.right) element.scrollBy({ left: by, behavior: "smooth" });
    // A tile already in view causes no scroll event, yet the fades may have to change with the
    // number of shots.
    look();
  }, [active, count, look]);
  useEffect(() => {
    // A resized strip can show more or less without any scroll event.
    const watcher = new ResizeObserver(look);
    if (strip.current) watcher.observe(strip.current);
    return () => watcher.disconnect();
  }, [look]);

  return (
    <div
      ref={strip}
      className={cn(
        "flex gap-1.5 overflow-x-auto pb-2",
        more.before && more.after
          ? "mask-x-from-[calc(100%-2rem)] mask-x-to-100%"
          : more.before
            ? "mask-l-from-[calc(100%-2rem)] mask-l-to-100%"
            : more.after && "mask-r-from-[calc(100%-2rem)] mask-r-to-100%",
      )}
      onScroll={look}
    >
      {works.map(({ shot, films, filmState, frame, frameState }) => (
        <FrameTile
          key={shot.shotId}
          shot={shot}
          entities={entities}
          film={films[0]?.node}
          filmState={filmState}
          frame={frameState === "ready" ? frame : undefined}
          isFrameComing={frameState === "generating"}
          isActive={shot.shotId === active}
          onSelect={onSelect}
        />
      ))}
    </div>
  );
}
