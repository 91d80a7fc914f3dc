/*
 * Lets the user lay cut lines over a picture and hands them on as fractions of its height and
 * width. The whole state of the form, history included, is one SplitState, and buttons, keys,
 * count fields and drags all alter it through change with the pure functions of the split state.
 * Pixels come in only where the size of the picture is known: for nudging, for counting the pieces
 * and for confirming. On confirm the dialog closes and the cutting goes on without it.
 */
import { Redo2, Undo2 } from "lucide-react";
import { useState } from "react";
import { Button } from "../../../ui/controls/button.tsx";
import { DialogDescription, DialogTitle } from "../../../ui/controls/dialog.tsx";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import type { GridSplitSpec } from "../../images/contract.ts";
import { gridBoxes } from "../../images/pixels.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import type { EditorProps } from "../../open/features.ts";
import { EditorDialog } from "../editor-dialog.tsx";
import { splitToNodes } from "../results.ts";
import { type EditorPicture, useEditorPicture } from "../viewport/editor-picture.ts";
import { EditorViewport, usePictureView } from "../viewport/editor-viewport.tsx";
import { useEditorKeys } from "../viewport/use-editor-keys.ts";
import { ZoomControls } from "../viewport/zoom-controls.tsx";
import { CountField } from "./count-field.tsx";
import { CutLines } from "./cut-lines.tsx";
import {
  addLine,
  linesOf,
  moveLine,
  redo,
  removeSelected,
  resetLines,
  type SplitState,
  START,
  setCount,
  takeLine,
  undo,
} from "./split-state.ts";

/**
 * Holds the lines until they are confirmed. Undoing and redoing here concern the lines alone; the
 * canvas isn't touched before onConfirm.
 */
