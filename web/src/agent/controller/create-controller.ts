/*
 * Builds the controller behind the agent panel: it opens, creates, stops and closes conversations
 * for the canvas being served, and passes the user's prompts and answers to the host. serve sets
 * the canvas and subscribes to host events; openings and creations then run through one operations
 * counter, so that only the newest may change what is shown. Prompts go through createSending,
 * which waits for those operations to settle and calls back here to push the model or create a
 * conversation. The session store holds which conversation is active, and the conversation store
 * what it displays.
 */
import { isUnfinished } from "../../lib/agent/session.ts";
import type { AgentBridge } from "../../lib/desktop/types.ts";
import { messageOf } from "../../lib/message-of.ts";
import { ensureProjectAssetWorkspace } from "../../project/media/project-assets.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { currentAgentModel, loadAgentModel } from "../model-source/agent-model.ts";
import { type Conversation, useConversationStore } from "../state/conversation-store.ts";
import { forgetLegacyHistory, readLegacyHistory } from "../state/legacy-history.ts";
import { useAgentPanelStore } from "../state/panel-store.ts";
import { useAgentSessionsStore } from "../state/sessions-store.ts";
import { buildTranscript, entriesReplacedBy } from "../transcript/from-entries.ts";
import { transcriptChanges } from "../transcript/turns.ts";
import { nameCanvas } from "./canvas-title.ts";
import type { AgentController } from "./contract.ts";
import { followConversation, log, showConversation } from "./conversation.ts";
import { createOperations } from "./operations.ts";
import { canvasPlace } from "./places.ts";
import { sendFiles } from "./send-files.ts";
import { createSending, type SendingOptions } from "./sending.ts";

export type ControllerOptions = Pick<SendingOptions, "agent" | "placeFiles" | "tellCanvas"> &
  Partial<Pick<SendingOptions, "sendFiles" | "nameCanvas">>;
export interface ServingController extends AgentController {
  /** Shows the latest conversation of a canvas, until the function given back is called. */
  serve(canvasId: string): () => void;
}

const ignore = () => undefined;
const sessions = () => useAgentSessionsStore.getState();
const { setState: show } = useConversationStore;

