import { ImageOff } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "../../../app/i18n/runtime.ts";
import { cn } from "../../../app/ui/cn.ts";
import type { AssetRef } from "../../../types/media.ts";
import { useAssetUrl } from "../../media/use-asset-url.ts";
import { Face } from "./face.tsx";

export interface Medium {
  content?: string;
  assetRef?: AssetRef;
  storageKey?: string;
}

/** An address that works, also for a medium that is known by its key alone. */
export const useMediumUrl = ({ assetRef, storageKey, content }: Medium) =>
  useAssetUrl(assetRef ?? (storageKey ? { backend: "indexeddb", storageKey } : undefined), content);

export function MissingFile() {
  const { t } = useTranslation();
  return (
    <Face icon={ImageOff} className="node-missing">
      {t("canvas.fileNode.unavailable")}
    </Face>
  );
}

interface CanvasImageProps {
  medium: Medium;
  title: string;
  /** Fills the box exactly instead of fitting into it. */
  isStretched?: boolean;
}

export function CanvasImage({ medium, title, isStretched = false }: CanvasImageProps) {
  const { url, status } = useMediumUrl(medium);
  const [broken, setBroken] = useState<string | null>(null);
  // While the reference is being read, the address can be one that ended with an earlier page.
  if (status === "missing" || (broken === url && status === "ready")) return <MissingFile />;
  if (broken === url || !url) return null;
  return (
    <img
      src={url}
      alt={title}
      title={title}
      draggable={false}
      decoding="async"
      className={cn("size-full", isStretched ? "object-fill" : "object-contain")}
      onError={() => setBroken(url)}
    />
  );
}
