import type { LucideIcon } from "lucide-react";
import { cn } from "../../ui/controls/cn.ts";
import type { Coverable } from "../open/view/covers.ts";
import { useCover } from "../open/view/use-cover.ts";

/** Fills its box with a small picture of a medium; the icon stands where there is nothing to show. */
export function Cover({ medium, icon: Icon, className }: { medium: Coverable; icon: LucideIcon; className?: string }) {
  const url = useCover(medium);
  if (url) {
    return (
      <img src={url} alt="" draggable={false} decoding="async" className={cn("size-full object-cover", className)} />
    );
  }
  return (
    <span className={cn("flex size-full items-center justify-center text-(--canvas-muted)", className)}>
      {url === "" && <Icon className="size-4" aria-hidden />}
    </span>
  );
}
