/*
 * Holds the state that sessions share: one item for each open session, the current choice of a
 * model, and the project that each canvas was last seen in. A conversation becomes live by being
 * created or opened, both ending in `goLive`, and the turns then work on that same item. Prompts
 * and the like go through `live` and so need an open session, while listing and reading also reach
 * the files. The turns call back through `isCurrent`, `chosenModel` and `follow`, so they need no
 * access to the map itself.
 */
import { join } from "node:path";
import { toSessionEntry } from "#lib/agent/entries.ts";
import { DEFAULT_AGENT_APPROVAL_MODE, isUnfinished } from "#lib/agent/session.ts";
import type {
  AgentModelConfig,
  AgentPromptInput,
  AgentSessionEntry,
  AgentSessionScope,
  AgentSessionSummary,
  LegacyImportReply,
  Outcome,
} from "#lib/desktop/agent.ts";
import { raceAbort } from "#lib/race-abort.ts";
import { messageOf } from "../../channels.ts";
import type { SessionRuntimeItem } from "../types.ts";
import { asShown } from "./forwarding.ts";
import { importLegacySessions } from "./legacy-import.ts";
import { newestFirst, SessionFiles, type StoredSession, type UnreadableFile, unknownSession } from "./session-files.ts";
import { createTurns, type TurnOptions } from "./turns.ts";
import { resolveWorkspaceCwd } from "./working-folder.ts";

/**
 * The three left out are supplied by the registry itself, as they depend on its own state.
 */
export interface RegistryOptions extends Omit<TurnOptions, "isCurrent" | "chosenModel" | "follow"> {
  migrationMarker: string;
}
export interface OpenedSession {
  summary: AgentSessionSummary;
  entries: AgentSessionEntry[];
}
export type SessionRegistry = ReturnType<typeof createSessionRegistry>;

