/*
 * Shows a small dialog with a title and a centred notice that the feature is not implemented; of
 * its props it uses only `onClose`, so opening it starts no work on the node.
 */
import { DialogDescription, DialogTitle } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { EditorProps } from "../open/features.ts";
import { EditorDialog } from "./editor-dialog.tsx";

export default function SuperResolution({ onClose }: EditorProps) {
  const { t } = useTranslation();
  return (
    <EditorDialog onClose={onClose} width={DIALOG_WIDTHS.sm}>
      <DialogTitle>{t("canvas.projectPage.superResolve")}</DialogTitle>
      <DialogDescription className="py-6 text-center">{t("canvas.projectPage.notImplemented")}</DialogDescription>
    </EditorDialog>
  );
}
