/*
 * Builds sessions and entries for tests and plays the host that serves them. A call on the bridge
 * is noted first, then answered by what the test has set for that method, or else from the
 * sessions and entries held here. Events go the other way: code subscribes through the bridge, and
 * tell hands an envelope to each listener at once.
 */
import { toSessionEntry } from "../lib/agent/entries.ts";
import type {
  AgentEnvelopeKind,
  AgentSessionEntry,
  AgentSessionEnvelope,
  AgentSessionSummary,
} from "../lib/desktop/agent.ts";
import type { AgentBridge } from "../lib/desktop/types.ts";

/**
 * The given fields come last, so a test can replace any default, the scope included.
 */
export const sessionOf = (sessionId: string, canvasId: string, more: Partial<AgentSessionSummary> = {}) => ({
  sessionId,
  title: sessionId,
  scope: { projectId: "p", canvasId },
  createdAt: 1,
  updatedAt: 1,
  status: "idle" as const,
  hasUnfinishedOperation: false,
  ...more,
});

/** An entry as a session file holds it. */
export const storedEntry = (id: string, fields: object, second = 0) => ({
  id,
  parentId: null,
  timestamp: new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString(),
  ...fields,
});
export const storedMessage = (id: string, role: string, content: unknown, more: object = {}, second = 0) =>
  storedEntry(id, { type: "message", message: { role, content, ...more } }, second);
export const entriesOf = (...raw: object[]) => raw.map((one) => toSessionEntry(one) as AgentSessionEntry);

/** For tests: the host's side of the agent, which does what the test says. */
export class PlayedAgent {
  /**
   * In the order in which they were made. Subscribing to events isn't noted.
   */
  readonly calls: [name: string, ...args: unknown[]][] = [];
  sessions: AgentSessionSummary[] = [];
  readonly entries: Record<string, AgentSessionEntry[]> = {};
  readonly #listeners = new Set<(envelope: AgentSessionEnvelope) => void>();
  /** What takes its time answers when the test calls one of these; the others answer at once. */
  readonly #answers: Record<string, (() => Promise<unknown>) | undefined> = {};

  /** From now on calls of this method get this answer. */
  answer(name: keyof AgentBridge, answer: () => Promise<unknown>): void {
    // Stays in force until it is set again. The function runs at every call, so it may return a
    // promise that the test settles later.
    this.#answers[name] = answer;
  }

  tell(sessionId: string, payload: object, kind: AgentEnvelopeKind = "agent"): void {
    for (const listener of this.#listeners) listener({ sessionId, kind, payload });
  }

  /**
   * One list of arguments for each call: after openSession("a") and openSession("b"), asking for
   * "openSession" gives [["a"], ["b"]].
   */
  argumentsOf = (name: keyof AgentBridge): unknown[][] =>
    this.calls.filter(([called]) => called === name).map(([, ...args]) => args);

  /**
   * The proxy makes a function for whatever name is asked for, so a method of the bridge needs
   * code here only if its usual answer matters.
   */
  readonly bridge = new Proxy({} as AgentBridge, {
    get:
      (_, name: string) =>
      (...args: unknown[]) => {
        // Returns at once and not as a promise, because the caller gets the function that ends its
        // subscription.
        if (name === "onSessionEvent") {
          const listener = args[0] as (envelope: AgentSessionEnvelope) => void;
          this.#listeners.add(listener);
          return () => this.#listeners.delete(listener);
        }
        this.calls.push([name, ...args]);
        const answer = this.#answers[name];
        return answer ? answer() : Promise.resolve(this.#usual(name, args));
      },
  });

  #usual(name: string, args: unknown[]): unknown {
    const [id] = args as [string];
    if (name === "listSessions") {
      const canvasId = (args[0] as { canvasId?: string } | undefined)?.canvasId;
      const sessions = this.sessions.filter(({ scope }) => !canvasId || scope.canvasId === canvasId);
      return { sessions, unreadable: [] };
    }
    if (name === "openSession") {
      // An unknown id doesn't fail: it gives no summary and an empty list of entries.
      return { summary: this.sessions.find(({ sessionId }) => sessionId === id), entries: this.entries[id] ?? [] };
    }
    if (name === "createSession") {
      const { scope, title = "" } = args[0] as { scope: { canvasId: string }; title?: string };
      // The id comes from the number of sessions there are: with two of them, the next is "new2".
      const session = sessionOf(`new${this.sessions.length}`, scope.canvasId, { title, updatedAt: 2 });
      // Puts the new session first, in a new array, so that one which the test had assigned isn't
      // changed.
      this.sessions = [session, ...this.sessions];
      return session;
    }
    return { ok: true, imported: 0, sessions: [] };
  }
}
