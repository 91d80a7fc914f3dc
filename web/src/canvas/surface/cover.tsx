import type { ReactNode } from "react";
import type { Coverable } from "../open/view/covers.ts";
import { useCover } from "../open/view/use-cover.ts";

/** Fills its box with a small picture of a medium; the fallback, an icon, stands where there is nothing to show. */
export function Cover({ medium, fallback }: { medium: Coverable; fallback: ReactNode }) {
  const url = useCover(medium);
  if (url) return <img src={url} alt="" draggable={false} decoding="async" className="size-full object-cover" />;
  return url === "" ? fallback : null;
}
