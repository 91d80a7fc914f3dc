/*
 * Renders an on/off control from the Radix switch, which keeps the checked state and puts it on
 * both elements as `data-state`. The styling reads that attribute alone, so controlled and
 * uncontrolled use look the same.
 */
import { Switch as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

/**
 * The thumb's travel follows from the sizes: 9 wide less 0.5 padding on each side leaves 8, the
 * thumb takes 4, so `translate-x-4` brings it exactly to the far edge. Change one and the others
 * must follow. The `after` layer reaches 1 beyond each edge and enlarges the area that can be hit;
 * it needs `relative` here.
 */
export const Switch = ({ className, ...props }: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root
    data-slot="switch"
    className={cn(
      "relative inline-flex h-5 w-9 shrink-0 items-center rounded-full bg-border-strong p-0.5 transition-colors after:absolute after:-inset-1 disabled:cursor-not-allowed disabled:opacity-50 data-[state=checked]:bg-primary",
      FOCUS_RING,
      className,
    )}
    {...props}
  >
    <Primitive.Thumb
      data-slot="switch-thumb"
      className="size-4 rounded-full bg-white shadow-sm transition-transform duration-(--duration-base) data-[state=checked]:translate-x-4 dark:data-[state=checked]:bg-primary-foreground"
    />
  </Primitive.Root>
);
