/*
 * Draws a button that shows or hides what belongs to it. The open state lives in here and starts
 * closed; callers can't set it. Closing removes the content from the page, so any state inside it
 * starts anew at the next opening.
 */
import { ChevronRight } from "lucide-react";
import { type ReactNode, useState } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";

/** One line that can be opened. What it holds is drawn only then. */
export function Disclosure({
  summary,
  end,
  className,
  children,
}: {
  summary: ReactNode;
  /** Stands at the right, behind the arrow. */
  end?: ReactNode;
  /**
   * Goes to the button, not to the content below it.
   */
  className?: string;
  /**
   * A function, so that the caller's elements aren't even created while the line is closed.
   */
  children: () => ReactNode;
}) {
  const [open, setOpen] = useState(false);
  return (
    <div>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className={cn(
          "group flex min-h-7 w-full min-w-0 items-center gap-1.5 rounded-md text-left text-[13px] text-muted-foreground transition-colors hover:text-foreground",
          FOCUS_RING,
          className,
        )}
      >
        {summary}
        <ChevronRight
          className={cn("size-3 shrink-0 opacity-60 transition-transform", open && "rotate-90")}
          aria-hidden
        />
        {end}
      </button>
      {open && children()}
    </div>
  );
}
