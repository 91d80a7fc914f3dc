import { cn } from "../controls/cn.ts";

/** The program's mark in the colour of the text around it. */
export const AppLogo = ({ className }: { className?: string }) => (
  <span
    aria-hidden
    className={cn("inline-block size-6 shrink-0 bg-current", className)}
    style={{ mask: `url(${import.meta.env.BASE_URL}lumavane.png) center / contain no-repeat` }}
  />
);