function SplitForm({ picture, onConfirm }: { picture: EditorPicture; onConfirm: (spec: GridSplitSpec) => void }) {
  const { t } = useTranslation();
  const view = usePictureView();
  // Begins with one line in the middle of each axis, so with four pieces.
  const [state, setState] = useState(START);
  const { size, isMissing } = picture;
  const { spec, selected } = state;
  // Lines lie between pieces, so there is one piece more than lines: horizontal lines part the
  // rows, vertical ones the columns.
  const [rows, columns] = [spec.horizontalLines.length + 1, spec.verticalLines.length + 1];
  // Counted from the boxes for the picture's real pixels; until its size is known, the grid itself
  // has to do.
  const count = size ? gridBoxes(spec, size).length : rows * columns;

  // Undo and redo give undefined at the end of their history, and the state then stays as it is.
  // Updates get the newest state, not that of the last render, so taking a line and moving it in
  // quick succession build on each other.
  const change = (update: (now: SplitState) => SplitState | undefined) => setState((now) => update(now) ?? now);
  const confirm = () => {
    // Checked here as well as on the button, because the key for confirming doesn't go through the
    // button and its disabled state.
    if (size && !isMissing) onConfirm(spec);
  };
  useEditorKeys({
    confirm,
    undo: () => change(undo),
    redo: () => change(redo),
    // With no line selected this returns the same state, so no empty step gets into the history.
    remove: () => change(removeSelected),
    nudge(by) {
      // Without the size, pixels can't be turned into the fractions in which lines are kept.
      if (!selected || !size) return;
      // A line moves only across itself: a horizontal one takes the vertical part of the nudge, a
      // vertical one the horizontal part.
      const [pixels, edge] = selected.axis === "horizontal" ? [by.y, size.height] : [by.x, size.width];
      // The selection names an existing line, since steps that change the number of lines clear it
      // or set it to the new one.
      const at = linesOf(state, selected.axis)[selected.index] ?? 0;
      // Taking the line first records the state before the nudge, so each nudge is one step of
      // undo; moveLine alone records none. A nudge along the line comes to 0 pixels and is left
      // out. One pixel down in a picture 800 high moves a line from 0.5 to 0.50125, and moveLine
      // stops it short of its neighbours.
      if (pixels) change((now) => moveLine(takeLine(now, selected), selected, at + pixels / edge));
    },
  });

  return (
    <>
      <div className="grid gap-1 pr-8">
        <DialogTitle className="pr-0">{t("canvas.editors.splitTitle")}</DialogTitle>
        <DialogDescription>{t("canvas.editors.splitDescription", { count })}</DialogDescription>
        <p className="text-muted-foreground text-xs">{t("canvas.editors.splitHint")}</p>
      </div>
      <div className="grid gap-4 md:grid-cols-[minmax(260px,1fr)_280px]">
        <div className="grid content-start gap-2">
          <EditorViewport view={view} picture={picture} className="h-85 min-h-75">
            {size && (
              <CutLines
                state={state}
                picture={size}
                onTake={(line) => change((now) => takeLine(now, line))}
                onMove={(line, to) => change((now) => moveLine(now, line, to))}
                onCancel={() => change(undo)}
              />
            )}
          </EditorViewport>
          <div className="flex flex-wrap items-center gap-1">
            <IconButton
              icon={Undo2}
              label={t("canvas.editors.undoSplitTitle")}
              disabled={state.done.length === 0}
              onClick={() => change(undo)}
            />
            <IconButton
              icon={Redo2}
              label={t("canvas.editors.redoSplitTitle")}
              disabled={state.undone.length === 0}
              onClick={() => change(redo)}
            />
            <ZoomControls view={view} />
            <span className="ml-auto text-muted-foreground text-xs tabular-nums">
              {size ? `${size.width} x ${size.height} px` : t("canvas.editors.loading")}
            </span>
          </div>
        </div>
        <div className="flex flex-col gap-4">
          <div className="grid grid-cols-2 gap-2">
            <CountField
              label={t("canvas.editors.rows")}
              value={rows}
              onChange={(next) => change((now) => setCount(now, "horizontal", next))}
            />
            <CountField
              label={t("canvas.editors.columns")}
              value={columns}
              onChange={(next) => change((now) => setCount(now, "vertical", next))}
            />
          </div>
          <div className="grid grid-cols-2 gap-2">
            <Button variant="outline" size="sm" onClick={() => change((now) => addLine(now, "horizontal"))}>
              {t("canvas.editors.horizontalLine")}
            </Button>
            <Button variant="outline" size="sm" onClick={() => change((now) => addLine(now, "vertical"))}>
              {t("canvas.editors.verticalLine")}
            </Button>
            <Button variant="outline" size="sm" disabled={!selected} onClick={() => change(removeSelected)}>
              {t("canvas.editors.deleteLine")}
            </Button>
            <Button variant="outline" size="sm" onClick={() => change(resetLines)}>
              {t("canvas.editors.resetLines")}
            </Button>
          </div>
          <dl className="grid grid-cols-[1fr_auto] gap-y-1.5 rounded-xl border border-border bg-card p-3 text-[13px] tabular-nums">
            <dt className="text-muted-foreground">{t("canvas.editors.pieceCount")}</dt>
            <dd className="text-right">{t("canvas.editors.pieces", { count })}</dd>
            <dt className="text-muted-foreground">{t("canvas.editors.averageSize")}</dt>
            <dd className="text-right">
              {size
                ? `${Math.max(1, Math.floor(size.width / columns))} x ${Math.max(1, Math.floor(size.height / rows))}`
                : t("canvas.editors.unknown")}
            </dd>
          </dl>
          <Button className="mt-auto w-full" size="lg" disabled={!size || isMissing} onClick={confirm}>
            {t("canvas.editors.generateChildren")}
          </Button>
        </div>
      </div>
    </>
  );
}

/**
 * Loads the picture of the node and wraps the form in the dialog. The form is keyed by the
 * picture's key, so a different key starts it afresh, with new lines and an empty history.
 */
export default function SplitEditor({ node, onClose }: EditorProps) {
  const canvas = useCanvas();
  const picture = useEditorPicture(node);
  return (
    <EditorDialog onClose={onClose}>
      <SplitForm
        key={picture.key}
        picture={picture}
        onConfirm={(spec) => {
          // Closes without waiting for the pieces. The promise can be let go, since splitToNodes
          // tells the user itself how the work ended.
          onClose();
          void splitToNodes(canvas, node, spec);
        }}
      />
    </EditorDialog>
  );
}
