import { memo, useEffect, useRef, useState } from "react";
import type { Transcript, Turn } from "../transcript/types.ts";
import { createNearView, type NearView } from "./near-view.ts";
import { TurnView } from "./turn-view.tsx";

/** Of a turn that hasn't been drawn yet, about. */
const HEIGHT = 600;

/**
 * A conversation of any length: turns that are far from the view only keep their place. With `content-visibility` the
 * browser would lay them out so late that what is read jumps.
 */
export function Turns({ turns }: { turns: Transcript }) {
  const [view] = useState(createNearView);
  return turns.map((turn) => <Place key={turn.id} turn={turn} isLatest={turn === turns.at(-1)} view={view} />);
}

const Place = memo(function Place({ turn, isLatest, view }: { turn: Turn; isLatest: boolean; view: NearView }) {
  const place = useRef<HTMLDivElement>(null);
  const height = useRef(HEIGHT);
  // What was just sent has to be seen at once.
  const [isDrawn, setDrawn] = useState(isLatest);
  useEffect(() => {
    const element = place.current;
    if (!element) return;
    return view.watch(element, (next) => {
      height.current = element.offsetHeight;
      setDrawn(next);
    });
  }, [view]);
  return (
    <div ref={place} style={isDrawn ? undefined : { minHeight: height.current }}>
      {isDrawn && <TurnView turn={turn} />}
    </div>
  );
});
