/*
 * Draws the toolbar at the bottom of the canvas and turns its clicks into actions on the open
 * canvas. The current tool comes from the canvas state and the node types from the registry, so
 * the bar follows changes in both. Two menus share one way of adding a node: one for a fixed list
 * of types, the other for types that come from elsewhere, which appears only when there are some.
 * The bar itself holds no state.
 */
import { Hand, type LucideIcon, MousePointer2, Plus, Puzzle, Upload } from "lucide-react";
import type { ComponentProps } from "react";
import {
  BUILTIN_OWNER,
  getNodeTypeOwner,
  hasNodeType,
  listNodeTypeDefinitions,
  useNodeTypeRegistryVersion,
} from "../../project/model/node-registry.ts";
import { cn } from "../../ui/controls/cn.ts";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../ui/controls/dropdown-menu.tsx";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { Tooltip } from "../../ui/controls/tooltip.tsx";
import { type MessageKey, useTranslation } from "../../ui/i18n/runtime.ts";
import { addNode } from "../open/actions/add-node.ts";
import { requestUpload } from "../open/actions/import-into-node.ts";
import { useCanvas, useCanvasState } from "../open/canvas-context.ts";
import { chooseTool } from "../open/gestures/tool.ts";
import { openPluginManager } from "../open/plugin-manager.ts";
import { AddNodeMenu } from "./add-node-menu.tsx";

/**
 * The order here is the order in the menu. Types that aren't registered are left out when the menu
 * is drawn. Labels are kept as message keys and translated on render, so they follow the language.
 */
const OWN_TYPES: readonly { type: string; label: MessageKey }[] = [
  { type: "text", label: "canvas.toolbar.text" },
  { type: "image", label: "canvas.toolbar.image" },
  { type: "video", label: "canvas.toolbar.video" },
  { type: "script", label: "canvas.toolbar.script" },
  { type: "3d", label: "canvas.toolbar.model3d" },
  { type: "audio", label: "canvas.toolbar.audio" },
];

interface ToolbarButtonProps extends ComponentProps<"button"> {
  /**
   * Taken as a component and renamed to Icon below, because JSX reads a lowercase tag as an HTML
   * element.
   */
  icon: LucideIcon;
  label: string;
}

/**
 * The remaining props must reach the real button: the tooltip and the menu trigger wrap this
 * component and work through what they pass to their child. The style for aria-expanded, which
 * marks an open menu, depends on this too. Since the spread comes last, a caller can override type
 * and aria-label, while className is merged.
 */
const ToolbarButton = ({ icon: Icon, label, className, ...props }: ToolbarButtonProps) => (
  <button
    type="button"
    aria-label={label}
    className={cn(
      "flex size-8 shrink-0 items-center justify-center rounded-lg hover:bg-(--canvas-hover) disabled:opacity-35 aria-expanded:bg-(--canvas-active)",
      FOCUS_RING,
      className,
    )}
    {...props}
  >
    <Icon className="size-4" aria-hidden />
  </button>
);

/** The bar at the lower edge: the tool, new nodes, files. */
export function CanvasBottomToolbar() {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const tool = useCanvasState((state) => state.tool);
  // The value isn't used; the call subscribes the bar to the registry. Without it, types
  // registered or removed later would not show up until something else caused a render.
  useNodeTypeRegistryVersion((state) => state.version);
  const add = (type: string) => void addNode(canvas, type);
  // Keeps the types that are not built in. Only an explicit false in showInCreateMenu hides one; a
  // definition that leaves it out is listed. The title is shown as it stands, without translation.
  const extensions = listNodeTypeDefinitions()
    .filter(({ type, showInCreateMenu }) => getNodeTypeOwner(type) !== BUILTIN_OWNER && showInCreateMenu !== false)
    .map(({ type, title }) => ({ type, label: title }));
  // Icon, label and id tell the tool that is active now, not the one a click leads to. With
  // "select" active the button shows the pointer and a click chooses "pan"; with any other tool it
  // shows the hand and a click goes back to "select".
  const toolLabel = t(tool === "select" ? "canvas.toolbar.select" : "canvas.toolbar.pan");
  return (
    <div
      role="toolbar"
      aria-label={t("canvas.toolbar.add")}
      data-scope="canvas"
      data-canvas-shortcuts
      className="absolute bottom-5 left-[calc(50%-var(--resources-width,0px)/2)] z-10 flex h-12 max-w-[calc(100%-24px-var(--resources-width,0px))] -translate-x-1/2 items-center gap-1 overflow-x-auto rounded-2xl border border-(--canvas-border) bg-(--canvas-surface) px-2 text-(--canvas-text) shadow-menu transition-[left] duration-(--duration-slow) [scrollbar-width:none]"
    >
      <Tooltip text={toolLabel}>
        <ToolbarButton
          id={`tool-${tool}`}
          icon={tool === "select" ? MousePointer2 : Hand}
          label={toolLabel}
          onClick={() => chooseTool(canvas.board, tool === "select" ? "pan" : "select")}
        />
      </Tooltip>
      <span className="mx-1 h-5 w-px shrink-0 bg-(--canvas-border)" />
      <AddNodeMenu
        title={t("canvas.toolbar.add")}
        types={OWN_TYPES.filter(({ type }) => hasNodeType(type)).map(({ type, label }) => ({ type, label: t(label) }))}
        width={196}
        onAdd={add}
        footer={
          <>
            <DropdownMenuSeparator />
            <DropdownMenuItem className="gap-2.5" onSelect={openPluginManager}>
              <Puzzle className="size-4 text-muted-foreground" aria-hidden />
              {t("canvas.plugins.title")}
            </DropdownMenuItem>
          </>
        }
      >
        <ToolbarButton id="tool-add" icon={Plus} label={t("canvas.toolbar.add")} />
      </AddNodeMenu>
      {extensions.length > 0 && (
        <AddNodeMenu title={t("canvas.toolbar.extensions")} types={extensions} width={240} onAdd={add}>
          <ToolbarButton id="tool-extensions" icon={Puzzle} label={t("canvas.toolbar.extensions")} />
        </AddNodeMenu>
      )}
      <Tooltip text={t("canvas.toolbar.upload")}>
        <ToolbarButton
          id="tool-upload"
          icon={Upload}
          label={t("canvas.toolbar.upload")}
          onClick={() => void requestUpload(canvas)}
        />
      </Tooltip>
    </div>
  );
}
