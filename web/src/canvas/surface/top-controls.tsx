import type { ReactNode } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ViewportControls } from "./viewport-controls.tsx";

const IS_MAC = () => window.lumavane?.platform === "darwin";

/** The bar at the top right of the canvas. It makes room for the resources panel. */
export function TopControls({ children }: { children?: ReactNode }) {
  const { t } = useTranslation();
  return (
    <div
      role="toolbar"
      aria-label={t("canvas.topControls")}
      data-scope="canvas"
      className={cn(
        "absolute top-3 right-[calc(12px+var(--resources-width,0px))] z-10 flex select-none items-center gap-0.5 rounded-xl border border-(--canvas-border) bg-(--canvas-surface) p-1 shadow-menu transition-[right] duration-(--duration-slow)",
        IS_MAC() && "mt-1",
      )}
    >
      {/* What else is here opens something beside the canvas. */}
      <div data-canvas-shortcuts className="contents">
        <ViewportControls />
      </div>
      {children}
    </div>
  );
}
