/*
 * Draws a thin bar by pushing a full-width indicator to the left: a value of 30 shifts it by 70%
 * and leaves 30% in view.
 */
import { Progress as Primitive } from "radix-ui";
import { cn } from "./cn.ts";

/**
 * `value` is a percentage and has to stay within 0 to 100.
 */
export const Progress = ({ value = 0, className, label }: { value?: number; className?: string; label?: string }) => (
  <Primitive.Root
    data-slot="progress"
    value={value}
    aria-label={label}
    className={cn("h-1 w-full overflow-hidden rounded-full bg-muted", className)}
  >
    <Primitive.Indicator
      data-slot="progress-indicator"
      className="size-full bg-primary transition-transform"
      style={{ transform: `translateX(-${100 - value}%)` }}
    />
  </Primitive.Root>
);