/** The sessions that are open, by their ids, over the files of all. */
export function createSessionRegistry({ migrationMarker, ...options }: RegistryOptions) {
  const files = new SessionFiles(options.sessionFolder);
  // The key has to equal `state.sessionId` of the item, which `isCurrent` relies on.
  const sessions = new Map<string, SessionRuntimeItem>();
  // Files being read for sessions that aren't in `sessions` yet.
  const openings = new Map<string, Promise<SessionRuntimeItem>>();
  /** A canvas that moved to another project takes its conversations along. */
  const projects = new Map<string, string>();
  let choice: { config: AgentModelConfig; end: AbortController } | undefined;
  // The tail of the queue of imports. It never rejects.
  let importing: Promise<unknown> = Promise.resolve();
  let disposed = false;

  // Compares the item itself and not just its id: after a close and a new opening, the id is known
  // again but the old item no longer counts.
  const isCurrent = (item: SessionRuntimeItem) => sessions.get(item.state.sessionId) === item && !item.state.replacing;
  const turns = createTurns({
    ...options,
    isCurrent,
    chosenModel,
    // The old key must be removed before the id is overwritten, as it is read from the item. The
    // item stays the same object, so those who hold it keep working with the new id.
    follow(item, sessionId) {
      sessions.delete(item.state.sessionId);
      item.state.sessionId = sessionId;
      sessions.set(sessionId, item);
    },
  });

  /**
   * One that is replaced isn't waited for: its user may be asked to unlock the key store for it, and has chosen another
   * instead.
   */
  async function chosenModel() {
    // If B is chosen while A is being resolved, A's signal aborts, the failure is swallowed, and
    // the next round takes B. With no choice left, as after `dispose`, that round throws.
    for (;;) {
      if (!choice) throw new Error("模型未配置：请先调用 setModelConfig");
      const { config, end } = choice;
      try {
        return { config, model: await raceAbort(options.resolveModel(config), end.signal) };
      } catch (failure) {
        // A failure of the choice that still holds is a real one and goes to the caller.
        if (!end.signal.aborted) throw failure;
      }
    }
  }
  function choose(config: AgentModelConfig | undefined): void {
    const before = choice;
    // Set before the old one is aborted, so that whoever wakes from the abort finds the new
    // choice.
    choice = config && { config, end: new AbortController() };
    before?.end.abort();
  }

  const scopeNow = ({ projectId, canvasId }: AgentSessionScope): AgentSessionScope => ({
    projectId: projects.get(canvasId) ?? projectId,
    canvasId,
  });
  // The project isn't compared, since a canvas may have moved. Without a scope all sessions pass.
  const isOf = (scope: AgentSessionScope | undefined) => (session: AgentSessionSummary) =>
    !scope || session.scope.canvasId === scope.canvasId;

  function summaryOf(item: SessionRuntimeItem): AgentSessionSummary {
    const { state, title, createdAt, updatedAt, status } = item;
    return {
      sessionId: state.sessionId,
      title,
      scope: state.scope,
      createdAt,
      updatedAt,
      status,
      hasUnfinishedOperation: isUnfinished(status),
    };
  }

  function goLive(stored: StoredSession): SessionRuntimeItem {
    const { sessionId, scope, workspacePath: path, file, title, createdAt, updatedAt } = stored;
    // Reading or creating a file can outlast `dispose`. Without this check an item would go live
    // that nobody ends.
    if (disposed) throw new Error("Agent runtime 已销毁，会话创建已取消");
    // The session may have gone live while its file was read. A second item would mean two writers
    // for one conversation.
    const meanwhile = sessions.get(sessionId);
    if (meanwhile) return meanwhile;
    // `scope` gets the project of today, while `workspace` keeps the project stored along with its
    // path. Without a path there is no `workspace` at all.
    const item: SessionRuntimeItem = {
      state: {
        sessionId,
        scope: scopeNow(scope),
        approvalMode: DEFAULT_AGENT_APPROVAL_MODE,
        replacing: false,
        allTools: [],
        tools: [],
      },
      ...(path && { workspace: { path, projectId: scope.projectId } }),
      ownFolder: join(options.agentFolder, "work", sessionId),
      file,
      title,
      createdAt,
      updatedAt,
      status: "idle",
      waiting: { approval: false, input: false },
    };
    sessions.set(sessionId, item);
    return item;
  }

  /** Several callers that open one session get the same. */
  async function open(sessionId: string): Promise<SessionRuntimeItem> {
    const live = sessions.get(sessionId);
    if (live) return live;
    // Nothing is awaited between this look and the `set` below, so a second caller is sure to find
    // the promise of the first.
    const opening = openings.get(sessionId) ?? files.find(sessionId).then(goLive);
    openings.set(sessionId, opening);
    try {
      return await opening;
    } finally {
      // Also after a failure, so that the next call reads the files again and doesn't get the old
      // error.
      openings.delete(sessionId);
    }
  }

  /** The conversation from its beginning on, also what the model has only as a summary. */
  async function entriesOf({
    file,
    running,
  }: Pick<SessionRuntimeItem, "file" | "running">): Promise<AgentSessionEntry[]> {
    // What the running session remembers is used as long as its writes succeed. After a failed
    // write the file decides, so the page sees what is really kept.
    const remembered = running?.writeFailure ? undefined : running?.session.sessionManager.getBranch();
    const branch = remembered ?? (await files.readBranch(file));
    return branch.map((entry) => toSessionEntry(asShown(entry))).filter((entry) => !!entry);
  }

  // For calls that need a usable session: it throws for an unknown id and also during a
  // replacement, when the id is about to change.
  function live(sessionId: string): SessionRuntimeItem {
    const item = sessions.get(sessionId);
    if (!item) throw unknownSession(sessionId);
    if (item.state.replacing) throw new Error("Agent 会话正在替换，请稍后重试");
    return item;
  }

  return {
    live,
    get: (sessionId: string) => sessions.get(sessionId),

    async createSession(input: {
      scope: AgentSessionScope;
      title?: string;
      workspacePath?: string;
    }): Promise<AgentSessionSummary> {
      // Comes first, so that a folder that can't be resolved leaves neither a file nor a changed
      // project behind.
      const workspacePath = await resolveWorkspaceCwd(input.workspacePath);
      projects.set(input.scope.canvasId, input.scope.projectId);
      return summaryOf(goLive(await files.create({ ...input, workspacePath })));
    },

    async openSession(sessionId: string): Promise<OpenedSession> {
      const item = await open(sessionId);
      const entries = await entriesOf(item);
      // The summary is made after the reading, so its status is that of now and not of when the
      // call began.
      return { summary: summaryOf(item), entries };
    },

    /** For a look at a conversation that needn't be opened. */
    readEntries: async (sessionId: string): Promise<AgentSessionEntry[]> =>
      entriesOf(sessions.get(sessionId) ?? (await files.find(sessionId))),

    async closeSession(sessionId: string): Promise<void> {
      // Without this wait, a session that is just being opened would go live after the close. Its
      // failure is ignored here, as the lookup below then reports the id as unknown.
      await openings.get(sessionId)?.catch(() => {});
      const item = sessions.get(sessionId);
      if (!item) throw unknownSession(sessionId);
      // Removed before its turn is ended, so `isCurrent` is already false for work that is still
      // finishing.
      sessions.delete(sessionId);
      await turns.end(item);
    },

    async listSessions(
      scope?: AgentSessionScope,
    ): Promise<{ sessions: AgentSessionSummary[]; unreadable: UnreadableFile[] }> {
      if (disposed) return { sessions: [], unreadable: [] };
      if (scope) {
        // A list for a canvas also tells which project it belongs to now. Open sessions are
        // brought up to date at once, stored ones as they are listed.
        projects.set(scope.canvasId, scope.projectId);
        for (const { state } of sessions.values()) state.scope = scopeNow(state.scope);
      }
      // A folder that can't be read appears as one unreadable entry, and the open sessions are
      // listed all the same.
      const found = await files
        .list()
        .catch((failure) => ({ sessions: [], unreadable: [{ file: files.folder, error: messageOf(failure) }] }));
      const summaries = new Map<string, AgentSessionSummary>();
      // Of two files with one id the newer counts, as when it is opened.
      for (const { file: _, workspacePath: __, ...stored } of found.sessions.reverse()) {
        summaries.set(stored.sessionId, { ...stored, scope: scopeNow(stored.scope) });
      }
      // Last, because an open session knows its title and status better than its file does.
      for (const item of sessions.values()) summaries.set(item.state.sessionId, summaryOf(item));
      return { sessions: [...summaries.values()].filter(isOf(scope)).sort(newestFirst), unreadable: found.unreadable };
    },

    /** One import after the other: two at once would both find nothing imported yet. */
    importLegacySessions(input: unknown): Promise<LegacyImportReply> {
      const result = importing.then(() => importLegacySessions(input, files, migrationMarker));
      // The next import must start even if this one failed. The caller still gets the failure
      // through `result`.
      importing = result.catch(() => {});
      return result;
    },

    /** Counts from each session's next prompt on. */
    setModelConfig: (config: AgentModelConfig): void => choose(config),

    /** Loads what the next prompt needs, while the user is still writing it; without an id for a conversation to come. */
    async prepare(sessionId?: string): Promise<Outcome> {
      // With neither an id nor a model chosen there is nothing to load, and that counts as
      // success.
      return attempt(async () => {
        if (sessionId) await turns.prepare(live(sessionId));
        else if (choice) await chosenModel();
        return { ok: true };
      });
    },
    // `live` is called inside the function given to `attempt`, so an unknown id comes back as an
    // outcome and doesn't reject.
    prompt: async (sessionId: string, input: AgentPromptInput): Promise<Outcome> =>
      attempt(() => turns.prompt(live(sessionId), input)),
    compact: async (sessionId: string): Promise<Outcome> => attempt(() => turns.compact(live(sessionId))),
    abort: async (sessionId: string): Promise<void> => turns.abort(live(sessionId)),

    /** Whether a session waits for an answer of the user. */
    setWaiting(sessionId: string, kind: "approval" | "input", waiting: boolean): void {
      // Unlike `live`, this passes over an id that isn't open, since an answer may come after the
      // session was closed.
      const item = sessions.get(sessionId);
      if (item) turns.setWaiting(item, kind, waiting);
    },

    /** Ends what runs on a provider's models, before the user signs out of it. */
    async abortProvider(provider: string): Promise<void> {
      const its = [...sessions.values()].filter(({ running }) => running?.session.model?.provider === provider);
      // Rejects if one of them can't be stopped, so the caller learns of it. `abortAll` below goes
      // on regardless.
      await Promise.all(its.map(turns.abort));
    },

    /** Ends what runs, when the user quits. */
    async abortAll(): Promise<void> {
      const busy = [...sessions.values()].filter(({ status }) => isUnfinished(status));
      await Promise.allSettled(busy.map(turns.abort));
    },

    waitForIdle: async (sessionId?: string) => {
      await Promise.all((sessionId ? [live(sessionId)] : [...sessions.values()]).map(turns.waitForIdle));
    },

    async dispose(): Promise<void> {
      // Set first, so that openings under way fail in `goLive`. Dropping the choice then frees
      // those who wait for a model, and the items are copied before the map is cleared, as they
      // still have to be ended.
      disposed = true;
      choose(undefined);
      const items = [...sessions.values()];
      sessions.clear();
      await Promise.allSettled(items.map(turns.end));
    },
  };
}

async function attempt(action: () => Promise<Outcome>): Promise<Outcome> {
  try {
    // The `await` is needed: a promise returned without it would reject past the `catch`.
    return await action();
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}
