/*
 * Keeps the agent sessions of all canvases, the one shown in the panel, and the approvals and
 * questions that sessions wait for. Sessions are a sorted list, while pending requests live in a
 * separate record under the session id, so a request can arrive before its session is listed.
 * Renaming and removing therefore have to touch the list, the active id and the record in one
 * update. The functions at the end derive what the sidebar and the panel need.
 */
import { create } from "zustand";
import type { ApprovalDetail, UserInputRequest } from "../../lib/agent/requests.ts";
import { isUnfinished } from "../../lib/agent/session.ts";
import type { AgentApprovalDecision, AgentSessionStatus, AgentSessionSummary } from "../../lib/desktop/agent.ts";

// The page loads this file at once: the sidebar shows on which canvases the agent works.

export type PendingApproval = ApprovalDetail & {
  requestId: string;
  /** The user's decision, while it is being sent. */
  deciding?: AgentApprovalDecision;
};
/** What a session waits for, in the order in which it asked. */
export interface PendingRequests {
  approvals: readonly PendingApproval[];
  questions: readonly UserInputRequest[];
}
type RequestKind = keyof PendingRequests;

export interface AgentSessionsState {
  /** Those of all canvases, newest first. */
  sessions: readonly AgentSessionSummary[];
  /**
   * Replaced as a whole by every listing, even one for a single canvas.
   */
  unreadable: readonly { file: string; error: string }[];
  /** The conversation in the panel. */
  activeSessionId: string | null;
  /**
   * By session id. A session without an entry waits for nothing.
   */
  pending: Readonly<Record<string, PendingRequests>>;
  setActive(sessionId: string | null): void;
  /** What the host listed: all sessions, or those of one canvas. */
  setListed(
    listed: { sessions: readonly AgentSessionSummary[]; unreadable: { file: string; error: string }[] },
    canvasId?: string,
  ): void;
  upsert(session: AgentSessionSummary): void;
  setStatus(sessionId: string, status: AgentSessionStatus): void;
  setTitle(sessionId: string, title: string): void;
  /** A request with the same id takes the place of the one before. */
  addRequest<K extends RequestKind>(sessionId: string, kind: K, request: PendingRequests[K][number]): void;
  endRequest(sessionId: string, kind: RequestKind, requestId: string): void;
  /**
   * Passing undefined takes the decision back, so the approval is open again.
   */
  setDeciding(sessionId: string, requestId: string, deciding: AgentApprovalDecision | undefined): void;
  /** The host goes on with a session under a new id. */
  rename(sessionId: string, newId: string): void;
  remove(sessionId: string): void;
}

/**
 * One shared object, so activeRequests returns the same reference each time; a fresh literal would
 * look like a change to subscribers that compare by reference.
 */
const NOTHING_PENDING: PendingRequests = { approvals: [], questions: [] };
/**
 * Sorts a copy, because sort() works in place and would alter the array held in the state.
 */
const newestFirst = (sessions: readonly AgentSessionSummary[]) =>
  [...sessions].sort((a, b) => b.updatedAt - a.updatedAt);

