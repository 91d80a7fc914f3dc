/*
 * Shows a toolbar above the selected node and keeps it there while the camera or the board
 * changes. The board's state yields the id of the node that gets one. Its buttons come from the
 * shared tools and from the node's type, and for pictures a stored setting picks among the shared
 * ones. The position is written straight to the element's style, so moving the camera needs no
 * render. A dialog edits a draft of the setting, which takes effect when it is saved.
 */
import { Ellipsis, type LucideIcon } from "lucide-react";
import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { useNodeTypeRegistryVersion } from "../../../project/model/node-registry.ts";
import type { CanvasNode, Size } from "../../../types/canvas.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { afterDoubleClick } from "../../../ui/controls/double-click.ts";
import { Tooltip } from "../../../ui/controls/tooltip.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import type { CanvasState } from "../../open/board.ts";
import { useCanvas, useCanvasState, useNode } from "../../open/canvas-context.ts";
import { wasPressedIn } from "../../open/gestures/press.ts";
import { TOOLBAR_EDGE as EDGE, TOOLBAR_HEIGHT as HEIGHT, toolbarGap } from "../../open/view/reveal-panel.ts";
import { extensionItems } from "./extension-items.ts";
import { QuickToolsDialog } from "./quick-tools-dialog.tsx";
import { loadQuickToolsSetting, type QuickToolsSetting, saveQuickToolsSetting } from "./quick-tools-setting.ts";
import { isPicture, toolbarItems } from "./toolbar-items.ts";

/**
 * The place of the canvas's own controls, in its upper right corner. A picture's tools have no gaps: so they fit beside
 * it in a window of 1280 pixels with the agent's panel open.
 */
const CORNER: Size = { width: 270, height: 60 };

/** The only selected node, unless a gesture or an open part of it needs the place. */
function toolbarNodeId(state: CanvasState): string | null {
  // Returns the id and not the node, so the answer stays equal while the node itself changes.
  const { selectedNodeIds, draggingNode, resizingNode, imageSettingsOpen, referenceTargetId } = state;
  if (selectedNodeIds.size !== 1 || draggingNode || resizingNode || imageSettingsOpen || referenceTargetId) return null;
  const [id = null] = selectedNodeIds;
  return id && !state.expandedBatchNodeIds.has(id) ? id : null;
}

/** Within the limits as far as they leave room. */
const between = (low: number, value: number, high: number) => Math.max(low, Math.min(value, high));

/** Keeps the toolbar above its node without a render, in reach for as long as the node is in view. */
function useNodePlace(bar: RefObject<HTMLElement | null>, nodeId: string) {
  const { board, camera } = useCanvas();
  useLayoutEffect(() => {
    const element = bar.current;
    if (!element) return;
    // Kept from the last measurement, so following the camera doesn't have to read the width from
    // the layout each time.
    let half = element.offsetWidth / 2;
    const place = () => {
      const node = board.node(nodeId);
      if (!node) return;
      const { x, y, k } = camera.get();
      const view = camera.surface();
      // From board to screen: the camera's offset plus the position times the zoom. With x 100, a
      // node at 50 and a zoom of 2, the left edge is at 200, and a width of 300 puts the right
      // edge at 800.
      const [left, top] = [x + node.position.x * k, y + node.position.y * k];
      const [right, bottom] = [left + node.width * k, top + node.height * k];
      const isInView = right > 0 && bottom > 0 && left < view.width && top < view.height;
      // Hidden by visibility, which keeps the element's width measurable.
      element.style.visibility = isInView ? "" : "hidden";
      if (!isInView) return;
      // Whether the toolbar and its margins fit next to the corner controls: a view 1280 wide
      // leaves them 1010.
      const fitsBeside = 2 * (half + EDGE) <= view.width - CORNER.width;
      // The highest place allowed for the toolbar's lower edge. A bar too wide for the space
      // beside the corner has to start below it, 60 down.
      const highest = HEIGHT + (fitsBeside ? EDGE : CORNER.height);
      // The lower edge stands a gap above the node. For a node whose top is out of view it stops
      // at the limit, so the toolbar then covers part of the node.
      const lower = between(highest, top - toolbarGap(k), view.height - EDGE);
      // The corner's width counts only while the toolbar's upper edge is above 60. Further down it
      // may use the whole width.
      const taken = lower - HEIGHT < CORNER.height ? CORNER.width : 0;
      // In a view too narrow for both limits the lower one wins, which keeps the toolbar's left
      // end in reach.
      const middle = between(half + EDGE, (left + right) / 2, view.width - taken - half - EDGE);
      // The first shift puts the element's corner on the point, the second moves it back by half
      // its width and its full height, so the point becomes the middle of its lower edge.
      element.style.transform = `translate(${middle}px,${lower}px) translate(-50%,-100%)`;
    };
    const resized = new ResizeObserver(() => {
      // The width changes with the buttons and their labels, and the new half is needed before
      // placing.
      half = element.offsetWidth / 2;
      place();
    });
    resized.observe(element);
    // Placed before the browser paints, so the toolbar doesn't flash in the view's corner.
    place();
    // Collects the functions that end each subscription. The wait for the double click below joins
    // them, so the cleanup ends that too.
    const stop = [camera.subscribe(place), board.onContent(place)];
    // At the upper edge it covers its node: the second press of a double click would delete it.
    if (wasPressedIn(element.getBoundingClientRect())) {
      element.style.pointerEvents = "none";
      stop.push(afterDoubleClick(() => element.style.removeProperty("pointer-events")));
    }
    return () => {
      resized.disconnect();
      for (const end of stop) end();
    };
  }, [bar, nodeId, board, camera]);
}

