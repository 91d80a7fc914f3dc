/*
 * Builds the list of toolbar entries for a node from its type, content and status. Two generators
 * yield in the order of the toolbar, first what nodes share and then what belongs to the type; a
 * node with a picture gets the quick tools after them. The list describes the node that was passed
 * in, so it must be built again when that node changes.
 */
import {
  AArrowDown,
  AArrowUp,
  Bookmark,
  Download,
  Info,
  Pencil,
  RotateCcw,
  Settings2,
  Trash2,
  Upload,
  WandSparkles,
} from "lucide-react";
import { canRetryRemoteTask } from "../../../generation/tasks/node-task.ts";
import { useRemoteTaskStore } from "../../../generation/tasks/task-store.ts";
import { type CanvasNode, CanvasNodeType } from "../../../types/canvas.ts";
import type { MessageKey } from "../../../ui/i18n/runtime.ts";
import { retryNode } from "../../generation/retry.ts";
import { stepFontSize, togglePanel } from "../../open/actions/change-node.ts";
import { downloadNode } from "../../open/actions/download.ts";
import { requestUpload } from "../../open/actions/import-into-node.ts";
import { textToImage } from "../../open/actions/prompt-nodes.ts";
import { saveNodeToLibrary } from "../../open/actions/save-to-library.ts";
import { canvasHost } from "../../open/canvas-host.ts";
import { deleteNodes } from "../../open/gestures/delete-nodes.ts";
import type { OpenCanvas } from "../../open/open-canvas.ts";
import { quickToolItems } from "./quick-tools.ts";
import type { ToolbarItem } from "./toolbar-item.ts";

/**
 * Types that are missing here, such as text, get no download entry.
 */
const DOWNLOADS: Readonly<Record<string, MessageKey>> = {
  image: "canvas.nodeToolbar.downloadImage",
  video: "canvas.nodeToolbar.downloadVideo",
  audio: "canvas.nodeToolbar.downloadAudio",
};
/** Uploads of an empty node, and those that replace what it has. */
const UPLOADS: Readonly<Record<string, { id: string; empty: MessageKey; full?: MessageKey }>> = {
  image: { id: "uploadImage", empty: "canvas.nodeToolbar.uploadImage" },
  video: { id: "uploadVideo", empty: "canvas.nodeToolbar.uploadVideo", full: "canvas.nodeToolbar.replaceVideo" },
  audio: { id: "uploadAudio", empty: "canvas.nodeToolbar.uploadAudio", full: "canvas.nodeToolbar.replaceAudio" },
};

/**
 * An image node without content is no picture yet: it gets an upload entry in place of the quick
 * tools.
 */
export const isPicture = ({ type, metadata }: CanvasNode): boolean =>
  type === CanvasNodeType.Image && Boolean(metadata.content);

function* commonItems(canvas: OpenCanvas, node: CanvasNode): Generator<ToolbarItem> {
  const { id, type, metadata } = node;
  const { board } = canvas;
  yield {
    id: "info",
    title: "canvas.nodeToolbar.infoTitle",
    label: "canvas.nodeToolbar.info",
    icon: Info,
    onClick: () => board.set({ editor: { kind: "info", nodeId: id } }),
  };
  yield {
    id: "delete",
    title: "canvas.nodeToolbar.removeTitle",
    label: "common.delete",
    icon: Trash2,
    danger: true,
    onClick: () => deleteNodes(canvas, [id]),
  };
  if (metadata.status === "error") {
    // This changes just the wording, between fetching a result again and trying again; the click
    // calls retryNode in both cases.
    const isFetch = canRetryRemoteTask(node, useRemoteTaskStore.getState().tasks);
    yield {
      id: "retry",
      title: isFetch ? "canvas.remoteTask.retryResultHint" : "canvas.nodeToolbar.retryTitle",
      label: isFetch ? "canvas.remoteTask.retryResult" : "canvas.node.retry",
      icon: RotateCcw,
      onClick: () => void retryNode(canvasHost(canvas.canvasId), id),
    };
  }
  // A text can be saved even while it is empty, an image or a video needs content, and audio has
  // no such entry.
  if (type === "text" || ((type === "image" || type === "video") && metadata.content)) {
    yield {
      id: "saveAsset",
      title: "common.addToAssets",
      label: "canvas.nodeToolbar.saveAsset",
      icon: Bookmark,
      once: true,
      onClick: () => void saveNodeToLibrary(node),
    };
  }
  const download = DOWNLOADS[type];
  if (download && metadata.content) {
    // Gets the node as it was when the list was built, as saving to the library does, whereas most
    // other entries pass on the id.
    const onClick = () => void downloadNode(node);
    yield { id: "download", title: download, label: "common.download", icon: Download, once: true, onClick };
  }
}

function* typeItems(canvas: OpenCanvas, node: CanvasNode): Generator<ToolbarItem> {
  const { id, type, metadata } = node;
  const { board } = canvas;
  // Shared by the edit entry of a video and the entry of a config node: both open or close the
  // panel of the node.
  const onToggle = () => togglePanel(board, id);
  if (type === "video") {
    yield { id: "edit", title: "common.edit", label: "common.edit", icon: Pencil, onClick: onToggle };
  }
  if (type === "config") {
    const title = "canvas.configNode.title";
    yield { id: "config", title, label: title, icon: Settings2, onClick: onToggle };
  }
  if (type === "text") {
    yield {
      id: "generateImage",
      title: "canvas.node.generateImage",
      label: "canvas.node.generate",
      icon: WandSparkles,
      onClick: () => textToImage(canvas, id),
    };
    yield {
      id: "decreaseFont",
      title: "canvas.nodeToolbar.decreaseFont",
      label: "canvas.nodeToolbar.zoomOut",
      icon: AArrowDown,
      // The last argument is the direction of the step, -1 for smaller and 1 for larger.
      onClick: () => stepFontSize(board, id, -1),
    };
    yield {
      id: "increaseFont",
      title: "canvas.nodeToolbar.increaseFont",
      label: "canvas.nodeToolbar.zoomIn",
      icon: AArrowUp,
      onClick: () => stepFontSize(board, id, 1),
    };
  }
  const upload = UPLOADS[type];
  // With content the wording for replacing applies, without it the one for uploading. Images have
  // no "full" wording, so once they have content this entry goes away and the quick tool "replace"
  // does that work. A type that isn't in UPLOADS gives undefined and yields nothing.
  const title = metadata.content ? upload?.full : upload?.empty;
  if (upload && title) {
    yield { id: upload.id, title, label: title, icon: Upload, onClick: () => void requestUpload(canvas, id) };
  }
}

/** All that the toolbar can do with the node as it is now. */
export const toolbarItems = (canvas: OpenCanvas, node: CanvasNode): ToolbarItem[] => [
  ...commonItems(canvas, node),
  ...typeItems(canvas, node),
  ...(isPicture(node) ? quickToolItems(canvas, node) : []),
];
