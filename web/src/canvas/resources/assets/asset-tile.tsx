/*
 * Draws one square of the asset library, with its title below and buttons to insert or remove it.
 * The outer tile is cheap and memoised by its asset; pictures, canvas access and buttons are in an
 * inner component that is mounted once the tile comes near the view. Inserting goes to the open
 * canvas, removing goes through a confirmation to the library.
 */
import { Film, Plus, Trash2 } from "lucide-react";
import { memo, useRef, useState } from "react";
import type { AssetLibraryEntry } from "../../../generation/library/asset-entry.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { insertAsset } from "../../open/actions/insert-asset.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import { AssetPicture } from "./asset-picture.tsx";
import { askAndRemoveAsset } from "./change-library.ts";
import { useNearView } from "./use-near-view.ts";

const TOOL = "bg-(--canvas-surface) shadow-menu hover:bg-(--canvas-hover)";

/** One saved asset. What it shows and offers is drawn when it comes near the view. */
export const AssetTile = memo(function AssetTile({ asset }: { asset: AssetLibraryEntry }) {
  // The observer watches the list item, which is there from the first render. Its square box and
  // title keep their size while the content is missing, so nothing shifts when the content is
  // drawn.
  const tile = useRef<HTMLLIElement>(null);
  const isNear = useNearView(tile);
  return (
    <li ref={tile} title={asset.title} className="group min-w-0">
      <div className="relative aspect-square overflow-hidden rounded-xl border border-(--canvas-border) bg-item-hover">
        {isNear && <TileContent asset={asset} />}
      </div>
      <p className="mt-1 truncate px-0.5 text-xs leading-4">{asset.title}</p>
    </li>
  );
});

/**
 * Reading the asset's file starts with the mounting of this component, so a tile that was never
 * near the view costs no read.
 */
function TileContent({ asset }: { asset: AssetLibraryEntry }) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  // Shows the button as loading and keeps the tools visible during the insertion, even when the
  // pointer has left the tile.
  const [isInserting, setInserting] = useState(false);
  const insert = async () => {
    setInserting(true);
    await insertAsset(canvas, asset);
    setInserting(false);
  };
  return (
    <>
      <AssetPicture asset={asset} />
      {asset.kind === "video" && (
        <Film className="absolute bottom-1.5 left-1.5 size-5 rounded-md bg-black/55 p-1 text-white" aria-hidden />
      )}
      <div
        className={cn(
          "absolute top-1.5 right-1.5 flex gap-1 opacity-0 transition-opacity focus-within:opacity-100 group-hover:opacity-100",
          isInserting && "opacity-100",
        )}
      >
        <IconButton
          icon={Plus}
          label={t("canvas.sidePanel.inserted")}
          loading={isInserting}
          // What it puts on the canvas is selected there, to be written about or deleted.
          data-canvas-shortcuts
          className={TOOL}
          onClick={() => void insert()}
        />
        <IconButton
          icon={Trash2}
          label={t("canvas.sidePanel.removeAsset")}
          className={TOOL}
          onClick={() => void askAndRemoveAsset(asset)}
        />
      </div>
    </>
  );
}
