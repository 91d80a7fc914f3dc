import { useEffect, useRef, useState } from "react";
import { onFileChanged } from "../../../project/media/use-asset-url.ts";
import { type Coverable, coverKey, coverOf, finishedCover, forgetCover } from "./covers.ts";

/** Rows that rush past while the user scrolls read no file. */
const GLANCE = 60;

/** A small picture of a medium that follows its file: null while it is being read, empty when there is none. */
export function useCover(medium: Coverable): string | null {
  const key = coverKey(medium);
  const [cover, setCover] = useState<{ of: string; url: string } | null>(null);
  const latest = useRef(medium);
  latest.current = medium;
  useEffect(() => {
    let isCurrent = true;
    const read = async () => {
      const url = await coverOf(latest.current, () => isCurrent);
      if (isCurrent) setCover({ of: key, url });
    };
    const timer = setTimeout(read, GLANCE);
    const { assetRef } = latest.current;
    const stop =
      assetRef &&
      onFileChanged(assetRef, () => {
        forgetCover(key);
        void read();
      });
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      stop?.();
    };
  }, [key]);
  return finishedCover(key) ?? (cover?.of === key ? cover.url : null);
}
