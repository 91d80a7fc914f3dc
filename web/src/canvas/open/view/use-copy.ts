import { useEffect, useState } from "react";
import type { Size } from "../../../types/canvas.ts";
import { coarserCopy, finishedCopy, smallCopy } from "./image-copies.ts";

/**
 * The address of a picture's copy with that longer edge, and meanwhile of a coarser one; empty while there is none. No
 * edge means the picture itself, and so does a copy that can't be made.
 */
export function useCopy(url: string, { width, height }: Size, edge: number | null): string {
  const [copy, setCopy] = useState<{ of: string; url: string } | null>(null);
  useEffect(() => {
    if (edge === null) return;
    let isCurrent = true;
    smallCopy(url, { width, height }, edge).then(
      (small) => isCurrent && setCopy({ of: url, url: small }),
      () => isCurrent && setCopy({ of: url, url }),
    );
    return () => {
      isCurrent = false;
    };
  }, [url, edge, width, height]);
  if (edge === null) return url;
  return finishedCopy(url, edge) ?? (copy?.of === url ? copy.url : coarserCopy(url, edge)) ?? "";
}
