/*
 * Renders the element on which the canvas is worked, with a grid behind it and a world layer that
 * holds lines, distant nodes, frames and overlays. One layout effect measures the element, makes
 * sure there is work in view, and then connects camera, board and gesture listeners directly to
 * the DOM. From then on, camera changes rewrite the transform and the grid without React. React's
 * own handlers pass on presses and menus, and turn double clicks and dropped files into world
 * positions.
 */
import { type DragEvent, type MouseEvent, type ReactNode, useLayoutEffect, useMemo, useRef } from "react";
import { boundingBoxOf, rectOf } from "../../project/ops/node-placement.ts";
import type { Point } from "../../types/canvas.ts";
import { CANVAS_THEME_PALETTE } from "../../ui/theme/canvas-palette.ts";
import { useThemeStore } from "../../ui/theme/theme-store.ts";
import { useCanvas } from "../open/canvas-context.ts";
import type { NodeFrameComponent } from "../open/contract.ts";
import { openContextMenu } from "../open/gestures/context-menu.ts";
import { listenToDoubleClicks } from "../open/gestures/double-click.ts";
import { listenToFrames, listenToPlayers } from "../open/gestures/frame-focus.ts";
import { listenToHover } from "../open/gestures/hover.ts";
import { OWN_INPUT, pressSurface } from "../open/gestures/press.ts";
import { listenToWheel } from "../open/gestures/wheel.ts";
import { panelKeeper, revealOpenedPanels } from "../open/view/reveal-panel.ts";
import { createConnectionLayer } from "./connection-layer.ts";
import { drawGrid } from "./grid.ts";
import { NodeFrames } from "./node-frames.tsx";
import { paletteVariables } from "./palette-variables.ts";
import { BoxSelection, ConnectionDragPreview } from "./surface-overlays.tsx";
import "./surface.css";

export interface CanvasSurfaceProps {
  Frame: NodeFrameComponent;
  /**
   * Called with at least one file; the point is in world coordinates, not in those of the window.
   */
  onDropFiles: (files: File[], at: Point) => void;
  /** What stands in the world, above the nodes. */
  children?: ReactNode;
}

/** Text that is dragged into a prompt is the field's own affair. */
const isTextForField = ({ target, dataTransfer }: DragEvent) =>
  !dataTransfer.types.includes("Files") &&
  target instanceof Element &&
  target.closest("input,textarea,[contenteditable]") !== null;

