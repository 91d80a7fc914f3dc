import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { FIELD } from "./focus.ts";

export const Input = ({ className, ...props }: ComponentProps<"input">) => (
  <input
    data-slot="input"
    autoComplete="off"
    className={cn("h-8 w-full min-w-0 rounded-lg px-3 text-sm", FIELD, className)}
    // Whoever scrolls the page would change the number under the pointer.
    onWheel={({ currentTarget }) => currentTarget.type === "number" && currentTarget.blur()}
    {...props}
  />
);
