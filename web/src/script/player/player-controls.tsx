/*
 * Draws the bar below the stage: play or pause, position, shot number, play mode and full screen.
 * What it shows is read from the sequence's store and what is pressed goes to the sequence's
 * methods, while full screen belongs to the caller. The position has a component of its own,
 * because it changes several times a second and the rest does not.
 */
import { Maximize, Minimize, Pause, Play } from "lucide-react";
import type { ReactNode } from "react";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { SegmentedChoice } from "../../ui/controls/segmented-choice.tsx";
import { Slider } from "../../ui/controls/slider.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { indexOf, type PlayMode, type Sequence, totalOf } from "./sequence.ts";
import { formatClock } from "./shot-times.ts";

function Progress({ sequence }: { sequence: Sequence }) {
  const { t } = useTranslation();
  // The selector builds a new object on each call; without the shallow comparison it would never
  // equal the last one, and the component would keep drawing.
  const { elapsed, total } = useStore(
    sequence.store,
    useShallow((state) => ({ elapsed: state.elapsed, total: totalOf(state) })),
  );
  // The slider works in fractions, as seek expects: 3 of 6 seconds gives 0.5. A total of 0 would
  // divide by zero, so it shows 0, and the upper bound holds when the elapsed time is past a total
  // that has just become shorter.
  return (
    <>
      <span className="shrink-0 text-muted-foreground text-xs tabular-nums">
        {formatClock(elapsed)} / {formatClock(total)}
      </span>
      <Slider
        label={t("canvas.scriptCompose.position")}
        value={total ? Math.min(1, elapsed / total) : 0}
        max={1}
        step={0.001}
        className="min-w-16 flex-1"
        onChange={sequence.seek}
      />
    </>
  );
}

interface PlayerControlsProps {
  sequence: Sequence;
  isFullscreen: boolean;
  /**
   * Gets the state that is wanted, not the present one.
   */
  onFullscreen(isOpen: boolean): void;
  children?: ReactNode;
}

export function PlayerControls({ sequence, isFullscreen, onFullscreen, children }: PlayerControlsProps) {
  const { t } = useTranslation();
  // Leaves elapsed out on purpose: with it, these buttons would be drawn again at each tick of a
  // picture's clock.
  const { isPlaying, mode, index, count } = useStore(
    sequence.store,
    useShallow((state) => ({
      isPlaying: state.isPlaying,
      mode: state.mode,
      index: indexOf(state),
      count: state.timeline.length,
    })),
  );
  // The index counts from 0, so the third of five shots reads 3/5.
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <div className="flex min-w-60 flex-1 items-center gap-3">
        <IconButton
          icon={isPlaying ? Pause : Play}
          label={t(isPlaying ? "canvas.scriptCompose.pause" : "canvas.scriptCompose.play")}
          size="lg"
          variant="solid"
          className="rounded-full"
          onClick={sequence.toggle}
        />
        <Progress sequence={sequence} />
        <span className="shrink-0 text-muted-foreground text-xs tabular-nums">
          {index + 1}/{count}
        </span>
      </div>
      <SegmentedChoice<PlayMode>
        options={[
          { value: "shot", label: t("canvas.scriptCompose.modeShot") },
          { value: "seq", label: t("canvas.scriptCompose.modeSeq") },
        ]}
        value={mode}
        onChange={sequence.setMode}
      />
      {children}
      <IconButton
        icon={isFullscreen ? Minimize : Maximize}
        label={t(isFullscreen ? "canvas.scriptCompose.exitFullscreen" : "canvas.scriptCompose.fullscreen")}
        size="lg"
        onClick={() => onFullscreen(!isFullscreen)}
      />
    </div>
  );
}
