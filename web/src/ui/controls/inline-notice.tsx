/*
 * Draws a bordered message whose kind selects its icon, its colours and its role for screen
 * readers. An action gets a row of its own below the text.
 */
import { CircleAlert, CircleCheck, Info, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";

/**
 * `as const` keeps each entry a tuple, so that taking it apart gives a component and a string, not
 * a union of both.
 */
const KINDS = {
  info: [Info, "border-info/25 bg-info/8 [&>svg]:text-info"],
  success: [CircleCheck, "border-success/25 bg-success/8 [&>svg]:text-success"],
  warning: [TriangleAlert, "border-warning/25 bg-warning/8 [&>svg]:text-warning"],
  error: [CircleAlert, "border-danger/25 bg-danger/8 [&>svg]:text-danger"],
} as const;

/** A message that stands in the page, with room for what can be done about it. */
export function InlineNotice({
  kind = "info",
  action,
  className,
  children,
}: {
  kind?: keyof typeof KINDS;
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}) {
  const [Icon, look] = KINDS[kind];
  // An error interrupts as an `alert`; the other kinds wait their turn as a `status`.
  return (
    <div
      role={kind === "error" ? "alert" : "status"}
      data-slot="inline-notice"
      data-kind={kind}
      className={cn("flex gap-2 rounded-xl border px-3 py-2 text-[13px] leading-relaxed", look, className)}
    >
      <Icon className="mt-0.75 size-4 shrink-0" aria-hidden />
      <div className="min-w-0 flex-1 break-words">
        {children}
        {action && <div className="mt-2 flex flex-wrap gap-2">{action}</div>}
      </div>
    </div>
  );
}
