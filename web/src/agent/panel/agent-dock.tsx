/*
 * Lays out the agent's panel at the left or right of a canvas and lets the user drag its width.
 * Open state and width live in the panel store, the side in the config; only the drag itself is
 * local. ResizeEdge writes the width to the store during a drag, and AgentDock renders from it.
 */
import { lazy, type PointerEvent, type Ref, Suspense, useRef, useState } from "react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useAgentPanelStore } from "../state/panel-store.ts";

/**
 * lazy wants a module with a default export, so the named one is wrapped as such.
 */
const AgentPanel = lazy(async () => ({ default: (await import("./agent-panel.tsx")).AgentPanel }));

/** Where the agent's panel stands beside a canvas. The panel is loaded when it is first open, and stays then. */
export function AgentDock({ canvasId, ref }: { canvasId: string; ref?: Ref<HTMLDivElement> }) {
  const { open, width } = useAgentPanelStore();
  const side = useAiConfigStore((state) => state.config.chatPanelSide);
  const [isResizing, setIsResizing] = useState(false);
  const [wasOpen, setWasOpen] = useState(open);
  // Setting state while rendering is allowed here because the condition turns false at once.
  // Nothing sets it back, so a closed panel stays mounted and keeps its local state.
  if (open && !wasOpen) setWasOpen(true);
  // The address may name a canvas that isn't read yet, or is none.
  const isKnown = useProjectStore((state) => state.findCanvas(canvasId) !== null);
  // The outer box shrinks to 0 while the inner one keeps its full width, so the content is clipped
  // and not reflowed. The extra pixel is for the border. Transitions are off during a drag, or the
  // edge would trail the pointer.
  return (
    <aside
      ref={ref}
      inert={!open}
      data-slot="agent-dock"
      data-canvas-shortcuts-ignore
      style={{ width: open ? width + 1 : 0, order: side === "left" ? 0 : 1 }}
      className={cn(
        "relative z-70 shrink-0 overflow-clip transition-[width,opacity] duration-500 ease-emphasis",
        !open && "opacity-0",
        isResizing && "transition-none",
      )}
    >
      <div
        style={{ width: width + 1 }}
        className={cn(
          "absolute inset-y-0 border-border bg-background transition-transform duration-500 ease-emphasis",
          side === "right" ? "left-0 border-l" : "right-0 border-r",
          !open && (side === "right" ? "translate-x-7" : "-translate-x-7"),
        )}
      >
        {wasOpen && isKnown && (
          <Suspense>
            <AgentPanel canvasId={canvasId} />
          </Suspense>
        )}
        <ResizeEdge side={side} onResizing={setIsResizing} />
      </div>
    </aside>
  );
}

function ResizeEdge({ side, onResizing }: { side: "left" | "right"; onResizing: (isResizing: boolean) => void }) {
  const { t } = useTranslation();
  const start = useRef<{ x: number; width: number } | null>(null);
  // Serves both release and cancel. The width is kept once per drag, here, and not on each move.
  const end = () => {
    if (!start.current) return;
    start.current = null;
    onResizing(false);
    useAgentPanelStore.getState().keepWidth();
  };
  const move = ({ clientX }: PointerEvent) => {
    if (!start.current) return;
    const { x, width } = start.current;
    // Counted from where the drag began, so steps don't add up errors. From width 400 and x 1000,
    // a move to 950 gives 450 on the right side and 350 on the left.
    useAgentPanelStore.getState().resize(width + (side === "right" ? x - clientX : clientX - x));
  };
  return (
    <button
      type="button"
      aria-label={t("agent.panel.resize")}
      className={cn(
        "absolute inset-y-0 w-1.5 cursor-col-resize touch-none transition-colors hover:bg-item-active active:bg-item-active",
        side === "right" ? "left-0" : "right-0",
        FOCUS_RING,
      )}
      onPointerDown={(event) => {
        // With the pointer captured, moves and the release still arrive here after it has left the
        // narrow strip.
        event.currentTarget.setPointerCapture(event.pointerId);
        start.current = { x: event.clientX, width: useAgentPanelStore.getState().width };
        onResizing(true);
      }}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
    />
  );
}
