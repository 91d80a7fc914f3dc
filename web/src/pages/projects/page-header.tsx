/*
 * Lays out a page's heading with optional parts around it, wrapping the actions below the title
 * when the row gets too narrow.
 */
import type { ReactNode } from "react";
import { cn } from "../../ui/controls/cn.ts";

export const PageHeader = ({
  eyebrow,
  title,
  description,
  actions,
  className,
}: {
  eyebrow?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  /**
   * Without actions the wrapper is left out too, so no empty flex item takes part in the layout.
   */
  actions?: ReactNode;
  className?: string;
}) => (
  <header className={cn("flex flex-wrap items-end justify-between gap-4", className)}>
    <div className="min-w-0">
      {eyebrow && <div className="mb-1 text-muted-foreground text-xs uppercase tracking-wider">{eyebrow}</div>}
      <h1 className="font-semibold text-2xl tracking-tight">{title}</h1>
      {description && <p className="mt-1 text-muted-foreground text-sm">{description}</p>}
    </div>
    {actions && <div className="flex shrink-0 items-center gap-2">{actions}</div>}
  </header>
);
