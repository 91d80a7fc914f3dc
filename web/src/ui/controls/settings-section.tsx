/*
 * Lays out settings pages: a section stacks its rows under an optional header, and a row sets text
 * against a control. Both are pure layout and hold no state.
 */
import type { ReactNode } from "react";
import { cn } from "./cn.ts";

/** A titled block of settings; its rows are `SettingsRow` or anything else. */
export const SettingsSection = ({
  title,
  description,
  action,
  className,
  children,
}: {
  title?: ReactNode;
  /**
   * Drawn inside the header, so it appears only together with a title or an action.
   */
  description?: ReactNode;
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}) => (
  <section data-slot="settings-section" className={cn("flex flex-col gap-3", className)}>
    {(title || action) && (
      <header className="flex items-start justify-between gap-4">
        <div className="min-w-0">
          <h3 className="font-semibold text-sm">{title}</h3>
          {description && <p className="mt-0.5 text-muted-foreground text-xs leading-relaxed">{description}</p>}
        </div>
        {action}
      </header>
    )}
    {children}
  </section>
);

/** A label with its explanation on the left, the control on the right. */
export const SettingsRow = ({
  label,
  description,
  className,
  children,
}: {
  /**
   * Plain text that is not tied to the control, which therefore needs an accessible name of its
   * own.
   */
  label: ReactNode;
  description?: ReactNode;
  className?: string;
  /**
   * Keeps its width when space runs short; the text on the left is the side that shrinks and
   * wraps.
   */
  children: ReactNode;
}) => (
  <div data-slot="settings-row" className={cn("flex min-h-8 items-center justify-between gap-6", className)}>
    <div className="min-w-0">
      <div className="text-sm">{label}</div>
      {description && <div className="mt-0.5 text-muted-foreground text-xs leading-relaxed">{description}</div>}
    </div>
    <div className="flex shrink-0 items-center gap-2">{children}</div>
  </div>
);
