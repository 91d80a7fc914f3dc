/*
 * Shows a dialog in which the user paints over part of a picture, describes the change and sends
 * both off as an edit. Strokes and words live in a draft outside the component, so they outlast a
 * dialog that is merely taken away, while the brush and the current complaint are local and start
 * anew. The layer over the picture reports finished strokes and brush sizes, and the dialog asks
 * it through a ref whether the hand is busy. On sending, the finished strokes are drawn into a
 * mask that goes out with the trimmed text; the editor's own closing forgets the draft.
 */
import { Brush as BrushIcon, Eraser, Redo2, Undo2 } from "lucide-react";
import { useId, useRef, useState } from "react";
import type { CanvasNode } from "../../../types/canvas.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { confirmDiscard } from "../../../ui/controls/confirm.tsx";
import { DialogTitle } from "../../../ui/controls/dialog.tsx";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { SegmentedChoice } from "../../../ui/controls/segmented-choice.tsx";
import { Slider } from "../../../ui/controls/slider.tsx";
import { Textarea } from "../../../ui/controls/textarea.tsx";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";
import { generateMaskEdit } from "../../generation/derived-edits.ts";
import { drawMask } from "../../images/image-work.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import { canvasHost } from "../../open/canvas-host.ts";
import type { EditorProps } from "../../open/features.ts";
import { EditorDialog } from "../editor-dialog.tsx";
import { useSentEdit } from "../use-sent-edit.ts";
import { type EditorPicture, useEditorPicture } from "../viewport/editor-picture.ts";
import { EditorViewport, usePictureView } from "../viewport/editor-viewport.tsx";
import { useEditorKeys } from "../viewport/use-editor-keys.ts";
import { ZoomControls } from "../viewport/zoom-controls.tsx";
import { type HeldBrush, sizeText } from "./hold-brush.ts";
import { useMaskDraft } from "./mask-draft.ts";
import { MaskLayer } from "./mask-layer.tsx";
import {
  addStroke,
  BRUSH_SIZES,
  type Brush,
  brushPixels,
  NEW_BRUSH,
  NO_STROKES,
  normaliseBrushSize,
  redo,
  type Strokes,
  undo,
} from "./strokes.ts";

const WIDTH = 980;
/** How far a key changes the size of the brush. */
const SIZE_STEP = 10;

/**
 * Extract keeps only keys that the translations really have, so a fault can go straight to t, and
 * a key that is renamed there fails to compile here.
 */
type Fault = Extract<MessageKey, "canvas.editors.maskPromptRequired" | "canvas.editors.maskRequired">;

/**
 * Both the keyboard and the buttons end in the same few functions here, so a rule such as "not
 * while a stroke is being painted" stands in one place.
 */
