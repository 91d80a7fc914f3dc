import type { AgentSessionEnvelope } from "../../lib/desktop/agent.ts";
import type { AgentBridge } from "../../lib/desktop/types.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { projectsRead } from "../../project/store/projects-read.ts";
import { busyCanvases, useAgentSessionsStore } from "../state/sessions-store.ts";
import type { CanvasBridge } from "./bridge.ts";

// The page loads this file at once, and the rest when the agent begins to work.

let bridge: Promise<CanvasBridge> | undefined;

export function loadCanvasBridge(agent: AgentBridge): Promise<CanvasBridge> {
  bridge ??= import("./bridge.ts").then(({ createCanvasBridge }) => createCanvasBridge(agent));
  return bridge;
}

/** Lends the page's canvases to the agent, wherever the user is. */
export function serveCanvases(agent: AgentBridge) {
  const withBridge = (act: (bridge: CanvasBridge) => unknown) =>
    void loadCanvasBridge(agent).then(act).catch(console.error);
  let busy = busyCanvases(useAgentSessionsStore.getState());
  const restScripts = (canvasIds: readonly string[]) => {
    if (canvasIds.length > 0) withBridge((loaded) => canvasIds.map(loaded.restScripts));
  };
  const stop = [
    agent.setCanvasImageReader(async (request) => (await import("./canvas-image.ts")).readCanvasImage(request)),
    useAgentSessionsStore.subscribe((state) => {
      const before = busy;
      busy = busyCanvases(state);
      if ([...busy].some((id) => !before.has(id))) withBridge((loaded) => loaded.follow());
      restScripts([...before].filter((id) => !busy.has(id)));
    }),
  ];
  return {
    routeOps: (envelope: AgentSessionEnvelope) => withBridge((loaded) => loaded.route(envelope)),
    /** An agent that ended with the program could not say so to its scripts. */
    async onListed(): Promise<void> {
      await projectsRead();
      const canvases = useProjectStore.getState().projects.flatMap((project) => project.canvases);
      const isWaiting = canvases.filter(({ nodes }) =>
        nodes.some(({ metadata }) => metadata.script?.output?.status === "generating"),
      );
      restScripts(isWaiting.map(({ id }) => id).filter((id) => !busy.has(id)));
    },
    stop(): void {
      for (const end of stop) end();
    },
  };
}
