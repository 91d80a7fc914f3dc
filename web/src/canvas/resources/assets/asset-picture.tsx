/*
 * Draws the picture of a saved asset: the start of a text, or a cover for an image or a video.
 * Texts go to their own component, because reading one from its file needs a hook. The others are
 * turned into the medium that Cover takes, with the icon of their kind as the fallback.
 */
import { FileText, Image, type LucideIcon, Video } from "lucide-react";
import { useEffect, useState } from "react";
import type { AssetLibraryEntry, TextEntry } from "../../../generation/library/asset-entry.ts";
import { getCanvasAssetBlob } from "../../../project/media/project-assets.ts";
import { assetRefKey } from "../../../project/media/use-asset-url.ts";
import type { Coverable } from "../../open/view/covers.ts";
import { Cover } from "../../surface/cover.tsx";
import type { AssetKind } from "./list-assets.ts";

export const KIND_ICONS: Readonly<Record<AssetKind, LucideIcon>> = { image: Image, video: Video, text: FileText };

/** More than a tile can show. */
const SHOWN_TEXT = 600;

/** The beginning of a saved text, read from its file when the library keeps it there. */
function useAssetText({ content, assetRef }: TextEntry["data"]): string {
  const [read, setRead] = useState("");
  // Empty when the text is held inline or there is no reference, and then nothing is read. As a
  // string it keeps the effect from running again for an equal but new reference object.
  const key = !content && assetRef ? assetRefKey(assetRef) : "";
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the reference.
  useEffect(() => {
    if (!key || !assetRef) return;
    // Cleared on unmount or when the key changes, so that a slow read can't put an old text over a
    // newer one.
    let isCurrent = true;
    // UTF-8 takes at most 4 bytes for a character, so the first 2400 bytes are enough for 600
    // characters without loading a long file. A missing blob ends as an empty text.
    void getCanvasAssetBlob(assetRef)
      .then((blob) => blob?.slice(0, 4 * SHOWN_TEXT).text())
      .then((text = "") => isCurrent && setRead(text.slice(0, SHOWN_TEXT)));
    return () => {
      isCurrent = false;
    };
  }, [key]);
  return content ? content.slice(0, SHOWN_TEXT) : read;
}

const mediumOf = (asset: Exclude<AssetLibraryEntry, TextEntry>): Coverable => {
  const { storageKey, assetRef } = asset.data;
  // An entry with a storage key but no reference gets one for IndexedDB.
  const ref = assetRef ?? (storageKey ? { backend: "indexeddb" as const, storageKey } : undefined);
  // A video with a cover is shown as an image. Its reference is then left out, since it points to
  // the film and not to the cover.
  return asset.kind === "image"
    ? { kind: "image", assetRef: ref, url: asset.coverUrl || asset.data.dataUrl }
    : {
        kind: asset.coverUrl ? "image" : "video",
        assetRef: asset.coverUrl ? undefined : ref,
        url: asset.coverUrl || asset.data.url,
      };
};

const TextPicture = ({ data }: TextEntry) => (
  <p className="size-full overflow-hidden whitespace-pre-wrap break-words p-2.5 text-(--canvas-muted) text-[11px] leading-4">
    {useAssetText(data)}
  </p>
);

/** What a saved asset looks like, filling its box. Its file is read when this is shown. */
export function AssetPicture({ asset }: { asset: AssetLibraryEntry }) {
  if (asset.kind === "text") return <TextPicture {...asset} />;
  const Icon = KIND_ICONS[asset.kind];
  const fallback = (
    <span className="flex size-full items-center justify-center text-(--canvas-muted)">
      <Icon className="size-5" aria-hidden />
    </span>
  );
  return <Cover medium={mediumOf(asset)} fallback={fallback} />;
}
