/*
 * Renders a multi-line text field that grows with its content.
 */
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { FIELD } from "./focus.ts";

/**
 * `field-sizing-content` sets the height from the text, with `min-h-16` as the floor, so the
 * manual resize handle is turned off. The larger text on narrow screens matters on iOS, where
 * Safari zooms into a focused field with text below 16px.
 */
export const Textarea = ({ className, ...props }: ComponentProps<"textarea">) => (
  <textarea
    data-slot="textarea"
    className={cn(
      "field-sizing-content min-h-16 w-full resize-none rounded-lg px-3 py-2 text-base leading-relaxed md:text-sm",
      FIELD,
      className,
    )}
    {...props}
  />
);
