/*
 * Renders a small one-line label whose colours are picked by tone from a fixed table.
 */
import type { ReactNode } from "react";
import { cn } from "./cn.ts";

/**
 * Class names are written out in full because Tailwind finds them by scanning the source; one put
 * together from a tone's name at run time would get no CSS.
 */
const TONES = {
  neutral: "bg-item-hover text-muted-foreground",
  success: "bg-success/12 text-success",
  warning: "bg-warning/12 text-warning",
  danger: "bg-danger/12 text-danger",
  info: "bg-info/12 text-info",
  accent: "bg-violet-500/12 text-violet-600 dark:text-violet-400",
} as const;

export const Tag = ({
  tone = "neutral",
  className,
  children,
}: {
  /**
   * Taken from the table's keys, so a new entry there is at once a valid tone, and an unknown one
   * fails to compile.
   */
  tone?: keyof typeof TONES;
  /**
   * Comes after the tone's classes. Other attributes, such as event handlers, are not accepted.
   */
  className?: string;
  children: ReactNode;
}) => (
  <span
    data-slot="tag"
    className={cn(
      "inline-flex h-5 shrink-0 items-center gap-1 whitespace-nowrap rounded-md px-1.5 font-medium text-[11px]",
      TONES[tone],
      className,
    )}
  >
    {children}
  </span>
);
