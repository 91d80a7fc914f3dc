/*
 * Keeps one agent controller for the whole page and has it serve the canvas whose id the calling
 * component passes in. The canvas bridge is asked for only once the controller calls placeFiles or
 * tellCanvas.
 */
import { useEffect, useState } from "react";
import { loadCanvasBridge } from "../canvas-bridge/serve-canvases.ts";
import type { AgentController } from "./contract.ts";
import { createAgentController, type ServingController } from "./create-controller.ts";

/**
 * Outside the hook, so it outlives unmounting and later callers share it.
 */
let controller: ServingController | undefined;

/** Shows the conversations of a canvas in the panel. Only where the desktop program's bridge is. */
export function useAgentController(canvasId: string): AgentController {
  const [serving] = useState(() => {
    if (!controller) {
      if (!window.lumavane) throw new Error("missing_desktop_bridge");
      const { agent } = window.lumavane;
      controller = createAgentController({
        agent,
        placeFiles: async (id, files) => (await loadCanvasBridge(agent)).placeFiles(id, files),
        tellCanvas: async (id, askedAt) => (await loadCanvasBridge(agent)).tellCanvas(id, askedAt),
      });
    }
    return controller;
  });
  // Whatever serve returns is the effect's cleanup: it runs before another canvas is served and on
  // unmount.
  useEffect(() => serving.serve(canvasId), [serving, canvasId]);
  return serving;
}
