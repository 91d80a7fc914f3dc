/*
 * Turns a list of options into a row of toggle buttons and marks the one whose value equals
 * `value`. The choice is kept by the caller: a press calls `onChange`, and the mark moves once the
 * new value comes back.
 */
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

export interface SegmentedOption<V extends string> {
  /**
   * Also the React key of the button, so no two options may share it.
   */
  value: V;
  label: ReactNode;
  disabled?: boolean;
}

/** A row of small buttons, one of them chosen. */
export function SegmentedChoice<V extends string>({
  options,
  value,
  onChange,
  label,
  className,
}: {
  options: readonly SegmentedOption<V>[];
  /**
   * A value that matches no option leaves all buttons unpressed.
   */
  value: V;
  /**
   * Called for a press on the chosen button too, so it should bear getting the same value again.
   */
  onChange: (value: V) => void;
  label?: string;
  className?: string;
}) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a layout of its own
    <div
      role="group"
      aria-label={label}
      data-slot="segmented-choice"
      className={cn("inline-flex rounded-lg bg-item-hover p-0.5", className)}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          disabled={option.disabled}
          onClick={() => onChange(option.value)}
          className={cn(
            "h-6 flex-1 whitespace-nowrap rounded-md px-2.5 text-muted-foreground text-xs transition-colors hover:text-foreground disabled:pointer-events-none disabled:opacity-50 aria-pressed:bg-card aria-pressed:font-medium aria-pressed:text-foreground aria-pressed:shadow-sm dark:aria-pressed:bg-border-strong",
            FOCUS_RING,
          )}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
