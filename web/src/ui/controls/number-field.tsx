/*
 * Holds the typed text as a draft of its own and hands over a number only once the field loses
 * focus. While the draft is null the field shows `value`; typing fills the draft, and `commit`
 * parses it, bounds it and clears it. Enter takes the same path by way of a blur.
 */
import { useState } from "react";
import { cn } from "./cn.ts";
import { Input } from "./input.tsx";

export interface NumberFieldProps {
  value: number | null;
  /** Called once the field is left or Enter is pressed, with a number inside the bounds. */
  onChange: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
  /** A unit behind the number. */
  suffix?: string;
  placeholder?: string;
  label?: string;
  disabled?: boolean;
  className?: string;
}

export function NumberField({ value, onChange, min, max, suffix, label, className, ...props }: NumberFieldProps) {
  // Null means that nothing is being edited. An empty string is a draft too, so a cleared field
  // stays empty until it is left.
  const [draft, setDraft] = useState<string | null>(null);
  const commit = () => {
    setDraft(null);
    // `Number("")` is 0, so a blank draft is made NaN by hand and leaves the value alone.
    const number = draft === null || draft.trim() === "" ? Number.NaN : Number(draft);
    if (!Number.isFinite(number)) return;
    // With `min` 1 and `max` 10 a draft of 25 becomes 10; a missing bound falls back to the number
    // itself.
    const next = Math.min(max ?? number, Math.max(min ?? number, number));
    if (next !== value) onChange(next);
  };
  return (
    <span className={cn("relative inline-flex w-24", className)}>
      <Input
        type="number"
        inputMode="decimal"
        aria-label={label}
        min={min}
        max={max}
        value={draft ?? value ?? ""}
        onChange={(event) => setDraft(event.target.value)}
        onBlur={commit}
        onKeyDown={(event) => {
          if (event.key === "Enter") event.currentTarget.blur();
          // With the draft gone, the later blur finds nothing to commit.
          if (event.key === "Escape") setDraft(null);
        }}
        className={cn(
          "tabular-nums [appearance:textfield] [&::-webkit-inner-spin-button]:appearance-none [&::-webkit-outer-spin-button]:appearance-none",
          suffix && "pr-8",
        )}
        {...props}
      />
      {suffix && (
        <span className="pointer-events-none absolute inset-y-0 right-3 flex items-center text-muted-foreground text-xs">
          {suffix}
        </span>
      )}
    </span>
  );
}
