import { applyAgentOps } from "../../canvas/agent/apply-agent-ops.ts";
import { importAttachment, placeFile } from "../../canvas/agent/import-attachment.ts";
import { noteRead } from "../../canvas/agent/users-text.ts";
import { canvasHost } from "../../canvas/open/canvas-host.ts";
import { fieldsOf, isText } from "../../lib/agent/plain.ts";
import type { AgentSessionEnvelope } from "../../lib/desktop/agent.ts";
import type { AgentAttachmentImport } from "../../lib/desktop/agent-canvas.ts";
import type { AgentBridge } from "../../lib/desktop/types.ts";
import { scriptOf, withScript } from "../../project/model/script-node.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasOpReceipt } from "../../types/canvas.ts";
import type { ScriptRecord } from "../../types/script.ts";
import { notify } from "../../ui/controls/notify.tsx";
import type { StoredFile } from "../controller/send-files.ts";
import { busyCanvases, useAgentSessionsStore } from "../state/sessions-store.ts";
import { createTeller } from "./teller.ts";

const PULSE_MS = 300;
const tellFailure = (error: Error) => notify("error", error.message);

/** Between the agent in the host and the canvases of this page. */
export function createCanvasBridge(agent: AgentBridge) {
  const teller = createTeller(agent);
  /** When the last prompt of each canvas was sent; none for one that came before this page. */
  const askedAt = new Map<string, number>();
  let isFollowing = false;
  let listing: Promise<unknown> | undefined;

  const sessionCanvas = (sessionId: string) =>
    useAgentSessionsStore.getState().sessions.find((session) => session.sessionId === sessionId)?.scope.canvasId;
  agent.onSessionEvent(({ sessionId, kind, payload }) => {
    const { type, toolName } = kind === "agent" ? (fieldsOf(payload) ?? {}) : {};
    if (type !== "tool_execution_end" || toolName !== "canvas_get_state") return;
    const canvasId = sessionCanvas(sessionId);
    const toldAt = canvasId && teller.toldAt(canvasId);
    if (toldAt) noteRead(canvasId, toldAt);
  });

  // When the connection breaks, the next time tells all of it.
  const tell = (canvasIds: Iterable<string>) => teller.tell(canvasIds).catch(teller.renewLists);

  async function canvasOf(sessionId: string): Promise<string | undefined> {
    if (sessionCanvas(sessionId)) return sessionCanvas(sessionId);
    listing ??= agent
      .listSessions()
      .then(useAgentSessionsStore.getState().setListed, () => undefined)
      .finally(() => {
        listing = undefined;
      });
    await listing;
    return sessionCanvas(sessionId);
  }

  async function answerOps(sessionId: string, ops: readonly unknown[]): Promise<CanvasOpReceipt[]> {
    const canvasId = await canvasOf(sessionId);
    if (canvasId === undefined) {
      const typeOf = (op: unknown) => [fieldsOf(op)?.type].find(isText) ?? "unknown";
      return ops.map((op, opIndex) => ({
        opIndex,
        opType: typeOf(op),
        status: "skipped",
        reason: "无法定位会话画布",
      }));
    }
    const receipts = await applyAgentOps(canvasId, ops, askedAt.get(canvasId) ?? 0);
    // The agent's next call looks at the canvas as it is now.
    await tell([canvasId]);
    return receipts;
  }

  /** Nobody would see what the agent goes on doing, and paying, for a canvas that was deleted. */
  async function stopOnDeleted(): Promise<void> {
    const { hydrated, findCanvas } = useProjectStore.getState();
    const working = useAgentSessionsStore.getState().sessions.filter((session) => session.hasUnfinishedOperation);
    const lost = hydrated ? working.filter(({ scope }) => !findCanvas(scope.canvasId)) : [];
    await Promise.all(lost.map(({ sessionId }) => agent.abort(sessionId).catch(() => undefined)));
  }

  return {
    /** Called before each prompt, with the time when the user sent it. */
    async tellCanvas(canvasId: string, since = performance.now()): Promise<void> {
      askedAt.set(canvasId, since);
      teller.renewLists();
      await tell([canvasId]);
    },

    /** The agent works with what stands on the canvas, so the files of a prompt come there too. */
    async placeFiles(canvasId: string, files: readonly StoredFile[]): Promise<void> {
      for (const { stored, ...file } of files) {
        await placeFile(canvasId, file, async () => stored).catch(tellFailure);
      }
    },

    /** Keeps telling for as long as the agent works somewhere, whatever the user looks at. */
    async follow(): Promise<void> {
      if (isFollowing) return;
      isFollowing = true;
      const busy = () => busyCanvases(useAgentSessionsStore.getState());
      while (busy().size > 0) {
        await tell(busy());
        await stopOnDeleted();
        await new Promise((resolve) => setTimeout(resolve, PULSE_MS));
      }
      isFollowing = false;
    },

    async route({ sessionId, kind, payload }: AgentSessionEnvelope): Promise<void> {
      const { ops, requestId, attachment } = fieldsOf(payload) ?? {};
      if (kind === "ops" && Array.isArray(ops)) {
        const receipts = await answerOps(sessionId, ops);
        if (isText(requestId)) await agent.sendOpsReceipts(sessionId, requestId, receipts);
      }
      if (kind === "attachment_import" && attachment) {
        const canvasId = await canvasOf(sessionId);
        if (canvasId === undefined) return;
        const file = attachment as AgentAttachmentImport["attachment"];
        await importAttachment(canvasId, file, () => agent.loadFile(sessionId, file.handle)).catch(tellFailure);
      }
    },

    /** No script goes on waiting for an agent that has ended without writing a shot. */
    restScripts(canvasId: string): void {
      const host = canvasHost(canvasId);
      const waiting = host.getNodes().filter((node) => scriptOf(node)?.output.status === "generating");
      const rest = ({ output, ...script }: ScriptRecord): ScriptRecord => ({
        ...script,
        output: { ...output, status: "idle" },
      });
      for (const { id } of waiting) host.setNodes((nodes) => withScript(nodes, id, rest));
    },
  };
}
export type CanvasBridge = ReturnType<typeof createCanvasBridge>;
