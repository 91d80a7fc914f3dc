/*
 * Draws one canvas node: its box with the body inside, plus the handles, title, panel and veil
 * around it, each shown only when the node's view state asks for it. The node and its view come
 * from hooks keyed by the id; two helpers turn them into data attributes and a passive flag, so
 * appearance is left to the style sheet. Double clicks go the other way: they write an editor or
 * an edited text id to the board, and that state returns through the view to start editing.
 */
import { type MouseEvent, memo, useCallback } from "react";
import { getNodeTypeDefinition, useNodeTypeRegistryVersion } from "../../project/model/node-registry.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useCanvas, useNode, useNodeView, useZoom } from "../open/canvas-context.ts";
import type { NodeView, ReferenceSelectionState } from "../open/contract.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";
import { batchCount } from "../open/view/node-extent.ts";
import { ImageInfoLabel } from "./frame/image-info-label.tsx";
import { ConnectionHandles, ResizeHandles } from "./frame/node-handles.tsx";
import { NodePanel } from "./frame/node-panel.tsx";
import { NodeTitle } from "./frame/node-title.tsx";
import { NodeBody } from "./node-body.tsx";
import { createNodeContext } from "./node-context.ts";
import { canWriteText } from "./write-in-node.ts";
import "./nodes.css";

/**
 * An image, video or audio node without content is still a placeholder and counts as having no
 * media.
 */
const hasMedia = ({ type, metadata }: CanvasNode) =>
  (type === "image" || type === "video" || type === "audio") && Boolean(metadata.content);

/** How the frame looks, as attributes that the style sheet reads. */
function lookOf(node: CanvasNode, view: NodeView) {
  // Audio keeps its frame even with content, unless its definition asks for a transparent
  // background.
  const isBare =
    node.type === "group" ||
    (node.type !== "audio" && hasMedia(node)) ||
    getNodeTypeDefinition(node.type)?.transparentBackground;
  // React would write false on a data attribute as the text "false", which a presence selector
  // still matches, so falsy flags become undefined and the attribute is left out.
  return {
    "data-type": node.type,
    "data-bare": isBare || undefined,
    "data-faded": (node.type !== "group" && !hasMedia(node)) || undefined,
    "data-highlighted": view.isConnectionTarget || view.isSelected || view.isFocus || undefined,
    "data-related": view.isRelated || undefined,
    "data-drop-target": view.isGroupDropTarget || undefined,
    "data-reference": view.reference ?? undefined,
    "data-stack": batchCount(node) > 1 || undefined,
    "data-expanded": view.isBatchExpanded || undefined,
  };
}

/** Whether the pointer reaches the body of a node that can be switched between moving and working in it. */
function isInteractive(node: CanvasNode): boolean {
  const definition = getNodeTypeDefinition(node.type);
  // Only a type with a toggle, not forced interactive and already holding content, gets as far as
  // the stored flag. An empty node therefore always lets the pointer in.
  if (!definition?.interactionToggle || definition.forceInteractive?.(node) || !node.metadata.content) return true;
  return Boolean(node.metadata.interactive);
}

/** True when the double click was the node's own. */
function openNode(canvas: OpenCanvas, node: CanvasNode): boolean {
  const definition = getNodeTypeDefinition(node.type);
  // A handler from the definition wins over the built-in cases below, and its result decides
  // whether the event is consumed.
  if (definition?.onDoubleClick) return definition.onDoubleClick(createNodeContext(canvas, node));
  if (node.type === "image" && node.metadata.content) {
    canvas.board.set({ editor: { kind: "preview", nodeId: node.id } });
    return true;
  }
  // An image without content also ends here, so its double click passes on. A text node claims the
  // click even when it cannot be written in.
  if (node.type !== "text") return false;
  if (canWriteText(node)) canvas.board.set({ editedTextId: node.id });
  return true;
}

function ReferenceVeil({ state }: { state: ReferenceSelectionState }) {
  const { t } = useTranslation();
  return (
    <div className="node-veil" data-state={state}>
      {state === "target" && <span>{t("canvas.references.selecting")}</span>}
      {state === "available" && <span>{t("canvas.references.choose")}</span>}
    </div>
  );
}

/** At least a pixel wide at every zoom: thinner dashes are as good as gone. */
function GroupLine() {
  // The width is in canvas units, which the zoom scales: at k = 0.25 it is 4 units, or 1 pixel on
  // screen; at k = 1 the minimum of 2 applies.
  const borderWidth = useZoom((k) => Math.max(2, Math.ceil(1 / k)));
  return <div className="node-line" style={{ borderWidth }} />;
}

/** Everything that a node shows around its body. */
export const NodeFrame = memo(function NodeFrame({ nodeId }: { nodeId: string }) {
  const canvas = useCanvas();
  const node = useNode(nodeId);
  const view = useNodeView(nodeId);
  // Clears the id only while it is still this node's, so a late call cannot end the editing of
  // another node that has since begun.
  const stopEditing = useCallback(
    () => canvas.board.set(({ editedTextId }) => (editedTextId === nodeId ? { editedTextId: null } : {})),
    [canvas, nodeId],
  );
  // The value is unused; the subscription redraws the frame when definitions change, since the
  // helpers above read them with plain calls that React cannot track.
  useNodeTypeRegistryVersion((state) => state.version);
  // This return has to stay below the hooks, whose order must be the same in every render.
  if (!node) return null;

  const { reference, isHovered, isSelected } = view;
  // Nobody can reach the handles of a node without hovering it, and each would cost every frame of a pan.
  const hasHandles = isHovered || isSelected || view.isConnecting;
  const onDoubleClick = (event: MouseEvent) => {
    // While references are being picked, the click is swallowed without opening the node.
    // Otherwise it stops here only if the node used it.
    if (reference || openNode(canvas, node)) event.stopPropagation();
  };
  // Handles, title and panel are siblings of the box, so double clicks on them do not reach its
  // handler. The veil for an available node waits for a hover; other reference states show it at
  // once.
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the canvas is worked on by gestures; its menus have the keys. */}
      <div className="node-box" {...lookOf(node, view)} onDoubleClick={onDoubleClick}>
        <div className="node-content" data-passive={!isInteractive(canvas.board.node(nodeId) ?? node) || undefined}>
          <NodeBody
            node={node}
            isExpanded={view.isBatchExpanded}
            isEditing={view.isEdited && canWriteText(node)}
            onStopEditing={stopEditing}
          />
        </div>
        {node.type === "image" && node.metadata.content && <ImageInfoLabel node={node} />}
        {node.type === "group" && <GroupLine />}
        {reference && (reference !== "available" || isHovered) && <ReferenceVeil state={reference} />}
      </div>
      {!reference && (
        <>
          {(isHovered || view.isFocus) && <ResizeHandles nodeId={nodeId} />}
          {hasHandles && <ConnectionHandles node={node} />}
          <NodeTitle nodeId={nodeId} title={node.title} isShown={isHovered || isSelected} />
        </>
      )}
      {view.isPanelOpen && <NodePanel node={node} />}
    </>
  );
});
