import { useCallback, useState } from "react";
import { assetRefKey } from "../../../project/media/use-asset-url.ts";
import type { CanvasNode, Size } from "../../../types/canvas.ts";
import { type Medium, useShownMedium } from "../../nodes/bodies/canvas-image.tsx";
import { coarserCopy } from "../../open/view/image-copies.ts";

/** The picture that an editor works on. */
export interface EditorPicture {
  /** Stays the same while the address changes: what the user has done to the picture belongs to this. */
  key: string;
  /** Empty until the file was found. */
  url: string;
  /** A small copy to look at until the picture itself is decoded. */
  copy: string | undefined;
  /** None until it is known. */
  size: Size | null;
  /** The file is gone, or holds no picture. */
  isMissing: boolean;
  /** Told by whoever shows the picture. */
  onLoad(size: Size): void;
  onError(): void;
}

const LARGEST_COPY = 4096;

const keyOf = ({ assetRef, storageKey, content = "" }: Medium): string =>
  assetRef ? assetRefKey(assetRef) : (storageKey ?? content);

const sizeOf = ({ naturalWidth: width, naturalHeight: height }: Medium): Size | null =>
  width && height ? { width, height } : null;

export function useEditorPicture({ metadata }: Pick<CanvasNode, "metadata">): EditorPicture {
  const key = keyOf(metadata);
  const { url, isMissing, onError } = useShownMedium(metadata);
  const [loaded, setLoaded] = useState<{ key: string; size: Size } | null>(null);
  const onLoad = useCallback((size: Size) => setLoaded({ key, size }), [key]);
  return {
    key,
    url,
    copy: coarserCopy(url, LARGEST_COPY),
    // What the record says is good enough to begin with; the loaded picture knows better.
    size: loaded?.key === key ? loaded.size : sizeOf(metadata),
    isMissing,
    onLoad,
    onError,
  };
}
