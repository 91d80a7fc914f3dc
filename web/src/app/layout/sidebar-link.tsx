/*
 * Draws a link row of the sidebar and holds the class string that other kinds of row build on. The
 * highlight hangs on aria-current="page", so a row has to set that attribute to look active;
 * SidebarLink derives it from its current prop.
 */
import type { ReactNode } from "react";
import { Link } from "react-router";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";

/** The look of every row of the sidebar. */
export const SIDEBAR_ROW = cn(
  "flex h-8 w-full min-w-0 items-center gap-2 rounded-lg px-2 text-left text-[13px] text-foreground/80 transition-colors hover:bg-item-hover hover:text-foreground aria-[current=page]:bg-item-active aria-[current=page]:font-medium aria-[current=page]:text-foreground",
  FOCUS_RING,
);

export function SidebarLink({
  to,
  icon,
  label,
  current,
  collapsed,
  primary,
}: {
  to: string;
  icon: ReactNode;
  label: string;
  current: boolean;
  /**
   * Takes the label's text out of the row; aria-label then still names the link, and title gives
   * the tooltip.
   */
  collapsed: boolean;
  primary?: boolean;
}) {
  return (
    <Link
      to={to}
      aria-label={label}
      title={collapsed ? label : undefined}
      aria-current={current ? "page" : undefined}
      className={cn(
        SIDEBAR_ROW,
        "h-9 gap-2.5 px-2.5 [&>svg]:size-4 [&>svg]:shrink-0",
        primary &&
          "bg-primary text-primary-foreground hover:bg-primary/88 hover:text-primary-foreground aria-[current=page]:bg-primary aria-[current=page]:text-primary-foreground",
      )}
    >
      {icon}
      {!collapsed && <span className="truncate">{label}</span>}
    </Link>
  );
}
