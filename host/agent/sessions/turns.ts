/*
 * Carries prompts, stops, compaction and model changes to the runtime of an open session. A prompt
 * first waits for its preparation, which brings folder, runtime and model up to date for one
 * caller at a time. It then goes to the dispatcher with a controller that feeds the session. What
 * is under way is kept per item in weak maps. An item can be replaced during a wait, which is why
 * it is so often checked for being current.
 */
import { ATTACHMENTS_ENTRY, messageText } from "#lib/agent/entries.ts";
import { typedPrompt } from "#lib/agent/prompt-lists.ts";
import { UNNAMED_SESSION } from "#lib/agent/session.ts";
import type { AgentPromptInput, Outcome } from "#lib/desktop/agent.ts";
import { messageOf } from "../../channels.ts";
import type { AgentKnowledge, AgentModel, DispatchPrompt, PromptController, SessionRuntimeItem } from "../types.ts";
import { withoutRefusedPrompts } from "./refused-prompt.ts";
import { endRuntime, type Running, type RuntimeOptions, staleSession, startRuntime } from "./running.ts";
import { refreshStatus } from "./status.ts";
import { createSessionToolSelection } from "./tool-selection.ts";
import { findWorkspace, makeOwnFolder } from "./working-folder.ts";

export interface TurnOptions extends RuntimeOptions {
  home: string;
  dispatch: DispatchPrompt;
  knowledge: Pick<AgentKnowledge, "skills" | "readMemory">;
}

/** A prompt on its way, from the call to the end of all that it set off. */
interface Turn {
  stop: AbortController;
  settled: Promise<unknown>;
}

const LONGEST_TITLE = 60;

