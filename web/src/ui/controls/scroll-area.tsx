/*
 * Puts content into a Radix scroll area with a slim vertical scrollbar. The root clips, the
 * viewport inside it scrolls.
 */
import { ScrollArea as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

/**
 * `className` and the other props go to the root, and the viewport takes its size from there. The
 * root therefore needs a bounded height: if it grows with its content, there is nothing to scroll.
 */
export const ScrollArea = ({ className, children, ...props }: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="scroll-area" className={cn("relative overflow-hidden", className)} {...props}>
    <Primitive.Viewport
      data-slot="scroll-area-viewport"
      // The primitive's inner table would let long lines push the content wider than the box.
      className={cn("size-full rounded-[inherit] [&>div]:block!", FOCUS_RING)}
    >
      {children}
    </Primitive.Viewport>
    <Primitive.Scrollbar
      data-slot="scroll-area-scrollbar"
      orientation="vertical"
      className="flex h-full w-2.5 touch-none select-none border-l border-l-transparent p-px"
    >
      <Primitive.Thumb data-slot="scroll-area-thumb" className="relative flex-1 rounded-full bg-border-strong" />
    </Primitive.Scrollbar>
  </Primitive.Root>
);
