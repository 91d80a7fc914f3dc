import { memo } from "react";
import { useCanvas, useNode, useNodeView } from "../page/canvas-context.ts";

/** What a node looks like. */
export const NodeFrame = memo(function NodeFrame({ nodeId }: { nodeId: string }) {
  const { gestures } = useCanvas();
  const node = useNode(nodeId);
  const view = useNodeView(nodeId);
  if (!node) return null;
  const { content } = node.metadata;
  const showsHandles = view.isHovered || view.isSelected || view.isConnecting;
  return (
    <>
      {(view.isSelected || view.isHovered) && (
        <div className="absolute -top-7 left-3 max-w-full truncate text-(--node-label) text-sm">{node.title}</div>
      )}
      <div
        className="size-full overflow-hidden rounded-2xl border-2 bg-(--node-fill) text-(--node-text)"
        style={{ borderColor: view.isSelected || view.isFocus ? "var(--node-active-stroke)" : "var(--node-stroke)" }}
      >
        {node.type === "image" && content ? (
          <img src={content} alt={node.title} draggable={false} className="size-full object-cover" />
        ) : (
          <p className="p-4">{content || node.title}</p>
        )}
      </div>
      {showsHandles && node.type !== "group" && (
        <>
          <div
            className="absolute top-1/2 -left-6 flex size-12 -translate-y-1/2 cursor-crosshair items-center justify-center"
            onPointerDown={(event) => gestures.connect(event, nodeId, "target")}
          >
            <span className="size-3 rounded-full border-2 border-(--node-muted) bg-(--node-panel)" />
          </div>
          <div
            className="absolute top-1/2 -right-6 flex size-12 -translate-y-1/2 cursor-crosshair items-center justify-center"
            onPointerDown={(event) => gestures.connect(event, nodeId, "source")}
          >
            <span className="size-3 rounded-full border-2 border-(--node-muted) bg-(--node-panel)" />
          </div>
        </>
      )}
      {(["top-left", "top-right", "bottom-left", "bottom-right"] as const).map((corner) => (
        <div
          key={corner}
          className="absolute size-7"
          style={{
            [corner.startsWith("top") ? "top" : "bottom"]: -14,
            [corner.endsWith("left") ? "left" : "right"]: -14,
            cursor: corner === "top-left" || corner === "bottom-right" ? "nwse-resize" : "nesw-resize",
          }}
          onPointerDown={(event) => gestures.resize(event, nodeId, corner)}
        />
      ))}
    </>
  );
});
