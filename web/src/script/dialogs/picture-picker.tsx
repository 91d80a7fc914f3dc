/*
 * Lets the user choose one picture from the canvas or from the asset library in a searchable
 * dialog. Both origins are brought into the same Choice form, filtered by title and cut into rows
 * for RowWindow. A click hands the choice's source to onChoose, and the dialog waits for that
 * promise: it closes on success and stays open with a notice on failure.
 */
import { Image, ImageOff } from "lucide-react";
import { useMemo, useState } from "react";
import type { Coverable } from "../../canvas/open/view/covers.ts";
import { RowWindow } from "../../canvas/resources/elements/row-window.tsx";
import { useListedNodes } from "../../canvas/resources/elements/use-listed-nodes.ts";
import { SearchField } from "../../canvas/resources/search-field.tsx";
import { pictureOf } from "../../canvas/script/medium-of.ts";
import type { FrameSource } from "../../canvas/script/shot-frames.ts";
import { Cover } from "../../canvas/surface/cover.tsx";
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { searchable } from "../../lib/composed.ts";
import { cn } from "../../ui/controls/cn.ts";
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";

/**
 * Has to match the grid-cols-4 class of the rows below; otherwise a row would wrap or leave a gap.
 */
const COLUMNS = 4;
/**
 * In pixels. Given to RowWindow and set as the style of each row, so that the computed and the
 * drawn height agree.
 */
const ROW_HEIGHT = 176;

interface Choice {
  id: string;
  title: string;
  medium: Coverable;
  /**
   * What onChoose gets; the other fields are only for display and search.
   */
  source: FrameSource;
}

/**
 * Lists what can be picked from the origin that kind names. Both stores are read on each render,
 * as hooks may not be called conditionally, and the memo then uses one of them.
 */
function useChoices(kind: FrameSource["kind"]): Choice[] {
  const nodes = useListedNodes();
  const assets = useAssetLibraryStore((state) => state.assets);
  return useMemo(() => {
    if (kind === "library") {
      return assets.flatMap((asset): Choice[] => {
        if (asset.kind !== "image") return [];
        const { id, title, data, coverUrl, metadata } = asset;
        // The reference in the metadata steps in only when data has none.
        const { dataUrl, storageKey, assetRef = metadata?.storageRef } = data;
        // With || an empty cover address also falls back to the picture's own data.
        const medium = pictureOf({ assetRef, storageKey, content: coverUrl || dataUrl });
        return [{ id, title, medium, source: { kind, assetId: id } }];
      });
    }
    return nodes.flatMap(({ id, type, title, metadata }): Choice[] => {
      // Leaves out image nodes that have no content yet, and those that are loading or failed,
      // even if they still hold content.
      const isShown =
        type === "image" && metadata.content && metadata.status !== "loading" && metadata.status !== "error";
      return isShown ? [{ id, title, medium: pictureOf(metadata), source: { kind, nodeId: id } }] : [];
    });
  }, [kind, nodes, assets]);
}

/**
 * The last row may be shorter: 9 choices give Math.ceil(9 / 4) = 3 rows of 4, 4 and 1. No choices
 * give no rows, which is what brings up the empty state.
 */
const rowsOf = (choices: readonly Choice[]): Choice[][] =>
  Array.from({ length: Math.ceil(choices.length / COLUMNS) }, (_, row) =>
    choices.slice(row * COLUMNS, (row + 1) * COLUMNS),
  );

interface PicturePickerProps {
  /**
   * Decides which origin is listed, as well as the title and the text of the empty state.
   */
  kind: FrameSource["kind"];
  /** Fails when the picture can't be used; then another one can be chosen. */
  onChoose(source: FrameSource): Promise<void>;
  onClose(): void;
}

/** Offers the pictures of the canvas, or those of the library. */
export function PicturePicker({ kind, onChoose, onClose }: PicturePickerProps) {
  const { t } = useTranslation();
  const choices = useChoices(kind);
  const [query, setQuery] = useState("");
  // One value for all three, so a new attempt clears the notice of the failed one.
  const [state, setState] = useState<"open" | "busy" | "failed">("open");
  const isBusy = state === "busy";
  // Query and titles both go through searchable, so they are compared in the same form.
  const wanted = searchable(query.trim());
  const rows = rowsOf(choices.filter(({ title }) => searchable(title).includes(wanted)));
  const choose = async (source: FrameSource) => {
    setState("busy");
    try {
      await onChoose(source);
      // Inside the try and after the await, so a rejected choice never closes the dialog.
      onClose();
    } catch {
      // Also ends the busy state, which makes the pictures clickable again.
      setState("failed");
    }
  };
  // While a choice is being worked on, a request to close is ignored, so its outcome can still be
  // shown.
  return (
    <Dialog open onOpenChange={(open) => !open && !isBusy && onClose()}>
      <DialogContent aria-describedby={undefined} style={{ maxWidth: DIALOG_WIDTHS.lg }}>
        <DialogTitle>
          {t(kind === "canvas" ? "canvas.scriptAssets.fromCanvas" : "canvas.scriptAssets.fromLibrary")}
        </DialogTitle>
        <SearchField label={t("canvas.assetPicker.search")} value={query} onChange={setQuery} />
        {state === "failed" && <InlineNotice kind="error">{t("canvas.scriptCompose.sbSelectFailed")}</InlineNotice>}
        {rows.length === 0 ? (
          <EmptyState
            icon={Image}
            title={t(kind === "canvas" ? "canvas.scriptAssets.canvasEmpty" : "canvas.scriptAssets.libraryEmpty")}
          />
        ) : (
          <RowWindow rows={rows} height={ROW_HEIGHT} label={t("canvas.assetPicker.title")} className="h-[55vh]">
            {(row) => (
              <li key={row[0]?.id} className="grid grid-cols-4 grid-rows-1 gap-3 pb-3" style={{ height: ROW_HEIGHT }}>
                {row.map(({ id, title, medium, source }) => (
                  <button
                    key={id}
                    type="button"
                    disabled={isBusy}
                    className={cn(
                      "flex min-w-0 flex-col gap-1.5 rounded-xl p-1.5 text-left transition-colors hover:bg-item-hover disabled:opacity-50",
                      FOCUS_RING,
                    )}
                    onClick={() => void choose(source)}
                  >
                    <span className="flex min-h-0 w-full flex-1 items-center justify-center overflow-hidden rounded-lg bg-item-hover">
                      <Cover
                        medium={medium}
                        fallback={<ImageOff className="size-5 text-muted-foreground" aria-hidden />}
                      />
                    </span>
                    <span className="w-full truncate text-xs">{title}</span>
                  </button>
                ))}
              </li>
            )}
          </RowWindow>
        )}
      </DialogContent>
    </Dialog>
  );
}
