/*
 * Shows one 3D node's model in a dialog that fills the window. The dialog is mounted open, and
 * both its own close request and a click on either button call `onClose`, so the owner decides
 * when it goes. Without WebGL a note takes the place of the stage, and the live view hook isn't
 * run at all. A turn made here is written to the node's record on the board, which is also where
 * the stage reads its pose from.
 */
import { Minimize2, X } from "lucide-react";
import { model3dOf } from "../../../project/media/model3d-views.ts";
import { Dialog, DialogContent, DialogTitle } from "../../../ui/controls/dialog.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import type { EditorProps } from "../../open/features.ts";
import { hasWebgl } from "./has-webgl.ts";
import { turnModel } from "./turn-model.ts";
import { useLiveView } from "./use-live-view.ts";

const BUTTON =
  "absolute flex items-center rounded-full border border-white/20 bg-black/60 text-white outline-none hover:bg-white/20 focus-visible:ring-2 focus-visible:ring-white/70";

/** A model over the whole window. Where it is turned to, it stands in its node as well. */
export default function Model3dPreview({ node, onClose }: EditorProps) {
  const { t } = useTranslation();
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        aria-describedby={undefined}
        showCloseButton={false}
        className="block h-full max-h-none w-full overflow-hidden rounded-none border-0 bg-black p-0 text-white sm:max-w-none"
      >
        <DialogTitle className="sr-only">{node.title}</DialogTitle>
        {hasWebgl() ? <Stage node={node} /> : <Note>{t("canvas.model3d.webglUnavailable")}</Note>}
        <button
          type="button"
          aria-label={t("canvas.model3d.zoomBack")}
          title={t("canvas.model3d.zoomBack")}
          className={`${BUTTON} top-5 right-5 size-10 justify-center`}
          onClick={onClose}
        >
          <X className="size-5" aria-hidden />
        </button>
        <button
          type="button"
          className={`${BUTTON} bottom-6 left-1/2 h-10 -translate-x-1/2 gap-2 px-4 text-sm`}
          onClick={onClose}
        >
          <Minimize2 className="size-4" aria-hidden />
          {t("canvas.model3d.zoomBack")}
        </button>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Lets the pointer through, so a note over the canvas doesn't block a drag on it. It is red unless
 * told otherwise; the stage passes false while it merely waits for the model.
 */
const Note = ({ children, isError = true }: { children: string; isError?: boolean }) => (
  <p
    className={`pointer-events-none absolute inset-0 flex items-center justify-center p-12 text-center text-sm ${isError ? "text-red-400" : "text-white/70"}`}
  >
    {children}
  </p>
);

function Stage({ node }: Pick<EditorProps, "node">) {
  const { t } = useTranslation();
  const { board } = useCanvas();
  // The record is read from the node on each render, so an undo reaches the hook as a new
  // `record`. No `zoom` is given, which leaves the hook's default of 1.
  const { canvasRef, model, problem } = useLiveView(model3dOf(node), {
    onTurn: (pose) => turnModel(board, node.id, pose),
  });
  // The canvas is there from the first render, under the note: the hook gives a loaded model up
  // when it finds no canvas to show it on.
  return (
    <>
      <canvas
        ref={canvasRef}
        role="img"
        aria-label={node.title}
        className="block size-full cursor-grab active:cursor-grabbing"
      />
      {!model && <Note isError={Boolean(problem)}>{problem ?? t("canvas.model3d.loading")}</Note>}
    </>
  );
}
