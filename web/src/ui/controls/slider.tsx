/*
 * Narrows the Radix slider, which works with a list of thumbs, to a single number. The value goes
 * in as a list of one, and both callbacks take the first entry out again.
 */
import { Slider as Primitive } from "radix-ui";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

export interface SliderProps {
  value: number;
  /**
   * Called for each change during a drag. Going from 3 to 7 can report several values here, but
   * `onCommit` gets only the final 7.
   */
  onChange: (value: number) => void;
  /** The pointer or key was let go: the moment to save or to record a step of history. */
  onCommit?: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
  /**
   * Goes to the thumb and not to the root, as the thumb is the element with the slider role.
   */
  label: string;
  disabled?: boolean;
  className?: string;
}

/**
 * The handlers compare with undefined so that a value of 0 gets through.
 */
export const Slider = ({ value, onChange, onCommit, label, className, ...props }: SliderProps) => (
  <Primitive.Root
    data-slot="slider"
    value={[value]}
    onValueChange={([next]) => next !== undefined && onChange(next)}
    onValueCommit={([next]) => next !== undefined && onCommit?.(next)}
    className={cn(
      "relative flex h-5 w-full touch-none select-none items-center data-disabled:cursor-not-allowed data-disabled:opacity-50",
      className,
    )}
    {...props}
  >
    <Primitive.Track
      data-slot="slider-track"
      className="relative h-1 grow overflow-hidden rounded-full bg-border-strong"
    >
      <Primitive.Range data-slot="slider-range" className="absolute h-full bg-primary" />
    </Primitive.Track>
    <Primitive.Thumb
      data-slot="slider-thumb"
      aria-label={label}
      className={cn(
        "block size-3.5 rounded-full border-2 border-primary bg-background shadow-sm transition-transform hover:scale-110",
        FOCUS_RING,
      )}
    />
  </Primitive.Root>
);
