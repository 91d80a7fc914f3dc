/*
 * Ties the parts of the agent's canvas together and builds the tools of each session on them.
 * Tools read what the page told last through told, and change the canvas through emit, which
 * checks provider options, sends the operations and gives back the page's receipts. The listener,
 * the sender and the library are shared by the sessions; a session's scope picks the canvas, and
 * its id addresses the envelopes.
 */
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { AGENT } from "#lib/desktop/agent.ts";
import type { AgentAttachmentImport } from "#lib/desktop/agent-canvas.ts";
import type { LibraryAssetStore } from "../../assets/library-store.ts";
import { pushTo } from "../../channels.ts";
import type { HostContext } from "../../context.ts";
import type { AgentCanvas, SessionRuntimeState } from "../types.ts";
import { reportGenerations } from "./generation-status.ts";
import { requestCanvasImage } from "./images.ts";
import { createAgentLibrary } from "./library.ts";
import { sendOperations } from "./operations.ts";
import { withSoundOptions } from "./provider-options.ts";
import { listenToPage } from "./told.ts";
import { buildCanvasTools } from "./tools/build.ts";
import type { SessionFiles } from "./tools/files.ts";

/** The agent's hands on the canvas. The page keeps the canvas: the host knows what it was told, and asks for the rest. */
export async function startAgentCanvas(
  host: Pick<HostContext, "door" | "shell" | "windows">,
  library: LibraryAssetStore,
  filesOf?: (state: SessionRuntimeState) => SessionFiles,
): Promise<AgentCanvas & { stop(): void }> {
  const page = listenToPage(host);
  const send = pushTo(host.windows.recipients, AGENT.onSessionEvent);
  const operations = sendOperations(host, send);
  const { told } = page;
  const agentLibrary = createAgentLibrary(library, host.shell.fetch, host.shell.userDataDir);

  // Reads the tasks and the snapshot anew at each call, so a wait that asks repeatedly sees
  // progress.
  const report = ({ scope: { canvasId } }: SessionRuntimeState, nodeIds?: readonly string[], limit?: number) =>
    reportGenerations({ canvasId, tasks: told.tasks, snapshot: told.snapshot(canvasId), nodeIds, limit });

  return {
    waitStatus: (state) => async (nodeIds) => ({ ok: true, entries: report(state, nodeIds) }),
    tools: (state, session): ToolDefinition[] =>
      buildCanvasTools({
        // A function and not a value: the tools outlive many snapshots and have to see the one of
        // the moment.
        snapshot: () => told.snapshot(state.scope.canvasId),
        selectedWhenAsked: () => state.selectedWhenAsked,
        told,
        // The options are checked first. If one is refused, emit fails and the page gets none of
        // the list, so no part of it is applied.
        emit: async (ops) => operations.emit(state, await withSoundOptions(ops)),
        generations: (nodeIds, limit) => report(state, nodeIds, limit),
        readImage: async (request, signal) => {
          // The user may have changed to a model without eyes since the tool was offered.
          if (!session()?.model?.input.includes("image")) throw new Error("agent_image_input_unavailable");
          return requestCanvasImage(host, { scope: state.scope, ...request }, signal);
        },
        library: agentLibrary,
        files: filesOf?.(state),
        importFile(attachment) {
          const payload: AgentAttachmentImport = { type: "attachment_import", attachment };
          // Unlike operations this has no request id and no receipt: the tool learns nothing of
          // how the import went.
          send({ sessionId: state.sessionId, kind: "attachment_import", payload });
        },
      }),
    nodes: ({ scope }) => told.snapshot(scope.canvasId).nodes,
    // Takes the handlers of both parts off the door.
    stop() {
      page.stop();
      operations.stop();
    },
  };
}
