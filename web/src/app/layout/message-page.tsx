/*
 * Centres a heading and a description, with room for an optional badge above and for actions
 * below. The callers pass texts that are already translated.
 */
import type { ReactNode } from "react";

/** A page with nothing but a message, outside the app layout. */
export const MessagePage = ({
  badge,
  title,
  description,
  children,
}: {
  /**
   * Left out, it draws no element at all, so no gap remains above the title.
   */
  badge?: string;
  title: string;
  description: string;
  /**
   * Placed straight into the centred column after the description, so several children stack with
   * the column's gap.
   */
  children?: ReactNode;
}) => (
  <main className="flex h-full flex-col items-center justify-center gap-3 px-6 text-center">
    {badge && (
      <span className="rounded-full bg-item-hover px-3 py-1 font-medium text-muted-foreground text-xs tabular-nums">
        {badge}
      </span>
    )}
    <h1 className="font-semibold text-2xl tracking-tight">{title}</h1>
    <p className="mb-2 max-w-96 text-balance text-muted-foreground text-sm leading-relaxed">{description}</p>
    {children}
  </main>
);
