/*
 * Keeps the requests that wait for a user's answer, in one map shared by all sessions. Asking
 * sends an envelope and returns a promise; whoever answers looks the request up and calls its
 * finish. Abort, timeout and disposal go through the same finish, with no answer. Each change also
 * reports whether the session still waits.
 */
import { randomUUID } from "node:crypto";
import type { AgentEnvelopeKind } from "#lib/desktop/agent.ts";
import type { BrokerOptions } from "../types.ts";

interface Pending<Detail, Answer> {
  sessionId: string;
  detail: Detail;
  send(): void;
  finish(answer?: Answer): void;
}
export interface RequestLimits {
  signal?: AbortSignal | undefined;
  /** In milliseconds; nothing or 0 is no limit. */
  timeout?: number | undefined;
}

/**
 * What sessions ask of the user. Each request that was sent ends once, with its one "resolved": by an answer, or without
 * one by its signal, its time or its session.
 */
export function createPendingRequests<Detail, Answer>(
  kind: AgentEnvelopeKind,
  payloadOf: (requestId: string, detail: Detail) => unknown,
  { send, onWaitingChange }: BrokerOptions,
) {
  const pending = new Map<string, Pending<Detail, Answer>>();
  const keyOf = (sessionId: string, requestId: string) => `${sessionId}:${requestId}`;
  const ofSession = (sessionId: string) => [...pending.values()].filter((request) => request.sessionId === sessionId);
  const reportWaiting = (sessionId: string) => onWaitingChange(sessionId, ofSession(sessionId).length > 0);

  return {
    async ask(sessionId: string, detail: Detail, { signal, timeout = 0 }: RequestLimits = {}) {
      // The abort event of such a signal has already passed, so a listener would never hear it.
      if (signal?.aborted) return undefined;
      const requestId = randomUUID();
      const key = keyOf(sessionId, requestId);
      const { promise, resolve } = Promise.withResolvers<Answer | undefined>();
      const finish = (answer?: Answer) => {
        // Only the first call gets past this. Signal, timer and answer may all arrive, yet
        // "resolved" is sent once.
        if (!pending.delete(key)) return;
        clearTimeout(timer);
        signal?.removeEventListener("abort", end);
        send({ sessionId, kind, payload: { type: "resolved", requestId } });
        // Comes after the delete, so a session's last request reports false.
        reportWaiting(sessionId);
        resolve(answer);
      };
      const end = () => finish();
      const request: Pending<Detail, Answer> = {
        sessionId,
        detail,
        send: () => send({ sessionId, kind, payload: payloadOf(requestId, detail) }),
        finish,
      };
      signal?.addEventListener("abort", end, { once: true });
      const timer = timeout > 0 ? setTimeout(end, timeout) : undefined;
      // Stored before it is sent, so that an answer given during the send already finds it.
      pending.set(key, request);
      request.send();
      reportWaiting(sessionId);
      return promise;
    },
    find: (sessionId: string, requestId: string) => pending.get(keyOf(sessionId, requestId)),
    resend(sessionId: string) {
      // The requestId stays the same, so an answer to either copy ends the one request.
      for (const request of ofSession(sessionId)) request.send();
    },
    disposeSession(sessionId: string) {
      for (const request of ofSession(sessionId)) request.finish();
    },
    dispose() {
      for (const request of [...pending.values()]) request.finish();
    },
  };
}
