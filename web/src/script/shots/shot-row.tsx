/*
 * Draws one shot as an option in the list: number, storyboard picture, description, camera details
 * and tags. It keeps no state, and everything it shows is derived from its props on each draw. A
 * click on the row reports the shot as selected, while the button over the picture asks for a new
 * one behind it. Since the row is memoised, it relies on the list to hand it the same objects and
 * callbacks as long as nothing changed.
 */
import { Plus } from "lucide-react";
import { memo } from "react";
import { pictureOf } from "../../canvas/script/medium-of.ts";
import { Cover } from "../../canvas/surface/cover.tsx";
import { descriptionOf, parseDescription } from "../../lib/script/rich-text.ts";
import { storyboardImageStateOf } from "../../lib/script/shot-nodes.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ScriptShot } from "../../types/script.ts";
import { cn } from "../../ui/controls/cn.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Tag } from "../../ui/controls/tag.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

/**
 * Pads to two digits: 3 becomes "03", 12 stays "12" and 120 stays "120".
 */
export const paddedNo = (no: number): string => String(no).padStart(2, "0");

/**
 * The memo compares these one by one by identity, so a callback created anew on each render of the
 * list would draw every row again.
 */
interface ShotRowProps {
  /**
   * The id of the DOM element, which the list uses for scrolling and for aria-activedescendant.
   * The callbacks take the shot's own id instead.
   */
  id: string;
  shot: ScriptShot;
  isSelected: boolean;
  /** The node of its storyboard image. */
  frame: CanvasNode | undefined;
  /**
   * Gives undefined for an entity it doesn't know, and the row then writes "@?".
   */
  nameOf(entityId: string): string | undefined;
  onSelect(shotId: string): void;
  /**
   * Gets the id of the shot behind which the new one goes.
   */
  onInsert(shotId: string): void;
}

/** One shot of the list. Another one that changes doesn't draw it again. */
export const ShotRow = memo(function ShotRow(props: ShotRowProps) {
  const { id, shot, isSelected, frame, nameOf, onSelect, onInsert } = props;
  const { t } = useTranslation();
  const { shotId, no, shotSize, angle, movement, duration, dialogue, entityRefs } = shot;
  const state = storyboardImageStateOf(frame);
  // Values that aren't set fall out before joining, and so does a duration of 0. With a size "中景",
  // no angle, the movement "推镜" and 5 seconds it reads "中景 · 推镜 · 5s". With nothing set it is
  // empty and the line is left out.
  const taken = [shotSize, angle, movement, duration > 0 && `${duration}s`].filter(Boolean).join(" · ");
  // Cuts the description into runs of text and runs that name an entity. No runs at all means that
  // nothing is written yet, and the pending text appears.
  const runs = parseDescription(descriptionOf(shot, nameOf));
  // Used twice: in place of a picture that isn't ready, and as the fallback of the cover when it
  // is.
  const place = (
    <span className="flex size-full flex-col items-center justify-center rounded-md border border-ring/50 border-dashed text-[10px] text-muted-foreground leading-3">
      <span>{paddedNo(no)}</span>
      {shotSize && <span className="max-w-full truncate px-0.5">{shotSize}</span>}
    </span>
  );
  // The browser may skip the rendering of rows outside the view. Until a row has been drawn, 56px
  // stand in for its height, which keeps the scrollbar roughly right.
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus and the keys
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      id={id}
      role="option"
      aria-selected={isSelected}
      className={cn(
        "flex cursor-default select-none items-center gap-3 rounded-xl px-3 py-2 transition-colors [contain-intrinsic-size:auto_56px] [content-visibility:auto] hover:bg-row-selected",
        isSelected && "bg-row-selected-hover hover:bg-row-selected-hover",
      )}
      onClick={() => onSelect(shotId)}
    >
      <span className="w-6 shrink-0 text-center text-muted-foreground text-xs tabular-nums">{paddedNo(no)}</span>
      <span className="group relative h-9 w-16 shrink-0 overflow-hidden rounded-md">
        {frame && state === "ready" ? <Cover medium={pictureOf(frame.metadata)} fallback={place} /> : place}
        <span className="absolute inset-0 flex items-center justify-center bg-background/70 opacity-0 transition-opacity focus-within:opacity-100 group-hover:opacity-100">
          <IconButton
            icon={Plus}
            size="sm"
            label={t("canvas.scriptStudio.insertAfter", { no })}
            onClick={(event) => {
              // The button lies inside the row, so the click would otherwise bubble up and select
              // this shot too.
              event.stopPropagation();
              onInsert(shotId);
            }}
          />
        </span>
      </span>
      <span className="min-w-0 flex-1">
        <span className={cn("line-clamp-2 text-[13px] leading-5", runs.length === 0 && "text-muted-foreground")}>
          {runs.length === 0 && t("canvas.scriptStudio.descPending")}
          {runs.map((run, index) =>
            run.t === "text" ? (
              run.v
            ) : (
              // biome-ignore lint/suspicious/noArrayIndexKey: a description can name someone twice
              <span key={index} className="font-medium">
                @{nameOf(run.entityId) ?? "?"}
              </span>
            ),
          )}
        </span>
        {taken && <span className="block truncate text-muted-foreground text-xs">{taken}</span>}
      </span>
      <span className="flex shrink-0 flex-wrap justify-end gap-1 max-md:hidden">
        {dialogue && <Tag>{t("canvas.scriptStudio.chipDialogue")}</Tag>}
        {entityRefs.length > 0 && <Tag>{t("canvas.scriptStudio.chipRefs", { count: entityRefs.length })}</Tag>}
        {state === "generating" && <Tag tone="info">{t("canvas.scriptStudio.chipStoryboardGenerating")}</Tag>}
        {state === "error" && <Tag tone="danger">{t("canvas.scriptStudio.chipStoryboardError")}</Tag>}
      </span>
    </div>
  );
});
