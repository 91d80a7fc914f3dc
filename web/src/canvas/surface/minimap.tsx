/*
 * Paints the nodes onto a small canvas element and lays a marker for the visible part over it. The
 * two are kept apart: nodes and theme colours repaint the picture, while camera changes only move
 * the marker through its style, without a React render. Presses take the opposite path, from map
 * to world to a new camera position, and the marker then follows through the camera subscription.
 * One mapping joins all three.
 */
import { type PointerEvent, useLayoutEffect, useMemo, useRef } from "react";
import { getNodeTypeDefinition } from "../../project/model/node-registry.ts";
import { CANVAS_THEME_PALETTE } from "../../ui/theme/canvas-palette.ts";
import { useThemeStore } from "../../ui/theme/theme-store.ts";
import { useCanvas, useCanvasState } from "../open/canvas-context.ts";
import { nodeRect } from "../open/view/node-extent.ts";
import { fromMinimap, MINIMAP, minimapMapping, toMinimap } from "./minimap-mapping.ts";

/** All nodes in small with the visible part marked; a press moves the view there. */
export function Minimap() {
  const { camera } = useCanvas();
  const nodes = useCanvasState((state) => state.nodes);
  const { node: colours, toolbar } = CANVAS_THEME_PALETTE[useThemeStore((state) => state.theme)];
  // Depends on the nodes and not on the camera, so the map stands still under the pointer while a
  // press is dragged over it.
  const mapping = useMemo(() => minimapMapping(nodes), [nodes]);
  const picture = useRef<HTMLCanvasElement>(null);
  const view = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const canvas = picture.current;
    const context = canvas?.getContext("2d");
    if (!canvas || !context) return;
    // Setting the size also clears the canvas and resets its transform, so the scale below never
    // adds up over repeated paints. At a pixel ratio of 2 the canvas has 480 by 320 pixels, yet
    // drawing still uses 240 by 160.
    canvas.width = MINIMAP.width * devicePixelRatio;
    canvas.height = MINIMAP.height * devicePixelRatio;
    context.scale(devicePixelRatio, devicePixelRatio);
    context.globalAlpha = 0.8;
    for (const node of nodes) {
      const { x, y, width, height } = toMinimap(mapping, nodeRect(node));
      context.fillStyle = getNodeTypeDefinition(node.type)?.minimapColor ?? colours.muted;
      // At least 2 pixels a side, or small nodes on a wide board would vanish.
      context.fillRect(x, y, Math.max(width, 2), Math.max(height, 2));
    }
  }, [nodes, mapping, colours]);

  useLayoutEffect(() => {
    const follow = () => {
      const element = view.current;
      if (!element) return;
      const { x, y, width, height } = toMinimap(mapping, camera.visible());
      element.style.translate = `${x}px ${y}px`;
      element.style.width = `${Math.max(width, 4)}px`;
      element.style.height = `${Math.max(height, 4)}px`;
    };
    // Places the marker at once, without waiting for the camera to move; the subscription's return
    // value is the effect's cleanup.
    follow();
    return camera.subscribe(follow);
  }, [camera, mapping]);

  const lookAt = ({ currentTarget, clientX, clientY }: PointerEvent) => {
    const box = currentTarget.getBoundingClientRect();
    const world = fromMinimap(mapping, { x: clientX - box.left, y: clientY - box.top });
    const { width, height } = camera.surface();
    const { k } = camera.get();
    // Puts the world point in the middle of the surface and keeps the zoom. For a surface of 1000
    // by 800, k = 1 and the point (400, 550), the camera gets x = 500 - 400 = 100 and y = 400 -
    // 550 = -150.
    camera.set({ x: width / 2 - world.x * k, y: height / 2 - world.y * k, k });
  };
  return (
    <div
      data-slot="minimap"
      data-canvas-shortcuts
      className="absolute top-18 right-[calc(24px+var(--resources-width,0px))] z-10 cursor-crosshair touch-none overflow-hidden rounded-xl border shadow-menu transition-[right] duration-(--duration-slow)"
      style={{ ...MINIMAP, background: toolbar.panel, borderColor: toolbar.border, boxSizing: "content-box" }}
      onPointerDown={(event) => {
        event.preventDefault();
        // The capture keeps moves coming when the pointer leaves the map, and it is also the sign
        // by which the move handler knows a press that began here.
        event.currentTarget.setPointerCapture(event.pointerId);
        lookAt(event);
      }}
      // A node that is dragged past the map moves no view.
      onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && lookAt(event)}
    >
      <canvas ref={picture} className="size-full" />
      <div
        ref={view}
        className="absolute top-0 left-0 border"
        style={{ borderColor: colours.activeStroke, background: `${colours.activeStroke}18` }}
      />
    </div>
  );
}
