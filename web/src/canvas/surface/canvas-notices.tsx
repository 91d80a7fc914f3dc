import { Plus } from "lucide-react";
import { Button } from "../../ui/controls/button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useCanvas, useCanvasState } from "../open/canvas-context.ts";
import { finishReferenceSelection } from "../open/gestures/reference-selection.ts";

/** Says how to begin, for as long as the canvas is empty. Whoever has begun with a large film isn't asked to begin again. */
export function EmptyCanvasHint() {
  const { t } = useTranslation();
  const isShown = useCanvasState(
    ({ nodes, createMenuPosition, filesComing }) => nodes.length === 0 && !createMenuPosition && filesComing === 0,
  );
  if (!isShown) return null;
  return (
    <div className="pointer-events-none absolute inset-y-0 right-[var(--resources-width,0px)] left-0 flex flex-col items-center justify-center gap-1.5 text-center transition-[right] duration-(--duration-slow)">
      <span className="mb-2 flex size-14 items-center justify-center rounded-2xl border border-border-strong border-dashed text-muted-foreground">
        <Plus className="size-5" aria-hidden />
      </span>
      <p className="font-medium text-sm">{t("canvas.emptyCanvasHint")}</p>
      <p className="max-w-80 text-balance text-muted-foreground text-xs leading-relaxed">
        {t("canvas.emptyCanvasHintSub")}
      </p>
    </div>
  );
}

/** While a node chooses its references: says so, and ends it. */
export function ReferenceBanner() {
  const { t } = useTranslation();
  const { board } = useCanvas();
  const isChoosing = useCanvasState((state) => state.referenceTargetId !== null);
  if (!isChoosing) return null;
  return (
    <Button
      className="absolute top-4 left-[calc(50%-var(--resources-width,0px)/2)] z-20 -translate-x-1/2 shadow-menu"
      onClick={() => finishReferenceSelection(board)}
    >
      {t("canvas.references.selectingHint")}
    </Button>
  );
}
