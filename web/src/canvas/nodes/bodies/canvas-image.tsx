import { ImageOff } from "lucide-react";
import { useState } from "react";
import { useAssetUrl } from "../../../project/media/use-asset-url.ts";
import type { NodeMetadata } from "../../../types/canvas.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { copyEdge } from "../../open/view/image-copies.ts";
import { useCopy } from "../../open/view/use-copy.ts";
import { useRestingZoom } from "../use-resting-zoom.ts";
import { Face } from "./face.tsx";

export type Medium = Pick<
  NodeMetadata,
  "content" | "assetRef" | "storageKey" | "naturalWidth" | "naturalHeight" | "mimeType"
>;

/** An address that works, also for a medium that is known by its key alone. */
export const useMediumUrl = ({ assetRef, storageKey, content }: Medium) =>
  useAssetUrl(assetRef ?? (storageKey ? { backend: "indexeddb", storageKey } : undefined), content);

/** The same, and whether what lies there can be shown at all. */
export function useShownMedium(medium: Medium) {
  const { url, status } = useMediumUrl(medium);
  const [broken, setBroken] = useState<string | null>(null);
  const isBroken = Boolean(url) && broken === url;
  return {
    // While the reference is being read, the address can be one that ended with an earlier page.
    url: isBroken ? "" : url,
    isMissing: status === "missing" || (isBroken && status === "ready"),
    onError: () => setBroken(url),
  };
}

export function MissingFile() {
  const { t } = useTranslation();
  return (
    <Face icon={ImageOff} className="node-missing">
      {t("canvas.fileNode.unavailable")}
    </Face>
  );
}

const MOVING = ["image/gif", "image/apng"];

/** The address of a copy that is large enough for the size at which the picture is shown. */
function useSizedUrl(url: string, { naturalWidth = 0, naturalHeight = 0, mimeType = "" }: Medium, shownEdge: number) {
  const zoom = useRestingZoom();
  const isStill = !MOVING.includes(mimeType);
  const edge =
    url && isStill ? copyEdge(shownEdge * zoom * devicePixelRatio, Math.max(naturalWidth, naturalHeight)) : null;
  return useCopy(url, { width: naturalWidth, height: naturalHeight }, edge);
}

interface CanvasImageProps {
  medium: Medium;
  title: string;
  /** The longer side of its box, in the world. */
  edge: number;
  /** Fills the box exactly instead of fitting into it. */
  isStretched?: boolean;
}

export function CanvasImage({ medium, title, edge, isStretched = false }: CanvasImageProps) {
  const { url, isMissing, onError } = useShownMedium(medium);
  const shown = useSizedUrl(url, medium, edge);
  if (isMissing) return <MissingFile />;
  // Until there is something to see, the picture's place: a board that opens must not look empty.
  if (!shown) return <div className="size-full bg-(--node-faint)" />;
  return (
    <img
      src={shown}
      alt={title}
      title={title}
      draggable={false}
      decoding="async"
      className={cn("size-full", isStretched ? "object-fill" : "object-contain")}
      onError={onError}
    />
  );
}
