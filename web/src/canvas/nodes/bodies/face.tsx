import { LoaderCircle, type LucideIcon } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "../../../ui/controls/cn.ts";

/** What stands in the middle of a node that has nothing else to show. */
export const Face = ({
  icon: Icon,
  children,
  className,
}: {
  icon?: LucideIcon;
  children?: ReactNode;
  className?: string;
}) => (
  <div
    className={cn(
      "flex size-full flex-col items-center justify-center gap-2.5 overflow-hidden p-4 text-center text-(--node-placeholder) text-xs leading-relaxed",
      className,
    )}
  >
    {Icon && <Icon className="size-7 shrink-0" strokeWidth={1.5} aria-hidden />}
    {children}
  </div>
);

export const Spinner = () => (
  <LoaderCircle className="size-6 shrink-0 animate-spin text-(--node-active-stroke)" aria-hidden />
);

const stop = (event: { stopPropagation(): void }) => event.stopPropagation();

/** A button inside a node: a press on it neither selects nor drags the node, and two quick ones open nothing. */
export const NodeButton = ({
  icon: Icon,
  children,
  className,
  ...props
}: ComponentProps<"button"> & { icon?: LucideIcon }) => (
  <button
    type="button"
    className={cn(
      "pointer-events-auto inline-flex h-7 shrink-0 items-center gap-1 rounded-lg border border-(--canvas-border) bg-(--canvas-surface) px-2 text-(--canvas-text) text-xs outline-none hover:bg-(--canvas-hover) focus-visible:ring-2 focus-visible:ring-ring",
      className,
    )}
    onPointerDown={stop}
    onMouseDown={stop}
    onDoubleClick={stop}
    {...props}
  >
    {Icon && <Icon className="size-3.5 shrink-0" aria-hidden />}
    {children}
  </button>
);
