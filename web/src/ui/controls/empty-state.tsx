/*
 * Draws a centred column with a large faint icon on top, then a title, a description and an
 * action, each left out when it isn't given.
 */
import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";

export interface EmptyStateProps {
  icon: LucideIcon;
  title?: ReactNode;
  description?: ReactNode;
  /**
   * Placed without a wrapper, so the column's gap alone sets it apart from the text.
   */
  action?: ReactNode;
  className?: string;
}

export const EmptyState = ({ icon: Icon, title, description, action, className }: EmptyStateProps) => (
  <div
    data-slot="empty-state"
    className={cn("flex min-h-30 flex-col items-center justify-center gap-2 py-8 text-center", className)}
  >
    <Icon className="size-10 text-muted-foreground opacity-60" strokeWidth={1.25} aria-hidden />
    {title && <div className="font-medium text-foreground text-sm">{title}</div>}
    {description && (
      <div className="max-w-80 text-balance text-muted-foreground text-xs leading-relaxed">{description}</div>
    )}
    {action}
  </div>
);
