/*
 * Frames an icon, a title, the caller's content and a row of actions below it.
 */
import type { LucideIcon } from "lucide-react";
import { type ReactNode, useId } from "react";

/** The frame of everything for which the agent waits. */
export function RequestCard({
  icon: Icon,
  title,
  footer,
  children,
}: {
  icon: LucideIcon;
  title: string;
  footer: ReactNode;
  children: ReactNode;
}) {
  // Names the section by its heading for assistive technology. `useId` gives each card an id of
  // its own, so several cards on a page don't share one.
  const titleId = useId();
  return (
    <section
      aria-labelledby={titleId}
      className="flex flex-col gap-2.5 rounded-xl border border-border-strong bg-card p-3 text-[13px] leading-relaxed shadow-menu"
    >
      <h3 id={titleId} className="flex items-start gap-2 font-medium">
        <Icon className="mt-0.75 size-4 shrink-0 text-muted-foreground" aria-hidden />
        <span className="min-w-0 break-words">{title}</span>
      </h3>
      {children}
      <footer className="flex flex-wrap items-center justify-end gap-1.5 pt-0.5">{footer}</footer>
    </section>
  );
}
