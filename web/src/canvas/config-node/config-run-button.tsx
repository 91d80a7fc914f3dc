/*
 * Shows one button that starts a generation or, while one runs, stops it. The parent decides both
 * whether it runs and what is missing; only the seconds are counted here.
 */
import { Sparkles, Square } from "lucide-react";
import { useEffect, useState } from "react";
import type { GenerationMode } from "../../types/canvas.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { type MessageKey, useTranslation } from "../../ui/i18n/runtime.ts";
import { passFocusOn, pressRun } from "../prompt/run-button.tsx";

/**
 * `satisfies` makes a mode without a label a type error, while `as const` keeps the exact keys
 * that `t` expects.
 */
const LABELS = {
  image: "canvas.configNode.generateImage",
  video: "canvas.configNode.generateVideo",
  text: "canvas.configNode.generateText",
  audio: "canvas.configNode.generateAudio",
} as const satisfies Record<GenerationMode, MessageKey>;

/**
 * Mounted only while a run is on, so the count begins at 0 for the next one. It counts ticks since
 * mounting, not the run's true age: a panel mounted again during a run starts from 0.
 */
function RunSeconds() {
  const { t } = useTranslation();
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    // The effect runs once, so it must add to the passed value; `seconds` itself would stay 0 in
    // here.
    const timer = setInterval(() => setSeconds((passed) => passed + 1), 1000);
    return () => clearInterval(timer);
  }, []);
  return t("canvas.configNode.running", { seconds });
}

export interface ConfigRunButtonProps {
  mode: GenerationMode;
  count: number;
  isRunning: boolean;
  /** Why it can't run yet. */
  missing: MessageKey | null;
  onGenerate: () => void;
  onStop: () => void;
}

export function ConfigRunButton({ mode, count, isRunning, missing, onGenerate, onStop }: ConfigRunButtonProps) {
  const { t } = useTranslation();
  // A running node keeps its button even if something is missing by now, for example a prompt
  // deleted meanwhile; otherwise it couldn't be stopped.
  const isDisabled = missing !== null && !isRunning;
  const Icon = isRunning ? Square : Sparkles;
  return (
    <div data-canvas-no-zoom className="flex flex-col gap-1">
      <button
        type="button"
        disabled={isDisabled}
        onMouseDown={passFocusOn}
        onClick={pressRun({ isRunning, onGenerate, onStop })}
        className={cn(
          "relative flex h-[34px] items-center justify-center gap-1.5 overflow-hidden rounded-xl bg-foreground font-medium text-[13px] text-background transition-opacity hover:opacity-90 disabled:border disabled:border-(--node-stroke) disabled:border-dashed disabled:bg-transparent disabled:text-(--node-muted)",
          isRunning && "config-running",
          FOCUS_RING,
        )}
      >
        <Icon className={cn("size-3.5", isRunning && "fill-current")} aria-hidden />
        <span className="tabular-nums">{isRunning ? <RunSeconds /> : t(LABELS[mode], { count })}</span>
      </button>
      {isDisabled && <p className="text-center text-(--node-muted) text-[11px] leading-4">{t(missing)}</p>}
    </div>
  );
}