export interface NodeToolbarButtonProps {
  icon: LucideIcon | ReactNode;
  title: string;
  label?: string;
  active?: boolean;
  danger?: boolean;
  /**
   * Can't be false: either the attribute is written to the button or it is absent.
   */
  once?: true;
  onClick: () => void;
}

/**
 * An icon component is a function or a forwarded one, an object with "render". An element already
 * created, as the type's own items pass, has no such key and is drawn as it is.
 */
const isComponent = (icon: LucideIcon | ReactNode): icon is LucideIcon =>
  typeof icon === "function" || (typeof icon === "object" && icon !== null && "render" in icon);

function NodeToolbarButton({ icon: Icon, title, label, active, danger, once, onClick }: NodeToolbarButtonProps) {
  return (
    <Tooltip text={title} delay={200}>
      <button
        type="button"
        aria-label={title}
        aria-pressed={active}
        data-once={once}
        className={cn(
          "flex h-9 shrink-0 items-center gap-1.5 whitespace-nowrap rounded-[10px] px-2.5 text-[13px] outline-none hover:bg-(--canvas-hover) focus-visible:ring-2 focus-visible:ring-ring aria-pressed:bg-(--canvas-active)",
          danger && "text-danger",
        )}
        onClick={onClick}
      >
        {isComponent(Icon) ? <Icon className="size-4" aria-hidden /> : <span aria-hidden>{Icon}</span>}
        {label}
      </button>
    </Tooltip>
  );
}

function ToolbarOf({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const bar = useRef<HTMLDivElement>(null);
  // Passed as a function, so the stored setting is read on mount and not at each render.
  const [setting, setSetting] = useState(loadQuickToolsSetting);
  // Null while the dialog is closed. Otherwise it holds the edits apart from the setting in use,
  // so cancelling just drops it.
  const [draft, setDraft] = useState<QuickToolsSetting | null>(null);
  useNodePlace(bar, node.id);
  // The result isn't used. The subscription renders the toolbar again when the registry's version
  // changes, so a type registered later can add its buttons.
  useNodeTypeRegistryVersion((state) => state.version);

  const all = toolbarItems(canvas, node);
  const isChosen = isPicture(node);
  // Filtering keeps the order of the tools, whatever the order in the setting.
  const items = isChosen ? all.filter(({ id }) => setting.ids.includes(id)) : all;
  // Labels can be switched off for image nodes alone.
  const showsLabels = node.type !== "image" || setting.showLabels;
  return (
    <>
      <div
        ref={bar}
        role="toolbar"
        aria-label={node.title || t("canvas.node.untitled")}
        data-scope="canvas"
        data-canvas-shortcuts
        // With labels it can be wider than the window, and most wheels turn one way only.
        onWheel={({ deltaX, deltaY, currentTarget, defaultPrevented }) =>
          defaultPrevented || currentTarget.scrollBy(deltaX ? 0 : deltaY, 0)
        }
        className="absolute top-0 left-0 z-20 flex h-12 max-w-[calc(100%-24px-var(--resources-width,0px))] items-center overflow-x-auto rounded-2xl border border-(--canvas-border) bg-(--canvas-surface) px-1.5 text-(--canvas-text) shadow-menu [scrollbar-width:none]"
      >
        {items.map(({ title, label, ...item }) => (
          <NodeToolbarButton key={item.id} {...item} title={t(title)} label={showsLabels ? t(label) : undefined} />
        ))}
        {extensionItems(canvas, node).map((item) => (
          <NodeToolbarButton key={item.id} {...item} />
        ))}
        {isChosen && (
          <span className="-mr-1.5 sticky -right-1.5 bg-(--canvas-surface) pr-1.5">
            <NodeToolbarButton
              icon={Ellipsis}
              title={t("canvas.imageTools.configure")}
              label={showsLabels ? t("canvas.imageTools.more") : undefined}
              active={draft !== null}
              onClick={() => setDraft(setting)}
            />
          </span>
        )}
      </div>
      {draft && (
        <QuickToolsDialog
          tools={all.filter(({ id }) => id !== "retry")}
          setting={draft}
          onChange={setDraft}
          onCancel={() => setDraft(null)}
          onSave={() => {
            saveQuickToolsSetting(draft);
            // Puts the saved choice into use here as well, since storage isn't read again while
            // the toolbar stays mounted.
            setSetting(draft);
            setDraft(null);
          }}
        />
      )}
    </>
  );
}

/** What can be done with the selected node, above it. */
export function NodeToolbar() {
  const id = useCanvasState(toolbarNodeId);
  // Hooks have to run in every render, so a missing id is replaced by an empty one instead of
  // skipping the call.
  const node = useNode(id ?? "");
  // The key mounts a new toolbar for another node, so an open draft or a measured width doesn't
  // pass from one to the next.
  return node ? <ToolbarOf key={node.id} node={node} /> : null;
}
