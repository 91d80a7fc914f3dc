/*
 * Opens a dialog with one picture of a node, found by itemId among its images. Until its address
 * is known there is only the title, and a file that can't be found gets a notice in its place.
 */
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { EditorProps } from "../open/features.ts";
import { MissingFile, useMediumUrl } from "./bodies/canvas-image.tsx";

/** A picture of a node, whole and as large as the window allows. */
export function ImagePreviewDialog({ node, itemId, onClose }: EditorProps) {
  const { t } = useTranslation();
  const item = node.metadata.images?.find(({ id }) => id === itemId);
  // Without such an item, or when it has no content, the node's own picture is shown.
  const { url, status } = useMediumUrl(item?.content ? item : node.metadata);
  // Open for as long as it is mounted: onClose has to take it away.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        className="w-fit max-w-[calc(100%-2rem)] p-4 sm:max-w-[calc(100%-2rem)]"
        aria-describedby={undefined}
      >
        <DialogTitle>{t("canvas.projectPage.imageDetails")}</DialogTitle>
        {status === "missing" ? (
          <div className="h-60 w-90">
            <MissingFile />
          </div>
        ) : (
          url && (
            <img
              src={url}
              alt={node.title || t("assets.kinds.image")}
              className="mx-auto max-h-[80vh] min-h-0 max-w-full rounded-lg object-contain"
            />
          )
        )}
      </DialogContent>
    </Dialog>
  );
}
