import { Component, memo, type ReactNode, useCallback, useSyncExternalStore } from "react";
import { useCanvas } from "../open/canvas-context.ts";
import type { NodeFrameComponent } from "../open/contract.ts";

/** A node that fails to draw leaves an empty frame, and the rest of the canvas as it is. */
class FrameBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };
  static getDerivedStateFromError() {
    return { failed: true };
  }
  override render() {
    if (!this.state.failed) return this.props.children;
    return <div className="size-full rounded-xl border border-danger/60 bg-(--node-fill)" />;
  }
}

const FrameSlot = memo(function FrameSlot({ id, Frame }: { id: string; Frame: NodeFrameComponent }) {
  const { frames } = useCanvas();
  const attach = useCallback(
    (element: HTMLDivElement | null) => (element ? frames.attach(id, element) : undefined),
    [frames, id],
  );
  return (
    <div ref={attach} className="canvas-node" data-node-id={id}>
      <FrameBoundary>
        <Frame nodeId={id} />
      </FrameBoundary>
    </div>
  );
});

/** The nodes near the view. Renders only when that set changes. */
export function NodeFrames({ Frame }: { Frame: NodeFrameComponent }) {
  const { frames } = useCanvas();
  const ids = useSyncExternalStore(frames.subscribe, frames.frames);
  return (
    <div className="canvas-frames">
      {ids.map((id) => (
        <FrameSlot key={id} id={id} Frame={Frame} />
      ))}
    </div>
  );
}
