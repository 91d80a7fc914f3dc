/*
 * Styles the Radix tabs as a row of underlined labels with panels below. Radix holds the selected
 * value in the root and pairs each trigger with the content of the same `value`, so list, triggers
 * and contents have to stand inside one `Tabs`.
 */
import { Tabs as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { FOCUS_RING } from "./focus.ts";

/**
 * Passed on unstyled: the root only carries the state, and layout is left to the caller.
 */
export const Tabs = Primitive.Root;

/**
 * Draws the thin line under the whole row, which the triggers then overlap.
 */
export const TabsList = ({ className, ...props }: ComponentProps<typeof Primitive.List>) => (
  <Primitive.List data-slot="tabs-list" className={cn("flex gap-4 border-border border-b", className)} {...props} />
);

/**
 * `-mb-px` pulls the trigger down one pixel so that its own border covers the line of the list.
 * The border is there but transparent while inactive, so selecting a tab changes a colour and not
 * the height.
 */
export const TabsTrigger = ({ className, ...props }: ComponentProps<typeof Primitive.Trigger>) => (
  <Primitive.Trigger
    data-slot="tabs-trigger"
    className={cn(
      "-mb-px inline-flex h-9 items-center gap-1.5 rounded-t-md border-transparent border-b-2 text-muted-foreground text-sm transition-colors hover:text-foreground disabled:pointer-events-none disabled:opacity-50 data-[state=active]:border-foreground data-[state=active]:font-medium data-[state=active]:text-foreground",
      FOCUS_RING,
      className,
    )}
    {...props}
  />
);

/**
 * Radix makes the panel itself focusable, and `outline-none` keeps the browser from drawing an
 * outline around all of it.
 */
export const TabsContent = ({ className, ...props }: ComponentProps<typeof Primitive.Content>) => (
  <Primitive.Content data-slot="tabs-content" className={cn("pt-4 outline-none", className)} {...props} />
);
