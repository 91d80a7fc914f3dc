/*
 * Wraps the Radix popover in the look of the app. Root, trigger, anchor and close button are
 * passed on as they are; only the content gets a portal, a layer and styles.
 */
import { Popover as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { Z_LAYERS } from "./layers.ts";

/** The everyday popover that hangs from its trigger. Over the canvas use `AnchoredPopover`. */
export const Popover = Primitive.Root;
export const PopoverTrigger = Primitive.Trigger;
export const PopoverAnchor = Primitive.Anchor;
export const PopoverClose = Primitive.Close;

/**
 * The height is limited to the room Radix measures, and longer content scrolls inside. `style` is
 * spread after `zIndex`, so a caller can put one popover on another layer.
 */
export const PopoverContent = ({
  className,
  align = "start",
  sideOffset = 8,
  style,
  ...props
}: ComponentProps<typeof Primitive.Content>) => (
  <Primitive.Portal>
    <Primitive.Content
      data-slot="popover-content"
      data-canvas-no-zoom
      align={align}
      sideOffset={sideOffset}
      collisionPadding={12}
      className={cn(
        "floats max-h-(--radix-popover-content-available-height) w-72 origin-(--radix-popover-content-transform-origin) overflow-y-auto rounded-[18px] border border-border bg-popover p-3 text-popover-foreground text-sm shadow-overlay outline-none",
        className,
      )}
      style={{ zIndex: Z_LAYERS.dropdown, ...style }}
      {...props}
    />
  </Primitive.Portal>
);
