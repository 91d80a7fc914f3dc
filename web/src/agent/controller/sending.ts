import { canvasHost } from "../../canvas/open/canvas-host.ts";
import { withMentionedNodes } from "../../lib/agent/prompt-lists.ts";
import type { AgentPromptInput, Outcome } from "../../lib/desktop/agent.ts";
import type { AgentBridge } from "../../lib/desktop/types.ts";
import { messageOf } from "../../lib/message-of.ts";
import { normalizeSkillCommand } from "../../lib/skills/commands.ts";
import { recordedWorkspace } from "../../project/media/project-folders.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { tellSkillSources } from "../skills/skills-store.ts";
import { useConversationStore } from "../state/conversation-store.ts";
import { useAgentPanelStore } from "../state/panel-store.ts";
import { useAgentSessionsStore } from "../state/sessions-store.ts";
import { transcriptChanges } from "../transcript/turns.ts";
import type { nameCanvas } from "./canvas-title.ts";
import type { OutgoingPrompt } from "./contract.ts";
import { failRun, log, measureFirstToken } from "./conversation.ts";
import { canvasPlace } from "./places.ts";
import type { SendFiles, StoredFile } from "./send-files.ts";

export interface SendingOptions {
  agent: AgentBridge;
  /** Awaited before each prompt, so that the host knows the canvas as it is then; with the time when it was sent. */
  tellCanvas?(canvasId: string, askedAt: number): Promise<void>;
  sendFiles: SendFiles;
  /** Brings the files of a prompt onto its canvas. */
  placeFiles?(canvasId: string, files: readonly StoredFile[]): Promise<void>;
  nameCanvas: typeof nameCanvas;
  /** The canvas in the panel. */
  served(): string | undefined;
  /** Settled when the panel shows what it is to show. */
  opened(): Promise<void>;
  pushModel(): Promise<void>;
  createSession(canvasId: string, title: string): Promise<string>;
}

interface Preparation {
  /** When the user sent the prompt. */
  since: number;
  /** What was selected then. */
  selectedNodeIds: readonly string[];
  stopped: boolean;
}

const { getState: conversation, setState: show } = useConversationStore;
const isWorking = (id: string) =>
  useAgentSessionsStore.getState().sessions.some((one) => one.sessionId === id && one.hasUnfinishedOperation);
/** Such a prompt says nothing about the canvas. */
const BARE_COMMAND = /^\/[\w-]+$/;

/** Prompts on their way to the host. Each belongs to the canvas and conversation on which it was sent. */
export function createSending(options: SendingOptions) {
  const { agent } = options;
  /** The one that the panel shows; another conversation in the panel has none. */
  let shown: Preparation | undefined;

  function deliver(sessionId: string, canvasId: string, input: AgentPromptInput, giveBack: () => void): void {
    const turn = conversation().transcript.at(-1)?.id;
    const mode = useAgentPanelStore.getState().approvalMode;
    agent.setApprovalMode(sessionId, mode).catch(() => undefined);
    // It answers when the run is over.
    const outcome = agent.prompt(sessionId, input);
    useProjectStore.getState().touchCanvas(canvasPlace(canvasId).projectId, canvasId);
    void outcome
      .catch((failure): Outcome | null => {
        // The agent works on without the line over which the answer was to come, and its events tell of the end.
        const isLost = (failure as { code?: string }).code === "host_connection_lost" && isWorking(sessionId);
        return isLost ? null : { ok: false, error: messageOf(failure) };
      })
      .then((result) => {
        if (!result) return;
        const { sessions, activeSessionId } = useAgentSessionsStore.getState();
        const last = conversation().transcript.at(-1);
        const isShown = activeSessionId === sessionId && last?.id === turn;
        if (result.ok) {
          if (isShown && conversation().phase === "running") show({ phase: "idle" });
          return;
        }
        // Closed by the user.
        if (!sessions.some((session) => session.sessionId === sessionId)) return;
        if (isShown) failRun(result.error);
        else log(translate("agent.pi.failed"), result.error);
        // What the host has stored needs no second copy.
        if (!isShown || !last?.prompt?.entryId) giveBack();
      });
  }

  async function prepare(
    canvasId: string,
    { text, attachments = [], mentions = [] }: OutgoingPrompt,
    preparation: Preparation,
    giveBack: () => void,
  ): Promise<boolean> {
    const sessionId = useAgentSessionsStore.getState().activeSessionId;
    await Promise.all([tellSkillSources(), options.pushModel()]);
    if (!BARE_COMMAND.test(text)) void options.nameCanvas(canvasId, text, attachments[0]?.name);
    const target = sessionId ?? (await options.createSession(canvasId, text.slice(0, 60)));
    const place = canvasPlace(canvasId);
    const files = await options.sendFiles(attachments, { ...place, canvasId });
    if (preparation.stopped) return false;
    await options.placeFiles?.(canvasId, files.stored);
    await options.tellCanvas?.(canvasId, preparation.since);
    if (preparation.stopped) return false;
    const prompt = text || translate("agent.eventMore.attachmentPrompt");
    if (useAgentSessionsStore.getState().activeSessionId === target) {
      measureFirstToken(preparation.since);
      show(({ transcript }) => ({
        transcript: transcriptChanges.openTurn(transcript, { text: prompt, attachments: files.shown }, Date.now()),
        phase: "running",
      }));
    }
    const { images, files: stored } = files;
    const { projectId } = place;
    const workspacePath = recordedWorkspace(projectId);
    const { selectedNodeIds } = preparation;
    const input = { text: withMentionedNodes(prompt, mentions), images, files: stored, selectedNodeIds };
    deliver(target, canvasId, { ...input, ...(stored?.length && { projectId, workspacePath }) }, giveBack);
    return true;
  }

  return {
    /** Another conversation is shown; what is being prepared for the one before goes on unseen. */
    leave(): void {
      shown = undefined;
    },

    /** Takes back the prompt that isn't with the host yet; false when there is none. */
    stop(): boolean {
      if (!shown) return false;
      shown.stopped = true;
      shown = undefined;
      return true;
    },

    async send(prompt: OutgoingPrompt): Promise<boolean> {
      const canvasId = options.served();
      const text = prompt.text.trim();
      if (!canvasId || (!text && !prompt.attachments?.length)) return false;
      const selectedNodeIds = canvasHost(canvasId).getSelection();
      const preparation = { since: performance.now(), selectedNodeIds, stopped: false };
      const giveBack = () => useAgentPanelStore.getState().draftPrompt(canvasId, prompt.text, prompt.attachments);
      await options.opened();
      if (options.served() !== canvasId) {
        giveBack();
        return false;
      }
      if (conversation().phase !== "idle") {
        show({ error: translate("agent.pi.sessionBusy") });
        giveBack();
        return false;
      }
      shown = preparation;
      show({ phase: "sending", activity: "agent.pi.thinking", error: "" });
      try {
        const outgoing = { ...prompt, text: normalizeSkillCommand(text).text };
        const isSent = await prepare(canvasId, outgoing, preparation, giveBack);
        if (!isSent) giveBack();
        return isSent;
      } catch (failure) {
        if (shown === preparation) show({ phase: "idle", activity: "agent.pi.failed", error: messageOf(failure) });
        giveBack();
        return false;
      } finally {
        // The lock ends here; the run goes on.
        if (shown === preparation) shown = undefined;
      }
    },
  };
}
