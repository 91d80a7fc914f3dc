import { type CSSProperties, type ReactNode, useEffect, useState } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { lazyPart } from "../../ui/shared/lazy-part.tsx";
import { PANEL_WIDTH, useResourcesPanelStore } from "./panel-store.ts";

const ResourcesPanel = lazyPart(() => import("./resources-panel.tsx"));

const SLIDE_MS = 280;

/** What stands over the canvas makes room by this variable. */
export const useRoomForResources = (): CSSProperties =>
  ({
    "--resources-width": useResourcesPanelStore(({ panelOpen }) => (panelOpen ? `${PANEL_WIDTH}px` : "0px")),
  }) as CSSProperties;

/** The right edge of the canvas, where the panel slides in and out. Its content is there only while it can be seen. */
export function ResourcesSide(): ReactNode {
  const panelOpen = useResourcesPanelStore((state) => state.panelOpen);
  const [isThere, setThere] = useState(panelOpen);
  if (panelOpen && !isThere) setThere(true);
  useEffect(() => {
    if (panelOpen) return;
    const timer = setTimeout(() => setThere(false), SLIDE_MS);
    return () => clearTimeout(timer);
  }, [panelOpen]);
  if (!isThere) return null;
  return (
    <div
      data-canvas-no-zoom
      data-scope="canvas"
      inert={!panelOpen}
      style={{ width: PANEL_WIDTH }}
      className={cn(
        "absolute inset-y-0 right-0 z-30 border-(--canvas-border) border-l bg-card transition-transform duration-280 ease-(--ease-emphasis) starting:translate-x-full",
        !panelOpen && "translate-x-full",
      )}
    >
      <ResourcesPanel />
    </div>
  );
}
