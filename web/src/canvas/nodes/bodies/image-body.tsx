/*
 * Draws a picture node and, where one generation made several, the stack around it. ImageBody puts
 * the primary picture on the node's face, and an open stack adds an ImageCard for each of the
 * others. On the face as on the cards, an item without content shows its state instead, and a
 * failed one offers retry and delete. The buttons pass the node's id or the node, together with
 * the item's id, so that an action is aimed at one picture of the stack.
 */
import { CopyPlus, Download, Image, Star, Trash2 } from "lucide-react";
import type { CanvasNode, ImageItem } from "../../../types/canvas.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { downloadItem } from "../../open/actions/download.ts";
import { deleteItem, duplicateItem, setPrimaryItem } from "../../open/actions/stack-items.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import { primaryOf } from "../stack-grid.ts";
import { CanvasImage } from "./canvas-image.tsx";
import { Face, NodeButton } from "./face.tsx";
import { RetryButton } from "./retry-button.tsx";
import { StackCard, StackGhosts, StackToggle } from "./stack-frame.tsx";
import { ImageItemState } from "./status-bodies.tsx";

export function EmptyImageBody() {
  const { t } = useTranslation();
  return <Face icon={Image}>{t("canvas.node.emptyImage")}</Face>;
}

function FailedItemActions({ node, item }: { node: CanvasNode; item: ImageItem }) {
  const { t } = useTranslation();
  const { board } = useCanvas();
  return (
    <div className="flex gap-1">
      <RetryButton node={node} itemId={item.id} />
      <NodeButton
        icon={Trash2}
        title={t("common.delete")}
        aria-label={t("common.delete")}
        onClick={() => deleteItem(board, node.id, item.id)}
      />
    </div>
  );
}

function ImageCard({ node, item }: { node: CanvasNode; item: ImageItem }) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  // An item that has no picture shows how it stands. Retry and delete appear for an error alone,
  // so an item in another state has no buttons here.
  if (!item.content) {
    return (
      <>
        <ImageItemState item={item} />
        {item.status === "error" && (
          <div className="absolute top-2 right-2 z-10">
            <FailedItemActions node={node} item={item} />
          </div>
        )}
      </>
    );
  }
  // The node's longer side is the edge from which CanvasImage picks a copy: for a node of 400 by
  // 300 that is 400, which at a zoom of 0.5 and two device pixels per CSS pixel asks for 400
  // pixels.
  return (
    <>
      <CanvasImage medium={item} title={node.title} edge={Math.max(node.width, node.height)} />
      <div className="absolute inset-x-2 top-2 z-10 flex flex-wrap gap-1 [&>button]:px-1.5">
        <NodeButton data-once icon={Download} onClick={() => void downloadItem(node, item.id)}>
          {t("common.download")}
        </NodeButton>
        <NodeButton data-once icon={CopyPlus} onClick={() => duplicateItem(canvas, node.id, item.id)}>
          {t("canvas.node.createCopy")}
        </NodeButton>
        <NodeButton data-once icon={Star} onClick={() => setPrimaryItem(canvas.board, node.id, item.id)}>
          {t("canvas.node.setPrimary")}
        </NodeButton>
      </div>
    </>
  );
}

/** A picture, with the others that the same generation made. */
export function ImageBody({ node, isExpanded }: { node: CanvasNode; isExpanded: boolean }) {
  const { t } = useTranslation();
  const { board } = useCanvas();
  const { images = [], primaryImageId, content, freeResize } = node.metadata;
  // A list with a single picture is no stack: it gets no ghosts, toggle or cards.
  const isStack = images.length > 1;
  // A stack is drawn even when the node has no content, because its items have states of their own
  // to show.
  if (!content && !isStack) return <EmptyImageBody />;
  const primary = primaryOf(images, primaryImageId);
  // The primary picture goes first. If it has no content, the node's own is shown, and should that
  // primary have failed, its retry and delete lie over the node's picture. Only when both are
  // empty does the face show the item's state.
  const shown = primary?.content ? primary : node.metadata;
  // The cards leave out the primary, which is on the face already. In an open stack of 4 they get
  // the indexes 0 to 2, while the count they are given stays 4. A double click opens the preview
  // only for an item with content.
  return (
    <>
      {isStack && <StackGhosts count={images.length} isExpanded={isExpanded} />}
      <div className={cn("node-face", isStack && !shown.content && "bg-(--node-fill)")}>
        {shown.content ? (
          <CanvasImage
            medium={shown}
            title={node.title}
            edge={Math.max(node.width, node.height)}
            isStretched={freeResize}
          />
        ) : (
          primary && <ImageItemState item={primary} />
        )}
      </div>
      {/* On a narrow picture the count takes a line of its own. */}
      {primary && (
        <div className="pointer-events-none absolute inset-x-2 top-2 z-10 flex flex-wrap gap-1">
          {primary.status === "error" && <FailedItemActions node={node} item={primary} />}
          {primary.content && (
            <NodeButton
              data-once
              icon={Download}
              className="node-on-hover"
              onClick={() => void downloadItem(node, primary.id)}
            >
              {t("common.download")}
            </NodeButton>
          )}
          {isStack && (
            <StackToggle
              nodeId={node.id}
              isExpanded={isExpanded}
              label={t(isExpanded ? "canvas.node.batchExpanded" : "canvas.node.batchCollapsed")}
              className="ml-auto"
            >
              {t("canvas.controls.images", { count: images.length })}
            </StackToggle>
          )}
        </div>
      )}
      {isStack &&
        isExpanded &&
        images
          .filter((item) => item !== primary)
          .map((item, index) => (
            <StackCard
              key={item.id}
              node={node}
              index={index}
              count={images.length}
              onDoubleClick={() =>
                item.content && board.set({ editor: { kind: "preview", nodeId: node.id, itemId: item.id } })
              }
            >
              <ImageCard node={node} item={item} />
            </StackCard>
          ))}
    </>
  );
}
