/*
 * Offers ready prompts: a row of scene buttons, of which at most one is pressed, and a numbered
 * list of prompts for it. The chosen scene is the only state and is kept here; pressing it again
 * lets go of it. A prompt is translated at the click and given to onChoose, so that the caller
 * gets words and not a key.
 */
import { useState } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { INSPIRATION_SCENES, MIXED_PROMPTS } from "./inspiration-scenes.ts";

/** Prompts to begin with, by what they are for. */
export function Inspirations({ onChoose }: { onChoose: (prompt: string) => void }) {
  const { t } = useTranslation();
  // One scene is open from the start, so that the mixed prompts appear only after it has been
  // pressed again. Null stands for none.
  const [chosenId, setChosenId] = useState<string | null>("model");
  // No scene has the id null, so that find gives undefined and the mixed list steps in. With
  // "video" the list holds that scene's three prompts; with null it holds one each of model,
  // poster and video.
  const prompts = INSPIRATION_SCENES.find(({ id }) => id === chosenId)?.prompts ?? MIXED_PROMPTS;
  return (
    <section aria-label={t("composer.inspiration.label")} className="flex flex-col gap-3">
      <div className="flex flex-wrap justify-center gap-1.5 lg:-mx-24">
        {INSPIRATION_SCENES.map(({ id, icon: Icon, label }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === chosenId}
            onClick={() => setChosenId(id === chosenId ? null : id)}
            className={cn(
              "flex h-8 items-center gap-1.5 rounded-full border border-border px-2.5 text-[13px] text-muted-foreground transition-colors hover:border-border-strong hover:text-foreground aria-pressed:border-transparent aria-pressed:bg-item-active aria-pressed:text-foreground",
              FOCUS_RING,
            )}
          >
            <Icon className="size-4" aria-hidden />
            {t(label)}
          </button>
        ))}
      </div>
      <ol className="flex flex-col">
        {prompts.map((prompt, index) => (
          <li key={prompt} className="border-border border-b last:border-0">
            <button
              type="button"
              onClick={() => onChoose(t(prompt))}
              className={cn(
                "flex w-full items-baseline gap-3 rounded-lg px-3 py-2.5 text-left text-[13px] text-muted-foreground leading-relaxed transition-colors hover:bg-item-hover hover:text-foreground",
                FOCUS_RING,
              )}
            >
              <span className="text-xs tabular-nums opacity-60" aria-hidden>
                0{index + 1}
              </span>
              {t(prompt)}
            </button>
          </li>
        ))}
      </ol>
    </section>
  );
}
