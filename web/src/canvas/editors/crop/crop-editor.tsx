/*
 * Lets the user frame a part of a picture and has it cut out into a node. `CropForm` owns the
 * frame in fractions of the picture, so zooming doesn't touch it; pixels come in only for ratios,
 * nudges and the texts. Drags from the overlay and nudges from the keyboard meet in `change`,
 * which keeps the ratio of the chosen mode. On confirmation `CropEditor` closes the dialog and
 * hands the frame to `cropToNode`.
 */
import { useState } from "react";
import type { Point } from "../../../types/canvas.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { DialogFooter, DialogTitle } from "../../../ui/controls/dialog.tsx";
import { SegmentedChoice } from "../../../ui/controls/segmented-choice.tsx";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";
import type { CropRect } from "../../images/contract.ts";
import { cropBox } from "../../images/pixels.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import type { EditorProps } from "../../open/features.ts";
import { EditorDialog } from "../editor-dialog.tsx";
import { cropToNode } from "../results.ts";
import { type EditorPicture, useEditorPicture } from "../viewport/editor-picture.ts";
import { EditorViewport, usePictureView } from "../viewport/editor-viewport.tsx";
import { useEditorKeys } from "../viewport/use-editor-keys.ts";
import { ZoomControls } from "../viewport/zoom-controls.tsx";
import { CropOverlay } from "./crop-overlay.tsx";
import {
  CROP_HANDLES,
  CROP_MODES,
  type CropHandle,
  type CropMode,
  cropRatioOf,
  DEFAULT_CROP_RECT,
  fitCropToRatio,
  moveCropRect,
  pixelRatioOf,
  reducedRatioText,
  resizeCropRect,
} from "./crop-rect.ts";

/**
 * Modes without an entry, such as "16:9", are their own label.
 */
const MODE_TEXTS: Partial<Record<CropMode, MessageKey>> = {
  free: "canvas.editors.free",
  fixed: "canvas.editors.fixed",
  original: "canvas.editors.originalMode",
};

interface CropFormProps {
  picture: EditorPicture;
  onConfirm(rect: CropRect): void;
  onClose(): void;
}

function CropForm({ picture, onConfirm, onClose }: CropFormProps) {
  const { t } = useTranslation();
  const view = usePictureView();
  const [rect, setRect] = useState(DEFAULT_CROP_RECT);
  /** As the hand left it. Each ratio is fitted into that: within one another, a few of them would leave nothing. */
  const [drawn, setDrawn] = useState(DEFAULT_CROP_RECT);
  const [mode, setMode] = useState<CropMode>("free");
  // Set only in the "fixed" mode; every other choice clears it.
  const [fixed, setFixed] = useState<number>();
  const { size, isMissing } = picture;
  // The box in whole pixels, from the same function that places the frame in the overlay, so the
  // size in the text matches what is shown.
  const cropped = size && cropBox(rect, size);
  const ratio = size ? cropRatioOf(mode, size, fixed) : undefined;

  // For what the user does to the frame directly, and for reset. Choosing a ratio sets `rect`
  // alone and leaves `drawn` as the base for the next choice.
  const draw = (next: CropRect) => {
    setRect(next);
    setDrawn(next);
  };
  // `by` counts from `from`: a drag passes the frame as it was at the press, a nudge the present
  // one. Without a handle the frame moves and keeps its size, so no ratio is needed.
  const change = (from: CropRect, by: Point, handle?: CropHandle) => {
    if (size) draw(handle ? resizeCropRect(from, by, handle, size, ratio) : moveCropRect(from, by));
  };
  const choose = (next: CropMode) => {
    // Ratios are of pixels, so there is nothing to work out before the size is known.
    if (!size) return;
    // Locks the shape that the frame has now: 0.76 by 0.76 of a 1000 by 500 picture is 760 by 380,
    // a ratio of 2.
    const locked = next === "fixed" ? pixelRatioOf(rect, size) : undefined;
    // Takes `locked` directly, as the state set below only arrives with the next render.
    const wanted = cropRatioOf(next, size, locked);
    setMode(next);
    setFixed(locked);
    // On a 1000 by 500 picture, 1:1 narrows the default frame to a width of 0.38. A change to 16:9
    // then starts from the full 0.76 again. "free" has no ratio and "fixed" already fits, so both
    // leave the frame alone.
    if (wanted && next !== "fixed") setRect(fitCropToRatio(drawn, wanted, size));
  };
  // Also called by key, past the disabled button, hence the check.
  const confirm = () => {
    if (size && !isMissing) onConfirm(rect);
  };
  useEditorKeys({
    confirm,
    nudge(by, target) {
      // The handles of the overlay carry their name in `data-handle`. A nudge on one of them pulls
      // its sides; anywhere else it moves the whole frame.
      const name = target instanceof HTMLElement ? target.dataset.handle : undefined;
      // Turns a plain string into a known handle, or into nothing.
      const handle = CROP_HANDLES.find((one) => one === name);
      // From pixels of the picture to fractions: 10 pixels of a width of 1000 are 0.01.
      if (size) change(rect, { x: by.x / size.width, y: by.y / size.height }, handle);
    },
  });

  return (
    <>
      <EditorViewport view={view} picture={picture} className="h-[min(62vh,620px)] min-h-85">
        {size && <CropOverlay rect={rect} picture={size} onDrag={change} onCancel={draw} />}
      </EditorViewport>
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
        <SegmentedChoice
          label={t("canvas.editors.ratio", { ratio: "" }).trim()}
          options={CROP_MODES.map((value) => {
            const text = MODE_TEXTS[value];
            return { value, label: text ? t(text) : value };
          })}
          value={mode}
          onChange={choose}
        />
        <ZoomControls view={view} />
      </div>
      <DialogFooter className="flex-wrap items-center">
        <div className="mr-auto flex flex-wrap gap-x-4 gap-y-1 text-muted-foreground text-xs tabular-nums">
          <span className="font-medium text-foreground">
            {t("canvas.editors.cropSize", {
              size: cropped ? `${cropped.width} x ${cropped.height}` : t("canvas.editors.unknown"),
            })}
          </span>
          <span>
            {t("canvas.editors.ratio", { ratio: cropped ? reducedRatioText(cropped) : t("canvas.editors.unknown") })}
          </span>
          {size && <span>{t("canvas.editors.original", { ...size })}</span>}
        </div>
        <Button variant="ghost" onClick={() => draw(DEFAULT_CROP_RECT)}>
          {t("canvas.editors.reset")}
        </Button>
        <Button variant="outline" onClick={onClose}>
          {t("canvas.editors.cancel")}
        </Button>
        <Button disabled={!size || isMissing} onClick={confirm}>
          {t("canvas.editors.confirmCrop")}
        </Button>
      </DialogFooter>
    </>
  );
}

export default function CropEditor({ node, onClose }: EditorProps) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const picture = useEditorPicture(node);
  return (
    <EditorDialog onClose={onClose}>
      <div className="flex flex-wrap items-baseline gap-x-3 pr-8">
        <DialogTitle className="pr-0">{t("canvas.editors.cropTitle")}</DialogTitle>
        <span className="text-muted-foreground text-xs">{t("canvas.editors.cropHint")}</span>
      </div>
      <CropForm
        key={picture.key}
        picture={picture}
        onClose={onClose}
        onConfirm={(rect) => {
          // The dialog goes first and doesn't wait for the cut.
          onClose();
          void cropToNode(canvas, node, rect);
        }}
      />
    </EditorDialog>
  );
}
