/*
 * Lets the user pick a saved asset in a dialog, filtered by kind and search and cut into pages.
 * The outer component ties the dialog to its caller, while the grid inside keeps the filters and
 * the page and reads the assets from the library store. A click on a card hands its asset to
 * onInsert. Nothing here closes the dialog after that, so it is up to the caller.
 */
import { ChevronLeft, ChevronRight, FolderOpen } from "lucide-react";
import { useState } from "react";
import type { AssetLibraryEntry } from "../../../generation/library/asset-entry.ts";
import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { Dialog, DialogContent, DialogTitle } from "../../../ui/controls/dialog.tsx";
import { EmptyState } from "../../../ui/controls/empty-state.tsx";
import { FOCUS_RING } from "../../../ui/controls/focus.ts";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { DIALOG_WIDTHS } from "../../../ui/controls/layers.ts";
import { SegmentedChoice } from "../../../ui/controls/segmented-choice.tsx";
import { Tag } from "../../../ui/controls/tag.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { SearchField } from "../search-field.tsx";
import { AssetPicture } from "./asset-picture.tsx";
import { type AssetKind, findAssets } from "./list-assets.ts";

/**
 * The order is that of the choices on screen. "satisfies" checks the entries against AssetKind but
 * keeps their literal types, from which the state below takes its type. Assets of a kind that
 * isn't listed can be found under "all" only.
 */
const KINDS = ["all", "text", "image", "video"] as const satisfies readonly ("all" | AssetKind)[];
/**
 * Eight fill two rows of the four-column grid, or four rows of the two-column one on narrow
 * screens.
 */
const PAGE_SIZE = 8;

interface AssetPickerProps {
  onInsert: (asset: AssetLibraryEntry) => void;
}

/** Offers the user's saved assets, a page at a time. */
export function AssetPickerDialog({
  open,
  onClose,
  onInsert,
}: AssetPickerProps & { open: boolean; onClose: () => void }) {
  // The caller holds the open state. Of the changes that the dialog reports, only closing is
  // passed on.
  const { t } = useTranslation();
  return (
    <Dialog open={open} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent
        className="flex min-h-120 flex-col sm:max-w-none"
        style={{ maxWidth: DIALOG_WIDTHS.lg }}
        aria-describedby={undefined}
      >
        <DialogTitle>{t("canvas.assetPicker.title")}</DialogTitle>
        <AssetPickerGrid onInsert={onInsert} />
      </DialogContent>
    </Dialog>
  );
}

function AssetPickerGrid({ onInsert }: AssetPickerProps) {
  const { t } = useTranslation();
  const assets = useAssetLibraryStore((state) => state.assets);
  const [kind, setKind] = useState<(typeof KINDS)[number]>("all");
  const [query, setQuery] = useState("");
  // Counts from 1 and is the page last asked for, which can lie beyond the end when the list
  // shrinks.
  const [chosenPage, setPage] = useState(1);
  const matching = findAssets(assets, query).filter((asset) => kind === "all" || asset.kind === kind);
  // With 17 matches this is 17 / 8 rounded up, so 3. The lower bound of 1 keeps the page from
  // becoming 0 when nothing matches.
  const pages = Math.max(1, Math.ceil(matching.length / PAGE_SIZE));
  // If page 3 is open and 17 matches shrink to 16, there are 2 pages left and page 2 is shown,
  // with the matches 9 to 16. The arrows count from this page and not from the chosen one, so a
  // step back from there leads to page 1.
  const page = Math.min(chosenPage, pages);
  return (
    <>
      <div className="flex items-center gap-3">
        <SegmentedChoice
          label={t("canvas.assetPicker.title")}
          options={KINDS.map((value) => ({
            value,
            label: t(value === "all" ? "common.all" : `assets.kinds.${value}`),
          }))}
          value={kind}
          onChange={(next) => {
            setKind(next);
            // The limit above only catches pages past the end. Without this reset, a change from
            // page 2 to another kind with enough assets would open in the middle of its list.
            setPage(1);
          }}
        />
        <SearchField
          label={t("canvas.assetPicker.search")}
          value={query}
          onChange={(next) => {
            setQuery(next);
            // A new search starts at the front as well, or its first eight matches could stay out
            // of sight.
            setPage(1);
          }}
        />
      </div>
      {matching.length === 0 ? (
        <EmptyState icon={FolderOpen} description={t("canvas.assetPicker.empty")} className="flex-1" />
      ) : (
        <ul className="grid flex-1 grid-cols-4 content-start gap-3 max-sm:grid-cols-2">
          {matching.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE).map((asset) => (
            <AssetCard key={asset.id} asset={asset} onInsert={onInsert} />
          ))}
        </ul>
      )}
      {pages > 1 && (
        <nav className="flex items-center justify-end gap-2 text-muted-foreground text-xs tabular-nums">
          <IconButton
            icon={ChevronLeft}
            label={`${Math.max(1, page - 1)} / ${pages}`}
            disabled={page === 1}
            onClick={() => setPage(page - 1)}
          />
          {page} / {pages}
          <IconButton
            icon={ChevronRight}
            label={`${Math.min(pages, page + 1)} / ${pages}`}
            disabled={page === pages}
            onClick={() => setPage(page + 1)}
          />
        </nav>
      )}
    </>
  );
}

/**
 * The whole card is one button. The insert label laid over the picture is a mere span, since
 * buttons can't be nested, and it appears when the card is hovered or has keyboard focus.
 */
function AssetCard({ asset, onInsert }: AssetPickerProps & { asset: AssetLibraryEntry }) {
  const { t } = useTranslation();
  return (
    <li className="min-w-0">
      <button
        type="button"
        onClick={() => onInsert(asset)}
        className={cn(
          "group flex w-full flex-col gap-2 rounded-xl border border-border p-2 text-left hover:border-ring",
          FOCUS_RING,
        )}
      >
        <span className="relative block aspect-4/3 w-full overflow-hidden rounded-lg bg-item-hover">
          <AssetPicture asset={asset} />
          <span className="absolute inset-0 flex items-center justify-center bg-black/45 font-medium text-sm text-white opacity-0 transition-opacity group-hover:opacity-100 group-focus-visible:opacity-100">
            {t("canvas.assetPicker.insert")}
          </span>
        </span>
        <span className="flex w-full items-center gap-2">
          <span className="min-w-0 flex-1 truncate text-[13px]">{asset.title}</span>
          <Tag>{t(`assets.kinds.${asset.kind}`)}</Tag>
        </span>
      </button>
    </li>
  );
}
