/*
 * Lets the user choose a camera angle for a picture and sends it off to generate a new one.
 * `AngleForm` owns the angle; the board and the sliders both show it and both change it, so a pull
 * on one moves the other. On confirmation the angle goes up to `AngleEditor`, which starts the
 * generation through `send`. The form is keyed by the picture, so another key starts again from
 * the default angle.
 */
import { useState } from "react";
import { Button } from "../../../ui/controls/button.tsx";
import { DialogDescription, DialogTitle } from "../../../ui/controls/dialog.tsx";
import { SegmentedChoice } from "../../../ui/controls/segmented-choice.tsx";
import { Slider } from "../../../ui/controls/slider.tsx";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";
import type { CameraAngle } from "../../generation/camera-angle.ts";
import { generateAngleEdit } from "../../generation/derived-edits.ts";
import { MissingFile } from "../../nodes/bodies/canvas-image.tsx";
import { useCanvas } from "../../open/canvas-context.ts";
import { canvasHost } from "../../open/canvas-host.ts";
import type { EditorProps } from "../../open/features.ts";
import { followPointer } from "../../open/gestures/follow-pointer.ts";
import { EditorDialog } from "../editor-dialog.tsx";
import { useSentEdit } from "../use-sent-edit.ts";
import { type EditorPicture, useEditorPicture } from "../viewport/editor-picture.ts";
import { PictureFace } from "../viewport/picture-face.tsx";
import { useEditorKeys } from "../viewport/use-editor-keys.ts";
import { ANGLE_RANGES, type AngleField, cameraTiltTransform, DEFAULT_CAMERA_ANGLE, pullCamera } from "./tilt.ts";
import "./angle.css";

/**
 * `field` picks both the value in the angle and its limits in `ANGLE_RANGES`. The lens is a yes or
 * no and has its own control below the sliders.
 */
const SLIDERS: readonly { field: AngleField; label: MessageKey; suffix: string }[] = [
  { field: "horizontalAngle", label: "canvas.editors.horizontal", suffix: "deg" },
  { field: "pitchAngle", label: "canvas.editors.pitch", suffix: "deg" },
  { field: "cameraDistance", label: "canvas.editors.distance", suffix: "" },
];
/**
 * One decimal at most, which also hides the rounding noise of fractional steps: 5 stays "5", and
 * 4.800000000000001 becomes "4.8".
 */
const numberText = (value: number) => (Number.isInteger(value) ? `${value}` : value.toFixed(1));

/** Pixels of the board's sides. */
const BOARD = 192;

/**
 * The board keeps no angle of its own. It draws the one it is given and reports a whole new one
 * for each pull.
 */
interface TiltedPictureProps {
  picture: EditorPicture;
  angle: CameraAngle;
  onChange(angle: CameraAngle): void;
}

/** The picture as a board that can be turned by hand. */
function TiltedPicture({ picture, angle, onChange }: TiltedPictureProps) {
  const { size, isMissing } = picture;
  // Without its file there is no stage, and so nothing to pull.
  if (isMissing) return <MissingFile />;
  // The proportions set the edge of the face: 1600 by 900 gives 192 * 1600 / 900, about 341 pixels
  // for the longer side. Until the size is known, the picture counts as a square of one pixel,
  // which also keeps the division valid.
  const [longer, shorter] = size ? [Math.max(size.width, size.height), Math.min(size.width, size.height)] : [1, 1];
  return (
    <div
      className="angle-stage"
      onPointerDown={({ nativeEvent }) => {
        // Only the main button turns the board.
        if (nativeEvent.button !== 0) return;
        nativeEvent.preventDefault();
        // These handlers keep the angle of the render in which the press happened. Each move is
        // therefore worked out afresh from that start, so rounding to whole degrees doesn't add
        // up, and a cancelled pull can put the old angle back.
        followPointer(nativeEvent, {
          // Three pixels make one degree: 90 pixels to the right take a horizontal angle of 0 to
          // -30.
          move: ({ dx, dy }) => onChange(pullCamera(angle, dx, dy)),
          end() {},
          cancel: () => onChange(angle),
        });
      }}
    >
      <div className="angle-ground" />
      <div className="angle-board" data-coarse={longer < BOARD / 4} style={{ transform: cameraTiltTransform(angle) }}>
        <PictureFace picture={picture} edge={(BOARD * longer) / shorter} />
      </div>
    </div>
  );
}

