/*
 * Styles the Radix checkbox, which keeps the state and handles the keys, and picks the icon for
 * its checked and indeterminate states.
 */
import { Check, Minus } from "lucide-react";
import { Checkbox as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

/**
 * `checked` stays inside props because it is needed twice: Radix receives it through the spread,
 * and the icon is chosen by it. The `after:` layer reaches beyond the small box on each side to
 * enlarge the area that takes presses, and needs `relative` to be placed against it.
 */
export const Checkbox = ({ className, ...props }: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root
    data-slot="checkbox"
    className={cn(
      "relative flex size-4 shrink-0 items-center justify-center rounded-[5px] border border-muted-foreground/70 bg-card transition-colors after:absolute after:-inset-2 hover:border-muted-foreground disabled:cursor-not-allowed disabled:opacity-50 data-[state=checked]:border-primary data-[state=indeterminate]:border-primary data-[state=checked]:bg-primary data-[state=indeterminate]:bg-primary",
      FOCUS_RING,
      className,
    )}
    {...props}
  >
    <Primitive.Indicator data-slot="checkbox-indicator" className="text-primary-foreground">
      {props.checked === "indeterminate" ? (
        <Minus className="size-3" strokeWidth={3} aria-hidden />
      ) : (
        <Check className="size-3" strokeWidth={3} aria-hidden />
      )}
    </Primitive.Indicator>
  </Primitive.Root>
);
