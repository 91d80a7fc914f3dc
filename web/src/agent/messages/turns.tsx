import { useEffect, useRef, useState } from "react";
import type { Transcript } from "../transcript/types.ts";
import { TurnView } from "./turn-view.tsx";

const AT_ONCE = 8;

/** A conversation from one of its ends on, and more of it as the user gets there: all at once would hold the page. */
export function Turns({ turns, from }: { turns: Transcript; from: "first" | "latest" }) {
  const [left, setLeft] = useState(Math.max(0, turns.length - AT_ONCE));
  const edge = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const box = edge.current?.closest(".overflow-y-auto");
    if (!edge.current || !box) return;
    const draw = ([seen]: IntersectionObserverEntry[]) => {
      if (!seen?.isIntersecting) return;
      // At the very top the browser would not keep in place what is being read.
      if (box.scrollTop === 0) box.scrollTop = 1;
      setLeft(Math.max(0, left - AT_ONCE));
    };
    const observer = new IntersectionObserver(draw, { root: box, rootMargin: "1200px 0px" });
    observer.observe(edge.current);
    return () => observer.disconnect();
  }, [left]);
  const rest = left > 0 && <div ref={edge} className="h-px shrink-0" />;
  const drawn = from === "latest" ? turns.slice(left) : turns.slice(0, turns.length - left);
  return (
    <>
      {from === "latest" && rest}
      {drawn.map((turn) => (
        <TurnView key={turn.id} turn={turn} />
      ))}
      {from === "first" && rest}
    </>
  );
}