function MaskDialog({ node, picture, onClose }: { node: CanvasNode; picture: EditorPicture; onClose: () => void }) {
  const { t } = useTranslation();
  const view = usePictureView();
  // Handed to the mask layer to be filled. It is null as long as there is no layer, which counts
  // as a hand that does nothing.
  const held = useRef<HeldBrush | null>(null);
  const instructions = useRef<HTMLTextAreaElement>(null);
  const instructionsId = useId();
  const [brush, setBrush] = useState<Brush>(NEW_BRUSH);
  const [fault, setFault] = useState<Fault | null>(null);
  const { size, isMissing } = picture;
  const { text, strokes, setText, changeStrokes, forget } = useMaskDraft(node.id, picture);
  const { canvasId } = useCanvas();
  // The editor's own way out: the draft is emptied, then the dialog goes. When something else
  // removes the dialog, this doesn't run and the draft stays for the next time.
  const { isSending, send, close } = useSentEdit(() => {
    forget();
    onClose();
  });

  // For undo, redo and reset. A stroke joins the list only when the hand lets go, so changing the
  // list in the middle of one would put it on top of a state that its painter never saw.
  const change = (update: (now: Strokes) => Strokes) => {
    if (held.current?.isBusy()) return;
    changeStrokes(update);
    setFault(null);
  };
  // The slider, the bracket keys and the pull with Alt all come through here, so whatever they ask
  // for is brought into the allowed range.
  const setSize = (next: number) => setBrush((now) => ({ ...now, size: normaliseBrushSize(next) }));
  const setMode = (mode: Brush["mode"]) => setBrush((now) => ({ ...now, mode }));
  // Checks from cheap to costly: first the words, then the picture, and only after drawing whether
  // the mask holds anything.
  const confirm = () => {
    const prompt = text.trim();
    // The stroke in the hand isn't among the finished ones yet and would be missing from the mask.
    if (held.current?.isBusy()) return;
    if (!prompt) {
      setFault("canvas.editors.maskPromptRequired");
      // After the press of the button, which gives the keys back to the editor.
      setTimeout(() => instructions.current?.focus());
      return;
    }
    // Without a loaded picture there is no size to draw the mask in, so the press does nothing.
    if (!size || isMissing) return;
    void send(async (edit) => {
      // The count of strokes doesn't tell whether anything is masked, as an eraser may have taken
      // all of it away. That is why the drawn result is asked.
      const mask = await drawMask(size, strokes.done);
      if (!mask) setFault("canvas.editors.maskRequired");
      else if (!edit.controller.signal.aborted) {
        // Reached only if the edit wasn't aborted while the mask was being drawn, so an editor
        // closed in that time starts no generation.
        await generateMaskEdit(canvasHost(canvasId), node.id, { prompt, mask, size }, edit);
      }
    });
  };
  // Spaces alone aren't a beginning, and neither are strokes that have all been undone: those go
  // without a question.
  const isBegun = strokes.done.length > 0 || text.trim() !== "";
  // Only Escape comes this way. The Cancel button closes at once, since whoever presses it has
  // already decided.
  const askToClose = async () => {
    if (await confirmDiscard(t("canvas.editors.discardDescription"))) close();
  };
  useEditorKeys({
    undo: () => change(undo),
    redo: () => change(redo),
    confirm,
    letters: {
      // Plain letters, so they are for the time when the focus isn't in the text field, where a
      // "b" belongs to the words.
      b: () => setMode("paint"),
      e: () => setMode("erase"),
      "[": () => setSize(brush.size - SIZE_STEP),
      "]": () => setSize(brush.size + SIZE_STEP),
    },
  });

  return (
    <EditorDialog
      width={WIDTH}
      onClose={close}
      onPointerDownOutside={(event) => {
        // A press that misses the editor must not cost what was done in it.
        if (isBegun) event.preventDefault();
      }}
      onEscapeKeyDown={(event) => {
        // giveUp has to come first: it drops the stroke or resets the brush size, and after an ||
        // it might be skipped. A default that is already prevented means that this Escape was used
        // up elsewhere.
        const isDrag = held.current?.giveUp() || event.defaultPrevented;
        // One Escape does one thing. During a stroke it drops only the stroke; with "a red house"
        // typed it keeps the dialog open and asks; with nothing begun the dialog closes by itself.
        if (isDrag || isBegun) event.preventDefault();
        if (!isDrag && isBegun) void askToClose();
      }}
    >
      <div className="grid gap-5 lg:grid-cols-[minmax(360px,1fr)_320px]">
        <EditorViewport
          view={view}
          picture={picture}
          className="h-[min(68vh,720px)] min-h-90"
          overlay={
            size &&
            !isMissing && (
              <MaskLayer
                view={view}
                strokes={strokes.done}
                brush={brush}
                held={held}
                onSize={setSize}
                onStroke={(stroke) => {
                  // Goes past change, because the stroke is finished by now and a complaint may
                  // have to stay.
                  changeStrokes((now) => addStroke(now, stroke));
                  // An eraser can't supply a mask that is missing, so only paint clears the
                  // message.
                  if (stroke.mode === "paint") setFault(null);
                }}
              />
            )
          }
        />
        <div className="flex min-w-0 flex-col gap-4">
          <div className="grid gap-1">
            <div className="flex items-baseline gap-2 pr-8">
              <DialogTitle className="pr-0">{t("canvas.editors.maskTitle")}</DialogTitle>
              <span className="text-muted-foreground text-xs tabular-nums">
                {size ? `${size.width} x ${size.height}px` : t("canvas.editors.loading")}
              </span>
            </div>
            <p className="text-muted-foreground text-xs leading-relaxed">{t("canvas.editors.maskHint")}</p>
          </div>
          <SegmentedChoice
            className="flex"
            options={[
              { value: "paint", label: <ToolName icon={BrushIcon} name={t("canvas.editors.brush")} /> },
              { value: "erase", label: <ToolName icon={Eraser} name={t("canvas.editors.erase")} /> },
            ]}
            value={brush.mode}
            onChange={setMode}
          />
          <div className="grid gap-1.5">
            <p className="flex justify-between text-[13px] tabular-nums">
              <span className="font-medium">{t("canvas.editors.brushSize")}</span>
              <span className="text-muted-foreground">
                {sizeText(size ? brushPixels(brush.size, size) : brush.size)}
              </span>
            </p>
            <Slider label={t("canvas.editors.brushSize")} {...BRUSH_SIZES} value={brush.size} onChange={setSize} />
          </div>
          <div className="flex items-center justify-between">
            <div className="flex gap-1">
              <IconButton
                icon={Undo2}
                label={t("canvas.editors.undoMaskTitle")}
                disabled={strokes.done.length === 0}
                onClick={() => change(undo)}
              />
              <IconButton
                icon={Redo2}
                label={t("canvas.editors.redoMaskTitle")}
                disabled={strokes.undone.length === 0}
                onClick={() => change(redo)}
              />
            </div>
            <ZoomControls view={view} />
          </div>
          <div className="grid gap-1.5">
            <label htmlFor={instructionsId} className="font-medium text-[13px]">
              {t("canvas.editors.editInstructions")}
            </label>
            <Textarea
              id={instructionsId}
              ref={instructions}
              className="max-h-60 min-h-36"
              value={text}
              placeholder={t("canvas.editors.maskPlaceholder")}
              aria-invalid={fault !== null && !text.trim()}
              onChange={({ target }) => {
                setText(target.value);
                setFault(null);
              }}
              onKeyDown={(event) => {
                // Enter alone stays a line break in the instructions.
                if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) confirm();
              }}
            />
            {fault && (
              <p role="alert" className="text-danger text-xs">
                {t(fault)}
              </p>
            )}
          </div>
          <div className="mt-auto flex items-center gap-2">
            <Button variant="ghost" className="mr-auto" onClick={() => change(() => NO_STROKES)}>
              {t("canvas.editors.reset")}
            </Button>
            <Button variant="outline" onClick={close}>
              {t("canvas.editors.cancel")}
            </Button>
            <Button disabled={isMissing} loading={isSending} onClick={confirm}>
              {t("canvas.editors.aiEdit")}
            </Button>
          </div>
        </div>
      </div>
    </EditorDialog>
  );
}

const ToolName = ({ icon: Icon, name }: { icon: typeof Eraser; name: string }) => (
  <span className="flex items-center justify-center gap-1.5">
    <Icon className="size-3.5" aria-hidden />
    {name}
  </span>
);

/** Paints over the part of a picture that a model is to make anew. */
export default function MaskEditor({ node, onClose }: EditorProps) {
  // The key mounts the dialog anew when the node gets another picture, so brush, zoom and
  // complaint of the old one don't carry over.
  const picture = useEditorPicture(node);
  return <MaskDialog key={picture.key} node={node} picture={picture} onClose={onClose} />;
}
