/*
 * Lets the user pick a longer edge and an algorithm for enlarging a node's picture, and hands both
 * to `upscaleToNode`. The outer component holds the picture and the canvas; the form holds the
 * choices and derives the target, the disabled presets and the output size from them on each
 * render. The button and the Enter key meet in one `confirm`, which passes on a spec only while
 * the picture can really grow. The dialog is then closed before the work begins.
 */
import { useState } from "react";
import type { Size } from "../../../types/canvas.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { DialogFooter, DialogTitle } from "../../../ui/controls/dialog.tsx";
import { RadioGroup, RadioGroupItem } from "../../../ui/controls/radio-group.tsx";
import { SegmentedChoice } from "../../../ui/controls/segmented-choice.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { UPSCALE_ALGORITHMS, type UpscaleAlgorithm, type UpscaleSpec } from "../../images/contract.ts";
import { MAX_UPSCALE_EDGE, upscaleTargetSize } from "../../images/pixels.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import type { EditorProps } from "../../open/features.ts";
import { EditorDialog } from "../editor-dialog.tsx";
import { upscaleToNode } from "../results.ts";
import { type EditorPicture, useEditorPicture } from "../viewport/editor-picture.ts";
import { PictureFace } from "../viewport/picture-face.tsx";
import { useEditorKeys } from "../viewport/use-editor-keys.ts";

/**
 * Must stay in ascending order: the form takes the first edge larger than the picture as its
 * default, so a picture of 1500 px starts at 2048.
 */
const PRESETS = [
  { label: "1K", edge: 1024 },
  { label: "2K", edge: 2048 },
  { label: "4K", edge: MAX_UPSCALE_EDGE },
] as const;

/** The longer edge of the box that shows the picture. */
const BOX = 400;

const textOf = ({ width, height }: Size) => `${width} x ${height} px`;

/**
 * The target is worked out on each render instead of being stored, because the size can change
 * under an open form when the measured one replaces the recorded one.
 */
function UpscaleForm({ picture, onConfirm }: { picture: EditorPicture; onConfirm: (spec: UpscaleSpec) => void }) {
  const { t } = useTranslation();
  const { size, isMissing } = picture;
  // An unknown size counts as 0, so the target shows 1024 and no preset is disabled until the size
  // arrives.
  const longest = size ? Math.max(size.width, size.height) : 0;
  const [algorithm, setAlgorithm] = useState<UpscaleAlgorithm>("high");
  // 0 stands for no choice, as it can never exceed `longest`. With a picture of 1500 px, choosing
  // 4096 px wins over the default of 2048; had 2048 been chosen and the size then turned out to be
  // 3000, the choice would lapse and the next larger preset take over.
  const [chosen, setChosen] = useState(0);
  // What was chosen counts only while it makes the picture larger.
  const target = chosen > longest ? chosen : (PRESETS.find(({ edge }) => edge > longest)?.edge ?? MAX_UPSCALE_EDGE);
  // The last test matters when no preset is larger: the target then falls back to
  // `MAX_UPSCALE_EDGE`, which the picture has already reached. A missing file needs its own test,
  // since its recorded size may still be there.
  const canUpscale = size !== null && !isMissing && longest < target;

  // Checks again because Enter gets here without passing the button's disabled state.
  const confirm = () => {
    if (canUpscale) onConfirm({ targetLongEdge: target, algorithm });
  };
  // On a focused button Enter is left to that button, so one press doesn't confirm twice.
  useEditorKeys({ confirm });

  return (
    <>
      <div className="grid gap-5 md:grid-cols-2">
        <div className="grid content-start gap-2">
          <div className="picture-ground h-80">
            <PictureFace picture={picture} edge={BOX} />
          </div>
          <p className="flex justify-between text-[13px] tabular-nums">
            <span className="text-muted-foreground">{t("canvas.editors.source")}</span>
            {size ? textOf(size) : t("canvas.editors.loading")}
          </p>
        </div>
        <div className="flex flex-col gap-4">
          <div className="grid gap-2">
            <span className="font-medium text-[13px]">{t("canvas.editors.targetPixels")}</span>
            <SegmentedChoice
              label={t("canvas.editors.targetPixels")}
              options={PRESETS.map(({ label, edge }) => ({
                value: `${edge}`,
                label: `${label} · ${edge}px`,
                disabled: size !== null && edge <= longest,
              }))}
              value={`${target}`}
              onChange={(edge) => setChosen(Number(edge))}
            />
            {size && longest >= target && (
              <p role="alert" className="text-danger text-xs">
                {t("canvas.editors.maxReached")}
              </p>
            )}
          </div>
          <div className="grid gap-2">
            <span className="font-medium text-[13px]">{t("canvas.editors.algorithm")}</span>
            <RadioGroup
              aria-label={t("canvas.editors.algorithm")}
              value={algorithm}
              onValueChange={(value) => setAlgorithm(value as UpscaleAlgorithm)}
            >
              {UPSCALE_ALGORITHMS.map((value) => (
                // biome-ignore lint/a11y/noLabelWithoutControl: the button of the radio group is the control
                <label
                  key={value}
                  className="flex cursor-pointer gap-2.5 rounded-xl border border-border p-2.5 transition-colors hover:border-ring has-data-[state=checked]:border-foreground"
                >
                  <RadioGroupItem value={value} className="mt-0.5" />
                  <span className="grid gap-0.5">
                    <span className="text-[13px]">{t(`canvas.editors.${value}`)}</span>
                    <span className="text-muted-foreground text-xs">{t(`canvas.editors.${value}Description`)}</span>
                  </span>
                </label>
              ))}
            </RadioGroup>
          </div>
          <p className="flex justify-between rounded-xl border border-border bg-card p-3 text-[13px] tabular-nums">
            <span className="text-muted-foreground">{t("canvas.editors.outputSize")}</span>
            {size ? textOf(upscaleTargetSize(size, target)) : t("canvas.editors.unknown")}
          </p>
        </div>
      </div>
      <DialogFooter>
        <Button disabled={!canUpscale} onClick={confirm}>
          {t("canvas.editors.upscale")}
        </Button>
      </DialogFooter>
    </>
  );
}

export default function UpscaleEditor({ node, onClose }: EditorProps) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  // Read out here because its key is the form's key: another medium remounts the form and resets
  // its choices, while a new address for the same medium keeps them.
  const picture = useEditorPicture(node);
  return (
    <EditorDialog onClose={onClose}>
      <DialogTitle>{t("canvas.editors.upscaleTitle")}</DialogTitle>
      <UpscaleForm
        key={picture.key}
        picture={picture}
        onConfirm={(spec) => {
          // Closing comes first, and the promise isn't awaited, so the dialog can't show how the
          // work ends.
          onClose();
          void upscaleToNode(canvas, node, spec);
        }}
      />
    </EditorDialog>
  );
}