/** What is done with one open session: prompts, stops and the change of its model. */
export function createTurns(options: TurnOptions) {
  const { isCurrent } = options;
  const preparations = new WeakMap<SessionRuntimeItem, Promise<Running>>();
  const underWay = new WeakMap<SessionRuntimeItem, Set<Turn>>();
  /** The runtime takes a prompt only when the one before it runs or waits in the queue. */
  const accepted = new WeakMap<SessionRuntimeItem, Promise<void>>();

  const turnsOf = (item: SessionRuntimeItem) => {
    const turns = underWay.get(item) ?? new Set<Turn>();
    underWay.set(item, turns);
    return turns;
  };
  const mustBeCurrent = (item: SessionRuntimeItem) => {
    if (!isCurrent(item)) throw staleSession();
  };

  async function findFolder({ state, workspace, ownFolder }: SessionRuntimeItem, mayMake: boolean): Promise<string> {
    const found = workspace && (await findWorkspace(workspace, { home: options.home, mayMake }));
    // Memory belongs to the folder it was read for. When the folder changes, the snapshot goes
    // with it, and the next prompt reads a new one.
    if (state.workspacePath !== found) Object.assign(state, { workspacePath: found, memorySnapshot: undefined });
    if (found) return found;
    await makeOwnFolder(ownFolder);
    return ownFolder;
  }

  async function bringUpToDate(item: SessionRuntimeItem, isPrompt: boolean): Promise<Running> {
    const { state } = item;
    // A busy runtime is handed back as it is, since a new folder or model would disturb the work
    // under way. One with a failed write doesn't take this way out, so that it gets replaced
    // below.
    if (item.running && !item.running.writeFailure && isBusy(item.running)) {
      // The result is dropped. What counts is that a config that no longer resolves fails here.
      if (state.modelConfig) await options.resolveModel(state.modelConfig);
      mustBeCurrent(item);
      return item.running;
    }
    const { config, model } = await options.chosenModel();
    const folder = await findFolder(item, isPrompt);
    mustBeCurrent(item);
    // A runtime stays in the folder it was started in, and one whose writing failed is of no more
    // use. Either is ended and forgotten first, so that the line below starts another.
    if (item.running && (item.running.writeFailure || item.running.runtime.cwd !== folder)) {
      await endRuntime(item.running);
      delete item.running;
    }
    if (!item.running) return startRuntime(item, folder, options);
    const { running } = item;
    const { session } = running;
    state.modelConfig = config;
    if (isSameModel(model, session.model)) return running;
    await session.setModel(model);
    mustBeCurrent(item);
    // The model's provider and input kinds decide which tools are active, so they are chosen anew.
    const { activeNames, activeTools } = createSessionToolSelection(state.allTools, model);
    session.setActiveToolsByName(activeNames);
    state.tools = activeTools;
    return running;
  }

  /** Gives the session its runtime, with the folder and the model of now, one caller after the other. */
  function prepare(item: SessionRuntimeItem, isPrompt = false): Promise<Running> {
    // Waits for the preparation before it, however that ended. Otherwise two callers could each
    // find no runtime and start one.
    const preparation = settled(preparations.get(item)).then(async () => {
      const running = await bringUpToDate(item, isPrompt);
      // Counted before the next preparation begins, which therefore finds the runtime busy even
      // when the model isn't answering yet.
      if (isPrompt) running.prompts += 1;
      return running;
    });
    preparations.set(item, preparation);
    return preparation;
  }

  async function report(item: SessionRuntimeItem, failure: unknown): Promise<Outcome> {
    const message = messageOf(failure);
    // When the item has been replaced, the caller still gets the error, but no status or event
    // goes out for it.
    if (isCurrent(item)) {
      refreshStatus(item, "error");
      options.send({ sessionId: item.state.sessionId, kind: "error", payload: { type: "error", message } });
    }
    return { ok: false, error: message };
  }

  function controllerOf(item: SessionRuntimeItem, running: Running, stopped: AbortSignal): PromptController {
    const { session } = running;
    const mustGoOn = () => {
      mustBeCurrent(item);
      // A failed write is noted on the runtime. Checked between the steps, it becomes the error of
      // this prompt even when the session itself didn't throw.
      if (running.writeFailure) throw running.writeFailure;
    };
    return {
      async prompt(input) {
        mustGoOn();
        const config = item.state.modelConfig;
        if (config && "source" in config && config.source === "chatgpt") await options.resolveModel(config);
        const before = accepted.get(item);
        const accept = Promise.withResolvers<void>();
        // Reading the last promise and putting a new one in its place happen without a wait in
        // between. Of prompts A, B and C called together, B waits for A and C for B, so they enter
        // the session in order.
        accepted.set(item, accept.promise);
        await before;
        const { text, images, files, projectId = item.state.scope.projectId, selectedNodeIds } = partsOf(input);
        // Stopped while it was on its way: it gets a run of its own, which ends before the model is asked.
        if (stopped.aborted) await session.waitForIdle();
        const { state } = session.agent;
        if (!session.isStreaming) state.messages = await withoutRefusedPrompts(state.messages);
        let begun = false;
        const unsubscribe = session.subscribe((event) => {
          if (event.type === "agent_start") {
            // A stop may come before this prompt has a run that could be aborted, so its first
            // start is caught instead.
            if (!begun && stopped.aborted) session.agent.abort();
            begun = true;
          }
          if (event.type !== "message_start" || event.message.role !== "user") return;
          // Messages of other prompts pass here too, so this one is known by its text. A queued
          // message may begin long after the call, and its selection and files are noted only
          // then.
          if (messageText(event.message.content) !== text) return;
          item.state.selectedWhenAsked = selectedNodeIds;
          if (!files?.length) return;
          // Taking the files out of the list makes sure that they are noted once, even if the same
          // text comes by again.
          session.sessionManager.appendCustomEntry(ATTACHMENTS_ENTRY, { projectId, files: files.splice(0) });
        });
        try {
          mustGoOn();
          await session.prompt(text, {
            ...(images ? { images } : {}),
            streamingBehavior: "followUp",
            expandPromptTemplates: false,
            // Lets the next prompt in as soon as this one is taken. If it had to wait for the end
            // of the run, it could never join the queue as a follow-up.
            preflightResult: () => accept.resolve(),
          });
          // By now the prompt has had its run or waits in the queue, which a stop clears by
          // itself. Later starts are not to be aborted here.
          begun = true;
          mustGoOn();
          // A queued prompt comes back before its message has begun, and the subscription has to
          // last until then.
          await session.waitForIdle();
        } finally {
          // Also for a prompt that failed before it was taken, or the next one would wait forever.
          // Resolving twice does no harm.
          accept.resolve();
          unsubscribe();
        }
      },
      async waitForIdle() {
        mustGoOn();
        await session.waitForIdle();
        mustGoOn();
      },
    };
  }

  /** A conversation that was begun without a prompt is found again by its first one. */
  function nameByPrompt(item: SessionRuntimeItem, { session }: Running, input: AgentPromptInput): void {
    // White space is joined before the cut, so "a\n\n b" becomes "a b" and the 60 characters
    // aren't spent on gaps.
    const title = typedPrompt(partsOf(input).text).replace(/\s+/g, " ").trim().slice(0, LONGEST_TITLE);
    if (item.title !== UNNAMED_SESSION || !title) return;
    session.setSessionName(title);
    item.title = title;
  }

  async function run(item: SessionRuntimeItem, input: AgentPromptInput, stopped: AbortSignal): Promise<Outcome> {
    let running: Running;
    try {
      running = await prepare(item, true);
    } catch (failure) {
      // The prompt hasn't been counted yet, so this must return before the block whose end takes
      // one off.
      return { ok: false, error: messageOf(failure) };
    }
    const { state } = item;
    const { skills, readMemory } = options.knowledge;
    try {
      nameByPrompt(item, running, input);
      // Read by the first prompt and kept for the later ones until the folder changes.
      state.memorySnapshot ??= (await readMemory?.(state.workspacePath)) ?? "";
      return await options.dispatch({
        input,
        tools: state.tools,
        workspacePath: state.workspacePath,
        memoryBlock: state.memorySnapshot,
        skills,
        controller: controllerOf(item, running, stopped),
        setSystemPrompt(text) {
          mustBeCurrent(item);
          state.systemPrompt = text;
        },
      });
    } catch (failure) {
      return report(item, failure);
    } finally {
      // Undoes the count made in the preparation. Without this the runtime would seem busy for
      // good, and a new folder or model would never reach it.
      running.prompts -= 1;
    }
  }

  async function abort(item: SessionRuntimeItem): Promise<void> {
    // A turn still in preparation has no run to abort. It learns of the stop from its signal, once
    // it gets to the session.
    for (const { stop } of turnsOf(item)) stop.abort();
    // What waits in the queue would begin as soon as this run has ended.
    item.running?.session.clearQueue();
    await item.running?.session.abort();
    mustBeCurrent(item);
    refreshStatus(item, "interrupted");
  }

  return {
    prepare: (item: SessionRuntimeItem) => prepare(item),
    abort,

    async prompt(item: SessionRuntimeItem, input: AgentPromptInput): Promise<Outcome> {
      const stop = new AbortController();
      // Nothing waits between this call and the adding of the turn, so a stop that follows finds
      // it.
      const outcome = run(item, input, stop.signal);
      const turn = { stop, settled: outcome };
      turnsOf(item).add(turn);
      try {
        return await outcome;
      } finally {
        turnsOf(item).delete(turn);
      }
    },

    async compact(item: SessionRuntimeItem): Promise<Outcome> {
      // A preparation that fails rejects here, whereas a failed compaction gives an outcome.
      const { session } = await prepare(item);
      try {
        await session.compact();
      } catch (failure) {
        return report(item, failure);
      }
      mustBeCurrent(item);
      refreshStatus(item);
      return { ok: true };
    },

    /** A broker's requests to the user: whether one is open now. */
    setWaiting(item: SessionRuntimeItem, kind: "approval" | "input", waiting: boolean): void {
      item.waiting[kind] = waiting;
      refreshStatus(item, item.status);
    },

    async waitForIdle(item: SessionRuntimeItem): Promise<void> {
      // A turn may still be preparing while the session is idle, so waiting for the session alone
      // could end too early.
      await Promise.all([...turnsOf(item)].map(({ settled }) => settled));
      await item.running?.session.waitForIdle();
      mustBeCurrent(item);
    },

    /** For an item that nobody can reach any more. */
    async end(item: SessionRuntimeItem): Promise<void> {
      // A preparation under way could still start a runtime, and nobody would be left to end it.
      await settled(preparations.get(item));
      if (item.running) await endRuntime(item.running);
    },
  };
}

const settled = async (work: Promise<unknown> | undefined): Promise<void> => {
  await work?.catch(() => {});
};

const isBusy = ({ session, prompts }: Running): boolean =>
  prompts > 0 || session.isStreaming || session.isCompacting || session.pendingMessageCount > 0;

/**
 * The input kinds count as well: the same id with images added needs another choice of tools.
 */
const isSameModel = (a: AgentModel, b: AgentModel | undefined): boolean =>
  a.provider === b?.provider && a.id === b.id && a.input.join() === b.input.join();

const partsOf = (input: AgentPromptInput) => {
  const { files, ...parts } = typeof input === "string" ? { text: input } : input;
  // The list of files is copied because it is emptied once they are noted, and the caller's input
  // must stay whole.
  return { ...parts, files: files && [...files] };
};
