/*
 * Turns a table of picture tools into toolbar items for one node. A tool either opens an editor,
 * by setting it on the board with the node's id, or runs an action on the canvas. quickToolItems
 * walks the ids in their fixed order, leaves out tools whose editor isn't there, and binds the
 * rest to the node.
 */
import {
  Copy,
  Crop,
  Eye,
  Grid2x2,
  ImageUp,
  Lock,
  LockOpen,
  type LucideIcon,
  Maximize2,
  Orbit,
  Paintbrush,
  ScanText,
  Sparkles,
} from "lucide-react";
import type { CanvasNode } from "../../../types/canvas.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import { type MessageKey, translate } from "../../../ui/i18n/runtime.ts";
import { copyText } from "../../../ui/shared/copy-text.ts";
import { toggleFreeResize } from "../../open/actions/change-node.ts";
import { requestUpload } from "../../open/actions/import-into-node.ts";
import { reversePrompt } from "../../open/actions/prompt-nodes.ts";
import type { CanvasEditor } from "../../open/board.ts";
import { useEditors } from "../../open/features.ts";
import type { OpenCanvas } from "../../open/open-canvas.ts";
import { QUICK_TOOL_IDS, type QuickToolId } from "./quick-tools-setting.ts";
import type { ToolbarItem } from "./toolbar-item.ts";

/**
 * Each entry of the table sets either editor or run, and that choice decides what a click does.
 */
interface QuickTool {
  icon: LucideIcon;
  label: MessageKey;
  title: MessageKey;
  /** The editor that it opens; without it the tool isn't there. */
  editor?: CanvasEditor["kind"];
  run?(canvas: OpenCanvas, node: CanvasNode): void;
}

function copyPrompt(node: CanvasNode): void {
  // A prompt of mere spaces counts as none and gets the warning.
  const prompt = node.metadata.prompt?.trim();
  if (prompt) void copyText(prompt, translate("common.promptCopied"));
  else notify("warning", translate("canvas.nodeToolbar.noPrompt"));
}

/**
 * Keyed by QuickToolId, so an id added to the list doesn't compile until it has an entry here. The
 * order of the entries has no effect on the toolbar.
 */
const TOOLS: Record<QuickToolId, QuickTool> = {
  copyPrompt: {
    icon: Copy,
    label: "canvas.imageTools.copyPrompt",
    title: "canvas.imageTools.copyPromptTitle",
    run: (_, node) => copyPrompt(node),
  },
  reversePrompt: {
    icon: ScanText,
    label: "canvas.imageTools.reversePrompt",
    title: "canvas.imageTools.reversePromptTitle",
    run: (canvas, { id }) => reversePrompt(canvas, id),
  },
  replace: {
    icon: ImageUp,
    label: "canvas.imageTools.replace",
    title: "canvas.imageTools.replace",
    run: (canvas, { id }) => void requestUpload(canvas, id),
  },
  resize: {
    icon: Lock,
    label: "canvas.imageTools.locked",
    title: "canvas.imageTools.freeTitle",
    // The entry describes the locked state; UNLOCKED takes its place while the node resizes
    // freely.
    run: ({ board }, { id }) => toggleFreeResize(board, id),
  },
  maskEdit: {
    icon: Paintbrush,
    label: "canvas.imageTools.mask",
    title: "canvas.imageTools.maskTitle",
    editor: "mask",
  },
  crop: { icon: Crop, label: "canvas.imageTools.crop", title: "canvas.imageTools.cropTitle", editor: "crop" },
  split: { icon: Grid2x2, label: "canvas.imageTools.split", title: "canvas.imageTools.splitTitle", editor: "split" },
  upscale: {
    icon: Maximize2,
    label: "canvas.imageTools.upscale",
    title: "canvas.imageTools.upscaleTitle",
    editor: "upscale",
  },
  superResolve: {
    icon: Sparkles,
    label: "canvas.imageTools.superResolve",
    title: "canvas.imageTools.superResolveTitle",
    editor: "super-resolution",
  },
  angle: { icon: Orbit, label: "canvas.imageTools.angle", title: "canvas.imageTools.angleTitle", editor: "angle" },
  view: {
    icon: Eye,
    label: "canvas.imageTools.view",
    title: "canvas.imageTools.viewTitle",
    // Sets its editor through run and not through the editor field, so this tool is there without
    // a look into the store of editors.
    run: ({ board }, { id }) => board.set({ editor: { kind: "preview", nodeId: id } }),
  },
};
const UNLOCKED = {
  icon: LockOpen,
  label: "canvas.imageTools.free",
  title: "canvas.imageTools.lockTitle",
  active: true,
} as const;

/** What can be done with a picture, in the order of the toolbar. */
export const quickToolItems = (canvas: OpenCanvas, node: CanvasNode): ToolbarItem[] =>
  QUICK_TOOL_IDS.flatMap((id) => {
    // Takes out editor and run, so that what is spread into the item is icon, label and title
    // alone.
    const { editor, run, ...tool } = TOOLS[id];
    // Read once and without a subscription: the list holds for the moment of the call, and an
    // editor that registers later shows up when the items are built again.
    if (editor && !useEditors.getState()[editor]) return [];
    const onClick = () => {
      if (editor) canvas.board.set({ editor: { kind: editor, nodeId: node.id } });
      run?.(canvas, node);
    };
    // UNLOCKED has to come after the tool to override its icon, label and title. For other tools,
    // or without freeResize, the spread adds nothing.
    return { id, ...tool, ...(id === "resize" && node.metadata.freeResize && UNLOCKED), onClick };
  });
