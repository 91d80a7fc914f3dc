import { useEffect, useState } from "react";
import { loadImageMeta } from "../../../project/media/media-meta.ts";
import { assetRefKey } from "../../../project/media/use-asset-url.ts";
import type { CanvasNode, Size } from "../../../types/canvas.ts";
import { measureImage } from "../../images/image-work.ts";
import { type Medium, useMediumUrl } from "../../nodes/bodies/canvas-image.tsx";

/** The picture that an editor works on. */
export interface EditorPicture {
  /** Stays the same while the address changes: what the user has done to the picture belongs to this. */
  key: string;
  /** Empty until the file was found. */
  url: string;
  /** None until it is known. */
  size: Size | null;
  /** The file is gone, or holds no picture. */
  isMissing: boolean;
}

const keyOf = ({ assetRef, storageKey, content = "" }: Medium): string =>
  assetRef ? assetRefKey(assetRef) : (storageKey ?? content);

const recordedSize = ({ naturalWidth: width, naturalHeight: height }: Medium): Size | null =>
  width && height ? { width, height } : null;

/** Of the file as it is now. What a worker can't read, the page may. */
const measure = async (url: string): Promise<Size | null> =>
  fetch(url)
    .then((response) => response.blob())
    .then(measureImage)
    .catch(() => loadImageMeta(url));

export function useEditorPicture({ metadata }: Pick<CanvasNode, "metadata">): EditorPicture {
  const key = keyOf(metadata);
  const { url, status } = useMediumUrl(metadata);
  const [measured, setMeasured] = useState<{ of: string; size: Size | null } | null>(null);
  useEffect(() => {
    // Until then the address can be one that ended with an earlier page.
    if (status !== "ready" || !url) return;
    let isCurrent = true;
    void measure(url).then((size) => isCurrent && setMeasured({ of: url, size }));
    return () => {
      isCurrent = false;
    };
  }, [url, status]);
  const current = measured?.of === url ? measured : undefined;
  return {
    key,
    url,
    // The record is good enough to begin with; a file may have changed since.
    size: current?.size ?? recordedSize(metadata),
    isMissing: status === "missing" || current?.size === null,
  };
}