/** The unbounded surface. The camera moves it with one transform, without a render. */
export function CanvasSurface({ Frame, onDropFiles, children }: CanvasSurfaceProps) {
  const canvas = useCanvas();
  const { board, camera, frames, derived, held } = canvas;
  const theme = useThemeStore((state) => state.theme);
  const palette = useMemo(() => paletteVariables(CANVAS_THEME_PALETTE[theme]), [theme]);
  const surface = useRef<HTMLDivElement>(null);
  const grid = useRef<SVGSVGElement>(null);
  const world = useRef<HTMLDivElement>(null);
  const lines = useRef<SVGSVGElement>(null);
  const far = useRef<HTMLDivElement>(null);

  // Runs before the first paint, so the world is not seen untransformed. The palette is not a
  // dependency: a change of theme must not tear down the listeners.
  useLayoutEffect(() => {
    const [root, gridLayer, layer, svg, farLayer] = [surface, grid, world, lines, far].map((ref) => ref.current);
    if (!(root && gridLayer && layer && svg && farLayer)) return;
    // The place in the window matters as well as the size, because pointer positions are given
    // relative to the window.
    const measure = () => {
      const { x, y, width, height } = root.getBoundingClientRect();
      camera.place({ x, y, width, height });
    };
    // A world point p is drawn at p * k plus the offset of the view: with x = 100 and k = 0.5,
    // world 400 lies at 300 in the surface.
    const draw = () => {
      const view = camera.get();
      (layer as HTMLElement).style.transform = `translate(${view.x}px,${view.y}px) scale(${view.k})`;
      drawGrid(gridLayer as SVGSVGElement, board.getState().backgroundMode, view, camera.surface());
    };
    // A held key or button can put another tool in force for a while. The second attribute is
    // present just while that tool differs from the chosen one.
    const showTool = () => {
      const { tool } = board.getState();
      const now = held.effectiveTool(tool);
      root.setAttribute("data-tool", now);
      root.toggleAttribute("data-tool-held", now !== tool);
    };
    // Has to come first: the visible area, which the next check asks for, depends on the measured
    // size.
    measure();
    // From a larger window, or after an undo, the view may lie where nothing is: the work would seem to be gone.
    const work = boundingBoxOf(board.getState().nodes.map(rectOf));
    // An empty board has no bounding box and keeps its view.
    if (work && frames.find(camera.visible()).size === 0) camera.flyTo(camera.viewOf(work), 0);
    // Drawn by hand, since the camera is not subscribed to yet and the flight above would go
    // unseen.
    draw();
    showTool();
    const panel = panelKeeper(canvas);
    // The camera gets its new size before the panel is told, so that the panel is placed by the
    // current window.
    const resized = new ResizeObserver(() => {
      measure();
      panel.resized();
    });
    resized.observe(root);
    // Each entry is a function that ends what it started. Whatever is added here must return one,
    // as strict mode runs the effect, its cleanup and the effect again.
    const stop = [
      panel.stop,
      camera.subscribe(draw),
      frames.mount(farLayer as HTMLElement),
      createConnectionLayer(board, camera, frames, derived).mount(svg as unknown as SVGSVGElement),
      listenToWheel(root as HTMLElement, camera),
      listenToHover(root as HTMLElement, canvas),
      listenToFrames(canvas),
      listenToPlayers(canvas),
      listenToDoubleClicks(root),
      held.listen(showTool),
      revealOpenedPanels(canvas),
      board.subscribe((state, before) => {
        if (state.tool !== before.tool) showTool();
        if (state.backgroundMode !== before.backgroundMode) draw();
      }),
    ];
    return () => {
      resized.disconnect();
      for (const end of stop) end();
    };
  }, [canvas, camera, board, frames, derived, held]);

  // React also passes up events from portals, whose elements lie outside the surface in the DOM;
  // the check with contains keeps those out, and the selector leaves out inputs, nodes and lines.
  const onDoubleClick = ({ target, currentTarget, clientX, clientY }: MouseEvent) => {
    const isCanvas =
      target instanceof Element &&
      currentTarget.contains(target) &&
      !target.closest(`${OWN_INPUT},[data-node-id],[data-connection-id]`);
    if (!isCanvas || board.getState().referenceTargetId) return;
    // The create menu takes the place of an open context menu and keeps a world position, which
    // stays right when the view moves.
    board.set({ contextMenu: null, createMenuPosition: camera.toWorld({ x: clientX, y: clientY }) });
  };
  const onDragOver = (event: DragEvent) => {
    // Without this the browser would not allow a drop here at all.
    if (!isTextForField(event)) event.preventDefault();
  };
  const onDrop = (event: DragEvent) => {
    if (isTextForField(event)) return;
    // Keeps the browser from opening the dropped file in place of the page. A drop without files
    // is swallowed too, and then nothing follows.
    event.preventDefault();
    const files = [...event.dataTransfer.files];
    if (files.length > 0) onDropFiles(files, camera.toWorld({ x: event.clientX, y: event.clientY }));
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the canvas is worked on by gestures; its menus have the keys.
    <div
      ref={surface}
      className="canvas-surface"
      data-canvas-shortcuts
      data-scope="canvas"
      style={palette}
      onPointerDown={(event) => pressSurface(canvas, event)}
      onDoubleClick={onDoubleClick}
      onContextMenu={(event) => openContextMenu(canvas, event)}
      onDragOver={onDragOver}
      onDrop={onDrop}
    >
      <svg ref={grid} className="canvas-grid" aria-hidden="true">
        <path />
      </svg>
      <div ref={world} className="canvas-world">
        <svg ref={lines} className="canvas-lines" aria-hidden="true" />
        <ConnectionDragPreview />
        <div ref={far} className="canvas-far" />
        <NodeFrames Frame={Frame} />
        <BoxSelection />
        {children}
      </div>
    </div>
  );
}
