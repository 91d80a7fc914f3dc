/*
 * Draws toolbar entries that can't be clicked in a box that scrolls sideways, with a range input
 * as its scroll bar. The box holds the true position: resizes and scroll events are measured into
 * state, and the state gives the input its range, value and thumb. Moving the input scrolls the
 * box, whose scroll event then brings the state up to date.
 */
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { cn } from "../../../ui/controls/cn.ts";
import { Tooltip } from "../../../ui/controls/tooltip.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import type { ToolbarItem } from "./toolbar-item.ts";

/**
 * In pixels, so that the thumb can still be grabbed when the content is very long.
 */
const SMALLEST_THUMB = 64;
/**
 * Stands until the first measurement: max 0 hides and disables the scroll bar, and the ones keep
 * the division for the thumb defined.
 */
const NOTHING = { left: 0, max: 0, viewport: 1, content: 1 };

type PreviewTool = Omit<ToolbarItem, "onClick">;

function QuickToolPreviewItem({ tool, showLabels }: { tool: PreviewTool; showLabels: boolean }) {
  const { t } = useTranslation();
  const { icon: Icon, danger, active, title, label } = tool;
  return (
    <Tooltip text={t(title)}>
      <span
        className={cn(
          "flex h-9 shrink-0 items-center gap-1.5 whitespace-nowrap rounded-[10px] px-2.5 text-[13px]",
          danger && "text-[#ef4444]",
          active && "bg-(--canvas-active)",
        )}
      >
        <Icon className="size-4" aria-hidden />
        {showLabels && t(label)}
      </span>
    </Tooltip>
  );
}

interface ToolStripProps {
  tools: readonly PreviewTool[];
  showLabels: boolean;
  /** What stands between the strip and its scroll bar. */
  children: ReactNode;
}

/** The toolbar as it will look, with a scroll bar of its own for when it is wider than the place. */
export function ToolStrip({ tools, showLabels, children }: ToolStripProps) {
  const { t } = useTranslation();
  const strip = useRef<HTMLDivElement>(null);
  const row = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState(NOTHING);
  useLayoutEffect(() => {
    const [outer, inner] = [strip.current, row.current];
    if (!outer || !inner) return;
    const measure = () => {
      const { scrollLeft, scrollWidth, clientWidth } = outer;
      // The lower bounds matter for a box without width, where viewport and content would be 0 and
      // the thumb NaN.
      setSize({
        left: scrollLeft,
        max: Math.max(0, scrollWidth - clientWidth),
        viewport: Math.max(1, clientWidth),
        content: Math.max(1, scrollWidth),
      });
    };
    const resized = new ResizeObserver(measure);
    resized.observe(outer);
    // The row grows when tools are ticked or labels shown while the box keeps its width, so
    // watching the box alone would miss it. The observer also reports once when it starts, which
    // gives the first measurement.
    resized.observe(inner);
    outer.addEventListener("scroll", measure);
    return () => {
      resized.disconnect();
      outer.removeEventListener("scroll", measure);
    };
  }, []);

  const { left, max, viewport, content } = size;
  // The thumb takes the share of the content that is in view: 400 of 1000 pixels gives 160. At
  // 4000 pixels the share would be 40, so it is raised to 64, but never beyond the viewport.
  const thumb = max === 0 ? viewport : Math.min(viewport, Math.max(SMALLEST_THUMB, (viewport / content) * viewport));
  return (
    <>
      <div
        ref={strip}
        data-scope="canvas"
        className="h-12 overflow-x-auto rounded-2xl border border-(--canvas-border) bg-(--canvas-surface) text-(--canvas-text) shadow-menu [scrollbar-width:none]"
      >
        <div ref={row} className="mx-auto flex h-full w-max items-center gap-0.5 px-1.5">
          {tools.map((tool) => (
            <QuickToolPreviewItem key={tool.id} tool={tool} showLabels={showLabels} />
          ))}
        </div>
      </div>
      {children}
      <input
        type="range"
        aria-label={t("canvas.imageTools.preview")}
        className={cn("strip-scroll", max === 0 && "invisible")}
        style={{ "--thumb": `${thumb}px` } as CSSProperties}
        min={0}
        max={Math.max(max, 1)}
        value={Math.min(left, Math.max(max, 1))}
        disabled={max === 0}
        onChange={({ target }) => strip.current?.scrollTo({ left: Number(target.value) })}
      />
    </>
  );
}