export const useAgentSessionsStore = create<AgentSessionsState>()((set) => {
  // An unknown id changes no session.
  const change = (sessionId: string, update: (session: AgentSessionSummary) => AgentSessionSummary) =>
    set(({ sessions }) => ({
      sessions: sessions.map((session) => (session.sessionId === sessionId ? update(session) : session)),
    }));
  // The update returns just the list it changed; the other one is kept. An unknown session gets an
  // entry of its own.
  const changePending = (sessionId: string, update: (pending: PendingRequests) => Partial<PendingRequests>) =>
    set(({ pending }) => {
      const its = pending[sessionId] ?? NOTHING_PENDING;
      return { pending: { ...pending, [sessionId]: { ...its, ...update(its) } } };
    });

  return {
    sessions: [],
    unreadable: [],
    activeSessionId: null,
    pending: {},
    setActive: (activeSessionId) => set({ activeSessionId }),
    setListed: (listed, canvasId) =>
      set(({ sessions }) => {
        // A listing for one canvas replaces that canvas's sessions alone. With A on c1 and B on
        // c2, listing C for c1 leaves C and B; without a canvasId B would go too.
        const others = canvasId ? sessions.filter(({ scope }) => scope.canvasId !== canvasId) : [];
        return { sessions: newestFirst([...listed.sessions, ...others]), unreadable: listed.unreadable };
      }),
    // Drops the former version first, so an id occurs once, and sorts again because updatedAt may
    // have moved.
    upsert: (session) =>
      set(({ sessions }) => ({
        sessions: newestFirst([session, ...sessions.filter(({ sessionId }) => sessionId !== session.sessionId)]),
      })),
    // The unfinished flag is derived from the new status so that both change together, and
    // updatedAt takes the local clock.
    setStatus: (sessionId, status) =>
      change(sessionId, (session) => ({
        ...session,
        status,
        hasUnfinishedOperation: isUnfinished(status),
        updatedAt: Date.now(),
      })),
    setTitle: (sessionId, title) => change(sessionId, (session) => ({ ...session, title })),
    // A known request is replaced where it stands, which keeps the order of asking: r1 sent again
    // into [r1, r2] stays first, while r3 goes to the end.
    addRequest: (sessionId, kind, request) =>
      changePending(sessionId, ({ [kind]: requests }) => {
        const isKnown = requests.some(({ requestId }) => requestId === request.requestId);
        const replaced = requests.map((one) => (one.requestId === request.requestId ? request : one));
        return { [kind]: isKnown ? replaced : [...requests, request] };
      }),
    endRequest: (sessionId, kind, requestId) =>
      changePending(sessionId, ({ [kind]: requests }) => ({
        [kind]: requests.filter((request) => request.requestId !== requestId),
      })),
    setDeciding: (sessionId, requestId, deciding) =>
      changePending(sessionId, ({ approvals }) => ({
        approvals: approvals.map((one) => (one.requestId === requestId ? { ...one, deciding } : one)),
      })),
    // Moves everything that hangs on the old id at once. If the active id stayed behind, the panel
    // would lose the requests that wait under the new one.
    rename: (sessionId, newId) =>
      set(({ sessions, activeSessionId, pending: { [sessionId]: its, ...pending } }) => ({
        sessions: sessions.map((session) =>
          session.sessionId === sessionId ? { ...session, sessionId: newId } : session,
        ),
        activeSessionId: activeSessionId === sessionId ? newId : activeSessionId,
        pending: its ? { ...pending, [newId]: its } : pending,
      })),
    // Drops the waiting requests as well, and the panel is left without a conversation if it
    // showed this one.
    remove: (sessionId) =>
      set(({ sessions, activeSessionId, pending: { [sessionId]: _, ...pending } }) => ({
        sessions: sessions.filter((session) => session.sessionId !== sessionId),
        activeSessionId: activeSessionId === sessionId ? null : activeSessionId,
        pending,
      })),
  };
});

/** For selectors: whether the agent works on a canvas. */
export const isAgentBusyOn = ({ sessions }: AgentSessionsState, canvasId: string): boolean =>
  sessions.some(({ scope, status }) => scope.canvasId === canvasId && isUnfinished(status));

/** The canvases on which the agent works. */
export const busyCanvases = ({ sessions }: Pick<AgentSessionsState, "sessions">): ReadonlySet<string> =>
  new Set(sessions.filter(({ status }) => isUnfinished(status)).map(({ scope }) => scope.canvasId));

/** For selectors: what the conversation in the panel waits for. */
export const activeRequests = ({ pending, activeSessionId }: AgentSessionsState): PendingRequests =>
  pending[activeSessionId ?? ""] ?? NOTHING_PENDING;
