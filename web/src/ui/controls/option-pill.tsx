/*
 * Draws a rounded toggle button that keeps no state: the caller decides whether it is selected,
 * and a press only calls `onClick`.
 */
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

export interface OptionPillProps {
  /**
   * Left out, it counts as false, so `aria-pressed` is written either way and the button is
   * announced as a toggle even while it is off.
   */
  selected?: boolean;
  disabled?: boolean;
  onClick?: () => void;
  title?: string;
  className?: string;
  children: ReactNode;
}

export const OptionPill = ({ selected = false, disabled, onClick, title, className, children }: OptionPillProps) => (
  <button
    type="button"
    data-slot="option-pill"
    title={title}
    aria-pressed={selected}
    aria-disabled={disabled || undefined}
    disabled={disabled}
    onClick={onClick}
    className={cn(
      "inline-flex h-9 min-w-0 items-center justify-center gap-1 whitespace-nowrap rounded-full border px-3 text-[12.5px] transition-colors disabled:opacity-50",
      selected ? "border-foreground bg-foreground text-background" : "border-input enabled:hover:border-ring",
      FOCUS_RING,
      className,
    )}
  >
    {children}
  </button>
);
