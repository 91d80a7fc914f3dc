/*
 * Draws the numbered buttons that lead from step to step, each with a name and a line on how far
 * the work has come. The numbers are counted anew from the studio's script and entities at each
 * render, and a press goes to openStep, whose new step returns through the context and marks the
 * current button.
 */
import { isEntityReady } from "../../lib/script/entities.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { type StudioStep, useStudio } from "../studio-context.ts";

/** The way through the studio. Every step can be opened at any time. */
export function StepBar() {
  const { t } = useTranslation();
  // Renamed to current because the callback below takes the name step for the entry it draws.
  const { script, entities, step: current, openStep } = useStudio();
  const { shots } = script.output;
  const count = shots.length;
  const ready = entities.filter(isEntityReady).length;
  // Counts the shots whose composed is set. With three shots, two of them composed, the third step
  // gets done 2 and count 3; without shots both are 0.
  const done = shots.filter(({ composed }) => composed).length;
  // Built inside the component, since names and details depend on the language and the counts. The
  // step numbers serve as React keys and as the visible digits, so they must stay unique.
  const steps: readonly { step: StudioStep; name: string; detail: string }[] = [
    {
      step: 1,
      name: t("canvas.scriptStudio.stepShots"),
      detail: t("canvas.scriptStudio.stepShotsSub", { count }),
    },
    {
      step: 2,
      name: t("canvas.scriptStudio.stepAssets"),
      detail: t("canvas.scriptStudio.stepAssetsSub", { ready, total: entities.length }),
    },
    {
      step: 3,
      name: t("canvas.scriptStudio.stepCompose"),
      detail: t("canvas.scriptStudio.stepComposeSub", { done, count }),
    },
  ];
  return (
    <nav aria-label={t("canvas.scriptStudio.navLabel")} className="flex items-center gap-1">
      {steps.map(({ step, name, detail }) => {
        const isCurrent = step === current;
        return (
          <button
            key={step}
            type="button"
            aria-current={isCurrent ? "step" : undefined}
            className={cn(
              "flex items-center gap-2 rounded-xl px-3 py-1 text-left transition-colors hover:bg-item-hover",
              isCurrent && "bg-item-active",
              FOCUS_RING,
            )}
            onClick={() => openStep(step)}
          >
            <span
              className={cn(
                "flex size-6 items-center justify-center rounded-full text-xs tabular-nums",
                isCurrent ? "bg-foreground text-background" : "bg-item-hover text-muted-foreground",
              )}
            >
              {step}
            </span>
            <span className="hidden min-[900px]:block">
              <span className="block font-medium text-[13px] leading-4">{name}</span>
              <span className="block text-[11px] text-muted-foreground tabular-nums leading-4">{detail}</span>
            </span>
          </button>
        );
      })}
    </nav>
  );
}
