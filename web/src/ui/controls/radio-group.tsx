/*
 * Styles the Radix radio group and its items. The choice itself lives in the primitive or with the
 * caller, as the props are passed through.
 */
import { RadioGroup as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

export const RadioGroup = ({ className, ...props }: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="radio-group" className={cn("grid gap-2", className)} {...props} />
);

/**
 * The invisible `after` layer reaches past the small circle on all sides, so a press just beside
 * it still counts. It is placed against the button, which is why `relative` has to stay.
 */
export const RadioGroupItem = ({ className, ...props }: ComponentProps<typeof Primitive.Item>) => (
  <Primitive.Item
    data-slot="radio-group-item"
    className={cn(
      "relative flex size-4 shrink-0 items-center justify-center rounded-full border border-muted-foreground/70 transition-colors after:absolute after:-inset-x-3 after:-inset-y-2 hover:border-muted-foreground disabled:cursor-not-allowed disabled:opacity-50 data-[state=checked]:border-primary data-[state=checked]:bg-primary",
      FOCUS_RING,
      className,
    )}
    {...props}
  >
    <Primitive.Indicator data-slot="radio-group-indicator" className="size-2 rounded-full bg-primary-foreground" />
  </Primitive.Item>
);
