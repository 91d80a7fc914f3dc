/*
 * Buttons for stepping the zoom in and out, with the current percentage between them, which resets
 * it when pressed. The zoom lives in the shared view, so changes by the wheel show here too.
 */
import { ZoomIn, ZoomOut } from "lucide-react";
import { useSyncExternalStore } from "react";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { MAX_ZOOM, MIN_ZOOM, type PictureViewStore, ZOOM_STEP } from "./view.ts";

export function ZoomControls({ view }: { view: PictureViewStore }) {
  const { t } = useTranslation();
  // Selecting just the number spares a render whenever the picture merely moves, though the store
  // notifies its listeners then as well.
  const zoom = useSyncExternalStore(view.subscribe, () => view.get().zoom);
  return (
    <div className="flex items-center">
      <IconButton
        icon={ZoomOut}
        label={t("canvas.editors.zoomOut")}
        disabled={zoom <= MIN_ZOOM}
        onClick={() => view.zoomBy(1 / ZOOM_STEP)}
      />
      <button
        type="button"
        className="h-7 w-12 rounded-[7px] text-center text-xs tabular-nums hover:bg-accent"
        onClick={view.resetZoom}
      >
        {Math.round(zoom * 100)}%
      </button>
      <IconButton
        icon={ZoomIn}
        label={t("canvas.editors.zoomIn")}
        disabled={zoom >= MAX_ZOOM}
        onClick={() => view.zoomBy(ZOOM_STEP)}
      />
    </div>
  );
}
