import { ArrowUp, Square } from "lucide-react";
import type { MouseEvent as ReactMouseEvent } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { takeFocusFrom } from "../open/gestures/press.ts";

export interface RunButtonProps {
  isRunning: boolean;
  disabled: boolean;
  onGenerate: () => void;
  onStop: () => void;
}

/** The second press of a double click isn't meant for the stop that the first one has put in its place. */
export const pressRun =
  ({ isRunning, onGenerate, onStop }: Pick<RunButtonProps, "isRunning" | "onGenerate" | "onStop">) =>
  ({ detail }: Pick<MouseEvent, "detail">): void => {
    if (!isRunning) onGenerate();
    else if (detail !== 2) onStop();
  };

/**
 * Who goes on typing after his press writes on in the prompt, or has the canvas's keys: on the button, each blank would
 * order once more.
 */
export function passFocusOn(event: ReactMouseEvent): void {
  event.preventDefault();
  const written = document.activeElement?.closest("input,textarea,[contenteditable]");
  if (!written || !event.currentTarget.closest(".canvas-node")?.contains(written)) takeFocusFrom(event.currentTarget);
}

/** The one round button of a prompt panel: it starts, and while something runs it stops. */
export function RunButton({ isRunning, disabled, onGenerate, onStop }: RunButtonProps) {
  const { t } = useTranslation();
  const Icon = isRunning ? Square : ArrowUp;
  return (
    <button
      type="button"
      aria-label={t(isRunning ? "canvas.promptPanel.stopGeneration" : "canvas.promptPanel.generate")}
      title={t(isRunning ? "canvas.promptPanel.stop" : "canvas.promptPanel.generate")}
      disabled={disabled && !isRunning}
      onMouseDown={passFocusOn}
      onClick={pressRun({ isRunning, onGenerate, onStop })}
      className={cn(
        "flex size-9 shrink-0 items-center justify-center rounded-full bg-foreground text-background transition-[opacity,scale] hover:opacity-90 active:scale-95 disabled:bg-(--canvas-hover) disabled:text-(--canvas-muted) disabled:active:scale-100",
        FOCUS_RING,
      )}
    >
      <Icon className={isRunning ? "size-3.5 fill-current" : "size-4.5"} aria-hidden />
    </button>
  );
}
