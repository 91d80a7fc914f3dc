import { type PointerEvent, useRef } from "react";
import type { Size } from "../../../types/canvas.ts";
import { followPointer } from "../../open/gestures/follow-pointer.ts";
import { type Axis, type CutLine, linesOf, type SplitState } from "./split-state.ts";
import "./split.css";

interface CutLinesProps {
  state: SplitState;
  picture: Size;
  onTake(line: CutLine): void;
  /** To that part of the picture's height or width. */
  onMove(line: CutLine, to: number): void;
  /** The user gave the drag up. */
  onCancel(): void;
}

const AXES: readonly Axis[] = ["horizontal", "vertical"];

/** The lines on the picture, each between the pixels where it will cut. */
export function CutLines({ state, picture, onTake, onMove, onCancel }: CutLinesProps) {
  const stage = useRef<HTMLDivElement>(null);

  const drag = (event: PointerEvent, line: CutLine) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    onTake(line);
    followPointer(event.nativeEvent, {
      move({ client }) {
        const shown = stage.current?.getBoundingClientRect();
        if (!shown) return;
        const isFlat = line.axis === "horizontal";
        onMove(line, isFlat ? (client.y - shown.top) / shown.height : (client.x - shown.left) / shown.width);
      },
      end() {},
      cancel: onCancel,
    });
  };
  return (
    <div ref={stage} className="cut-lines">
      {AXES.flatMap((axis) =>
        linesOf(state, axis).map((at, index) => {
          const edge = axis === "horizontal" ? picture.height : picture.width;
          const place = `${(Math.round(at * edge) / edge) * 100}%`;
          return (
            <div
              // biome-ignore lint/suspicious/noArrayIndexKey: a line is known by its place in the row
              key={`${axis} ${index}`}
              className="cut-line"
              data-axis={axis}
              data-selected={state.selected?.axis === axis && state.selected.index === index}
              style={axis === "horizontal" ? { top: place } : { left: place }}
              onPointerDown={(event) => drag(event, { axis, index })}
            />
          );
        }),
      )}
    </div>
  );
}