export function createAgentController({ agent, ...options }: ControllerOptions): ServingController {
  const operations = createOperations();
  let served: string | undefined;

  const sending = createSending({
    sendFiles,
    nameCanvas,
    ...options,
    agent,
    // A function, not a value: send asks again after waiting and gives the prompt back if the
    // canvas has changed.
    served: () => served,
    opened: operations.settled,
    async pushModel() {
      const { config, missing } = await loadAgentModel();
      // Thrown inside the preparation of a prompt, so send shows the message and returns the
      // prompt to the composer.
      if (!config) throw new Error(translate(missing ?? "agent.pi.notConfigured"));
      await agent.setModelConfig(config);
    },
    createSession: (canvasId, title) =>
      // Made for another canvas, it must not overtake what the panel is opening now.
      canvasId === served
        ? operations.run((isNewest) => create(canvasId, isNewest, title))
        : create(canvasId, () => false, title),
  });

  /** Its canvas keeps the new conversation also when the user has gone elsewhere meanwhile. */
  async function create(canvasId: string, isNewest: () => boolean, title?: string): Promise<string> {
    // The place is looked up at the time of creation, since a canvas can move between projects.
    const { workspacePath, ...place } = canvasPlace(canvasId);
    // If no workspace can be had, the conversation is still created, just without a workspacePath.
    const workspace = await ensureProjectAssetWorkspace({ ...place, workspacePath });
    const summary = await agent.createSession({
      scope: { projectId: place.projectId, canvasId },
      ...(title && { title }),
      ...(workspace.ok && { workspacePath: workspace.path }),
    });
    sessions().upsert(summary);
    // Only the active id changes here, not the display. When a first prompt creates the
    // conversation, showSession would detach that prompt from the panel and wipe its "sending"
    // phase.
    if (isNewest()) sessions().setActive(summary.sessionId);
    return summary.sessionId;
  }

  function showSession(sessionId: string | null, conversation?: Partial<Conversation>): void {
    // The prompt being prepared isn't cancelled, but stop no longer reaches it and its failure no
    // longer changes the phase shown.
    sending.leave();
    sessions().setActive(sessionId);
    showConversation(conversation);
  }

  async function open(sessionId: string, isNewest: () => boolean): Promise<void> {
    const { summary, entries } = await agent.openSession(sessionId);
    // Something newer was started during the wait, so neither the list nor the panel may be
    // touched.
    if (!isNewest()) return;
    // An unfinished conversation is shown as running, which makes send refuse prompts until an
    // event or stop sets the phase to idle.
    const running = isUnfinished(summary.status);
    // It may still have the freedom that a panel gave it before the page was loaded anew. More comes with a prompt only.
    const { approvalMode } = useAgentPanelStore.getState();
    if (approvalMode === "confirm_changes") agent.setApprovalMode(summary.sessionId, approvalMode).catch(ignore);
    sessions().upsert(summary);
    showSession(summary.sessionId, {
      transcript: buildTranscript(entries, { running }),
      ...(running && { phase: "running", activity: "agent.pi.started" }),
    });
  }

  /** An opening or creation whose failure the user sees, unless another one has overtaken it. */
  const operate = (work: (isNewest: () => boolean) => Promise<void>): Promise<void> =>
    operations.run(async (isNewest) => {
      try {
        await work(isNewest);
      } catch (failure) {
        // The failure isn't thrown on, so callers of operate continue after it; serve still starts
        // its watch for handed prompts.
        if (isNewest()) show({ error: messageOf(failure), activity: "agent.pi.failed" });
      }
    });

  async function importLegacyHistory(): Promise<void> {
    const legacy = readLegacyHistory();
    if (legacy.length === 0) return;
    // A rejected call is turned into the same shape as a refusal, so both take the path below.
    const reply = await agent
      .importLegacySessions(legacy)
      .catch((failure) => ({ ok: false as const, error: messageOf(failure) }));
    if (reply.ok) {
      // The old history is dropped only once the host has confirmed the import; after a failure it
      // is still there for the next serve.
      forgetLegacyHistory();
      for (const session of reply.sessions) sessions().upsert(session);
      return;
    }
    const error = translate("agent.sessions.migrationFailed", { message: reply.error });
    log(error, error);
    // The log has the message in any case; a run in progress isn't disturbed by it.
    if (useConversationStore.getState().phase === "idle") show({ error });
  }

  function sendHanded(canvasId: string): void {
    const handed = useAgentPanelStore.getState().takeHanded(canvasId, true);
    // Not awaited, because send itself gives an undelivered prompt back to the composer.
    if (handed) void sending.send(handed);
  }

  return {
    serve(canvasId) {
      // Set before anything else, since sending and the checks after each wait compare against it.
      served = canvasId;
      showSession(null);
      const isServed = () => served === canvasId;
      // Subscribed before the list is asked for, so that events are already heard when a
      // conversation becomes active. Those of other conversations are dropped here.
      const unsubscribe = agent.onSessionEvent((envelope) => {
        if (envelope.sessionId === sessions().activeSessionId) followConversation(envelope);
      });
      const opened = operate(async (isNewest) => {
        const listed = await agent.listSessions({ projectId: canvasPlace(canvasId).projectId, canvasId });
        if (!isNewest()) return;
        sessions().setListed(listed, canvasId);
        // Relies on the list having the latest first. With an empty list no conversation is
        // active, and the first prompt creates one.
        const latest = listed.sessions[0];
        if (latest) await open(latest.sessionId, isNewest);
      });
      // Does nothing until the opening is over, as the cleanup may run before there is a
      // subscription to end.
      let unwatch = ignore as () => void;
      void opened.then(() => {
        if (!isServed()) return;
        unwatch = useAgentPanelStore.subscribe(() => sendHanded(canvasId));
        // The subscription reports only changes, so a prompt handed over earlier has to be fetched
        // once directly.
        sendHanded(canvasId);
        void importLegacyHistory();
      });
      return () => {
        unwatch();
        unsubscribe();
        // Another canvas may have been served before this cleanup runs; its state must stay.
        if (!isServed()) return;
        served = undefined;
        // Without this, an opening still under way would count as newest and fill the panel again.
        operations.overtake();
        showSession(null);
      };
    },

    prepare() {
      const { config } = currentAgentModel();
      // This is only a warm-up, so failures are ignored: each prompt pushes the model itself and
      // reports what goes wrong.
      if (!config) return;
      agent
        .setModelConfig(config)
        .then(() => agent.prepare(sessions().activeSessionId))
        .catch(ignore);
    },

    send: sending.send,

    async stop() {
      const sessionId = sessions().activeSessionId;
      show({ activity: "agent.pi.stopped" });
      // The prompt hasn't reached the host, so there is nothing to abort; its preparation sees the
      // mark and gives the text back.
      if (sending.stop()) return show({ phase: "idle" });
      if (!sessionId) return;
      show(({ transcript }) => ({ transcript: transcriptChanges.closeLast(transcript, Date.now()) }));
      // During the abort the run may settle and a new prompt open another turn. If the last turn
      // has changed from "t1" to "t2", the phase belongs to "t2" and isn't set to idle.
      const turn = useConversationStore.getState().transcript.at(-1)?.id;
      await agent.abort(sessionId).catch(ignore);
      const isSame = useConversationStore.getState().transcript.at(-1)?.id === turn;
      if (isSame && sessions().activeSessionId === sessionId) show({ phase: "idle" });
    },

    newSession: () =>
      operate(async (isNewest) => {
        if (!served) return;
        const sessionId = await create(served, isNewest);
        // create has already made it active; this clears the old transcript from the panel.
        if (isNewest()) showSession(sessionId);
      }),

    async continueSession(sessionId) {
      const session = sessions().sessions.find((one) => one.sessionId === sessionId);
      if (session?.scope.canvasId === served) await operate((isNewest) => open(sessionId, isNewest));
    },

    async closeSession(sessionId) {
      if (sessions().activeSessionId === sessionId) {
        // An opening still under way must not bring a conversation back after this.
        operations.overtake();
        showSession(null);
      }
      // Removed before the abort, because the sending code takes a failed prompt of an unlisted
      // conversation as closed by the user and stays silent.
      sessions().remove(sessionId);
      // One that the host doesn't hold open is closed already.
      await agent.abort(sessionId).catch(ignore);
      await agent.closeSession(sessionId).catch(ignore);
    },

    abortSession: (sessionId) => agent.abort(sessionId).catch(ignore),

    async setApprovalMode(approvalMode) {
      // Stored first, since each later prompt reads the mode from here and sends it along.
      useAgentPanelStore.setState({ approvalMode });
      const { sessions: all, activeSessionId } = sessions();
      // Nothing goes on unasked anywhere once the user wants to be asked. More freedom comes with the next prompt.
      const working = all.filter((one) => approvalMode === "confirm_changes" && one.hasUnfinishedOperation);
      // The Set keeps the active conversation from being told twice: active "a" with working "a"
      // and "b" gives "a" and "b". For any mode but confirm_changes, working is empty and only the
      // active one is told.
      const told = new Set([activeSessionId, ...working.map(({ sessionId }) => sessionId)]);
      // A null active id is skipped. Promise.all rejects once, so several failures give a single
      // notice.
      await Promise.all([...told].map((id) => id && agent.setApprovalMode(id, approvalMode))).catch(() =>
        notify("error", translate("agent.approval.switchFailed")),
      );
    },

    async decide(requestId, decision) {
      const { activeSessionId: sessionId, pending, setDeciding } = sessions();
      const approval = pending[sessionId ?? ""]?.approvals.find((one) => one.requestId === requestId);
      // A decision already on its way blocks a second one for the same request.
      if (!sessionId || !approval || approval.deciding) return;
      setDeciding(sessionId, requestId, decision);
      const isSent = await reply(agent.respondToApproval(sessionId, requestId, decision));
      // Unmarked again after a failure, so that the user can decide anew.
      if (!isSent) setDeciding(sessionId, requestId, undefined);
    },

    async answer(requestId, response) {
      const { activeSessionId: sessionId } = sessions();
      return sessionId !== null && reply(agent.respondToUserInput(sessionId, requestId, response));
    },

    async readEntries(sessionId, summaryId) {
      const entries = await agent.readSessionEntries(sessionId);
      // With a summary id, only the entries which that summary replaced are returned.
      return summaryId ? entriesReplacedBy(entries, summaryId) : entries;
    },
  };
}

/** Whether an answer of the user arrived. */
async function reply(outcome: ReturnType<AgentBridge["respondToApproval"]>): Promise<boolean> {
  // Both outcomes get an ok and an error; a result without an error text has "" and falls back to
  // the translated message below.
  const { ok, error } = await outcome.then(
    (result) => ({ error: "", ...result }),
    (failure) => ({ ok: false, error: messageOf(failure) }),
  );
  if (!ok) notify("error", error || translate("agent.userInput.failed"));
  return ok;
}
