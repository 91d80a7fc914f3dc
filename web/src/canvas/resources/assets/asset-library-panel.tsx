/*
 * Shows the saved assets in a side panel, narrowed by a search and by one tag, and grouped by
 * kind. The assets live in the library store, while search, tag and the busy state are local;
 * tags, matches and groups are worked out anew in each render. Files from the button and files
 * dropped on the panel take the same way through add to addToLibrary. The panel follows once the
 * store's list changes.
 */
import { ChevronRight, FolderOpen, Plus } from "lucide-react";
import { useState } from "react";
import type { AssetLibraryEntry } from "../../../generation/library/asset-entry.ts";
import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { cn } from "../../../ui/controls/cn.ts";
import { EmptyState } from "../../../ui/controls/empty-state.tsx";
import { FOCUS_RING } from "../../../ui/controls/focus.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { chooseFiles } from "../../open/actions/choose-files.ts";
import { SearchField } from "../search-field.tsx";
import { AssetTile } from "./asset-tile.tsx";
import { addToLibrary } from "./change-library.ts";
import { ASSET_KINDS, type AssetKind, findAssets, tagsOf } from "./list-assets.ts";

/** The user's saved assets. Pictures and films can be added, also by dropping them here. */
export function AssetLibraryPanel() {
  const { t } = useTranslation();
  const assets = useAssetLibraryStore((state) => state.assets);
  const [query, setQuery] = useState("");
  // The tag as last clicked, which may no longer exist. What the panel goes by is the checked tag
  // below.
  const [chosenTag, setTag] = useState<string | null>(null);
  const [isAdding, setAdding] = useState(false);
  // Taken from all assets and not from the matches, so the chips stay in place during a search.
  const tags = tagsOf(assets);
  // When the last asset with the chosen tag goes, its chip goes too. Falling back to null then
  // shows everything, where the old tag would leave an empty list and no pressed chip to explain
  // it.
  const tag = chosenTag !== null && tags.includes(chosenTag) ? chosenTag : null;
  // Search and tag must both fit. An asset without tags passes only while no tag is chosen.
  const matching = findAssets(assets, query).filter((asset) => tag === null || asset.tags?.includes(tag));
  const add = async (files: Promise<File[]> | File[]) => {
    // Set before the files are awaited, so the button already shows as busy while the user is
    // still choosing.
    setAdding(true);
    await addToLibrary(await files);
    setAdding(false);
  };
  return (
    <section
      aria-label={t("canvas.sidePanel.assets")}
      className="flex min-h-0 flex-1 flex-col"
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        // Without this the browser would open the dropped file itself and leave the page.
        event.preventDefault();
        // The files are copied into an array right away, because the browser empties the transfer
        // once the event is over.
        void add([...event.dataTransfer.files]);
      }}
    >
      <div className="flex gap-2 px-4 pt-3 pb-2">
        <SearchField label={t("canvas.sidePanel.searchAssets")} value={query} onChange={setQuery} />
        <Button variant="secondary" loading={isAdding} onClick={() => void add(chooseFiles("image/*,video/*"))}>
          {!isAdding && <Plus aria-hidden />}
          {t("canvas.sidePanel.add")}
        </Button>
      </div>
      {tags.length > 0 && (
        <div className="flex max-h-20 shrink-0 flex-wrap gap-1.5 overflow-y-auto px-4 pb-2">
          <TagChip label={t("common.all")} isOn={tag === null} onClick={() => setTag(null)} />
          {tags.map((one) => (
            <TagChip key={one} label={one} isOn={one === tag} onClick={() => setTag(one === tag ? null : one)} />
          ))}
        </div>
      )}
      {matching.length === 0 ? (
        <EmptyState icon={FolderOpen} description={t("canvas.sidePanel.noAssets")} className="flex-1" />
      ) : (
        <div className="min-h-0 flex-1 overflow-y-auto pr-1.5 pb-4 pl-4 [scrollbar-gutter:stable]">
          {ASSET_KINDS.map((kind) => (
            <KindGroup key={kind} kind={kind} assets={matching.filter((asset) => asset.kind === kind)} />
          ))}
        </div>
      )}
    </section>
  );
}

/**
 * The look of a chosen chip hangs on aria-pressed through its class names, so the attribute
 * carries both the state for screen readers and the highlight.
 */
const TagChip = ({ label, isOn, onClick }: { label: string; isOn: boolean; onClick: () => void }) => (
  <button
    type="button"
    aria-pressed={isOn}
    onClick={onClick}
    className={cn(
      "h-6 max-w-full truncate rounded-full bg-item-hover px-2.5 text-(--canvas-muted) text-xs transition-colors hover:bg-item-active aria-pressed:bg-foreground aria-pressed:text-background",
      FOCUS_RING,
    )}
  >
    {label}
  </button>
);

function KindGroup({ kind, assets }: { kind: AssetKind; assets: readonly AssetLibraryEntry[] }) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(true);
  // This has to stay below the hooks, which must run in each render. A group that a search empties
  // stays mounted, so it is still folded when its assets return. If nothing matches in any kind,
  // the whole list is unmounted and the groups start open again.
  if (assets.length === 0) return null;
  return (
    <section aria-label={t(`assets.kinds.${kind}`)}>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className={cn(
          "sticky top-0 z-10 flex h-8 w-full items-center gap-1 bg-card font-medium text-[13px] aria-expanded:[&>svg]:rotate-90",
          FOCUS_RING,
        )}
      >
        <ChevronRight className="-ml-1 size-4 text-(--canvas-muted) transition-transform" aria-hidden />
        {t(`assets.kinds.${kind}`)}
        <span className="ml-0.5 font-normal text-(--canvas-muted) tabular-nums">{assets.length}</span>
      </button>
      {isOpen && (
        <ul className="grid grid-cols-2 gap-x-2.5 gap-y-3 pb-4">
          {assets.map((asset) => (
            <AssetTile key={asset.id} asset={asset} />
          ))}
        </ul>
      )}
    </section>
  );
}
