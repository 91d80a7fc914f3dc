/*
 * Shows a hint beside an element after a delay, built on the Radix tooltip. The wrapped element
 * becomes the trigger itself, while the bubble is rendered through a portal, outside any container
 * that would clip it. Each tooltip brings its own provider, so the delay is set for each one and
 * no provider is needed higher up.
 */
import { Tooltip as Primitive } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "./cn.ts";
import { Z_LAYERS } from "./layers.ts";

/** A short text beside the one element that it wraps. */
export function Tooltip({
  text,
  side = "top",
  children,
  className,
  delay = 400,
}: {
  /**
   * An empty value turns the tooltip off.
   */
  text: ReactNode;
  side?: ComponentProps<typeof Primitive.Content>["side"];
  /**
   * Must be one element that takes a ref and passes on its props, since `asChild` merges the
   * trigger's handlers into it instead of adding a wrapper.
   */
  children: ReactNode;
  /**
   * Goes to the bubble, not to the wrapped element.
   */
  className?: string;
  /** Milliseconds before it shows. */
  delay?: number;
}) {
  // Without a text the child is returned bare, so no empty bubble can open. When the text comes or
  // goes, the child changes its place in the React tree and is mounted anew, losing its local
  // state.
  if (!text) return children;
  return (
    <Primitive.Provider delayDuration={delay}>
      <Primitive.Root>
        <Primitive.Trigger asChild>{children}</Primitive.Trigger>
        <Primitive.Portal>
          <Primitive.Content
            data-slot="tooltip-content"
            side={side}
            sideOffset={6}
            collisionPadding={8}
            className={cn(
              "floats pointer-events-none max-w-64 rounded-lg bg-foreground px-2 py-1 text-background text-xs leading-relaxed shadow-menu",
              className,
            )}
            style={{ zIndex: Z_LAYERS.dropdown }}
          >
            {text}
          </Primitive.Content>
        </Primitive.Portal>
      </Primitive.Root>
    </Primitive.Provider>
  );
}