interface AngleFormProps {
  picture: EditorPicture;
  isSending: boolean;
  /**
   * Not called while the file of the picture is missing.
   */
  onConfirm(angle: CameraAngle): void;
}

function AngleForm({ picture, isSending, onConfirm }: AngleFormProps) {
  const { t } = useTranslation();
  // Sliders and lens replace one field of the latest state and leave the others as they are; reset
  // puts all of them back, the lens too.
  const [angle, setAngle] = useState(DEFAULT_CAMERA_ANGLE);
  // The keyboard gets here as well, where the disabled state of the button doesn't help, so the
  // check is repeated.
  const confirm = () => {
    if (!picture.isMissing) onConfirm(angle);
  };
  useEditorKeys({ confirm });

  return (
    <div className="grid gap-5 md:grid-cols-[minmax(260px,1fr)_360px]">
      <div className="picture-ground flex min-h-75 flex-col items-center">
        <TiltedPicture picture={picture} angle={angle} onChange={setAngle} />
        <Button variant="ghost" size="sm" className="absolute bottom-3" onClick={() => setAngle(DEFAULT_CAMERA_ANGLE)}>
          {t("canvas.editors.reset")}
        </Button>
      </div>
      <div className="flex flex-col gap-5">
        {SLIDERS.map(({ field, label, suffix }) => (
          <div key={field} className="grid grid-cols-[88px_1fr_72px] items-center gap-2 text-[13px]">
            <span>{t(label)}</span>
            <Slider
              label={t(label)}
              {...ANGLE_RANGES[field]}
              value={angle[field]}
              onChange={(value) => setAngle((now) => ({ ...now, [field]: value }))}
            />
            <span className="text-right text-muted-foreground tabular-nums">
              {numberText(angle[field])}
              {suffix}
            </span>
          </div>
        ))}
        <div className="grid grid-cols-[88px_1fr] items-center gap-2 text-[13px]">
          <span>{t("canvas.editors.lens")}</span>
          <SegmentedChoice
            label={t("canvas.editors.lens")}
            options={[
              { value: "standard", label: t("canvas.editors.standard") },
              { value: "wide", label: t("canvas.editors.wide") },
            ]}
            value={angle.wideAngle ? "wide" : "standard"}
            onChange={(lens) => setAngle((now) => ({ ...now, wideAngle: lens === "wide" }))}
          />
        </div>
        <Button
          size="lg"
          className="mt-auto self-end"
          disabled={picture.isMissing}
          loading={isSending}
          onClick={confirm}
        >
          {t("canvas.editors.aiGenerate")}
        </Button>
      </div>
    </div>
  );
}

/** Has the subject of a picture shown from another place. */
export default function AngleEditor({ node, onClose }: EditorProps) {
  const { t } = useTranslation();
  const { canvasId } = useCanvas();
  const picture = useEditorPicture(node);
  // The hook takes `onClose` and gives back a `close` of its own. The dialog must use that one, so
  // that closing passes through the hook that also tracks the sending.
  const { isSending, send, close } = useSentEdit(onClose);
  return (
    <EditorDialog onClose={close}>
      <div className="grid gap-1 pr-8">
        <DialogTitle className="pr-0">{t("canvas.editors.angleTitle")}</DialogTitle>
        <DialogDescription>{t("canvas.editors.angleDescription")}</DialogDescription>
      </div>
      <AngleForm
        key={picture.key}
        picture={picture}
        isSending={isSending}
        onConfirm={(angle) => void send((edit) => generateAngleEdit(canvasHost(canvasId), node.id, angle, edit))}
      />
    </EditorDialog>
  );
}
