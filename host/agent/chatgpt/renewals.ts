import { setTimeout as pause } from "node:timers/promises";
import type { CredentialStore, OAuthAuth, OAuthCredential } from "@earendil-works/pi-ai";
import { raceAbort } from "#lib/race-abort.ts";
import { messageOf } from "../../channels.ts";
import { CHATGPT_PROVIDER } from "../sessions/tool-selection.ts";

const QUIT_MS = 3_000;

export type Renewals = ReturnType<typeof createRenewals>;

/**
 * Renewing a sign-in spends the stored token, and only the answer holds the next one. So no renewal is ended halfway:
 * whoever waits for it may go, and a late answer is kept.
 */
export function createRenewals(credentials: CredentialStore) {
  /** By the token that each spends, until the next one stands in the file. */
  const answers = new Map<string, Promise<OAuthCredential>>();
  const underWay = new Set<Promise<void>>();

  async function keep(spent: string, answer: Promise<OAuthCredential>): Promise<void> {
    const next = await answer.catch(() => undefined);
    if (next) {
      await credentials.modify(CHATGPT_PROVIDER, async (current) =>
        // Not when the user has signed out meanwhile, or in anew.
        current?.type === "oauth" && current.refresh === spent ? next : undefined,
      );
    }
    answers.delete(spent);
  }

  return {
    refresh:
      (renew: OAuthAuth["refresh"]): OAuthAuth["refresh"] =>
      async (credential, signal) => {
        signal.throwIfAborted();
        const spent = credential.refresh;
        const answer = answers.get(spent) ?? renew(credential, new AbortController().signal);
        answers.set(spent, answer);
        const kept = keep(spent, answer)
          .catch((failure) => console.error("[chatgpt] the renewed sign-in can't be written:", messageOf(failure)))
          .finally(() => underWay.delete(kept));
        underWay.add(kept);
        // The runtime waits for so long only.
        return raceAbort(answer, signal).catch((failure) => {
          throw signal.aborted ? new Error("chatgpt_network_failed") : failure;
        });
      },

    /** Before the program ends. */
    settled: (): Promise<unknown> => Promise.race([Promise.all(underWay), pause(QUIT_MS, undefined, { ref: false })]),
  };
}
