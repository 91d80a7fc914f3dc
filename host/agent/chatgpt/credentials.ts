/*
 * Stores the subscription's sign-in as one encrypted file and hands it out as a credential store.
 * Reading checks the outer shape, decrypts, then checks the fields; writing goes the other way and
 * puts a finished file in place at the end. Changes wait in a queue and then for a file lock,
 * while plain reads take neither. Another provider reads as having nothing, but trying to change
 * it is an error.
 */
import { mkdir, open, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import type { Credential, CredentialStore, OAuthCredential } from "@earendil-works/pi-ai";
import { fieldsOf, isFilledText } from "#lib/agent/plain.ts";
import { SerialQueues } from "#lib/serial-queues.ts";
import { isMissingError, publish, stageContent } from "../../assets/files.ts";
import { rm } from "../../busy-files.ts";
import type { SecretBox } from "../../shell/types.ts";
import { CHATGPT_PROVIDER } from "../sessions/tool-selection.ts";

const VERSION = 1;
/** A lock that a killed program left behind is given up after ten seconds. */
const LOCK_PATIENCE = { retries: 15, minTimeout: 100, maxTimeout: 1000 };

/**
 * More than a message: `modify` compares against it to tell unreadable content from a failure of
 * the disk or the key store.
 */
const SPOILT = "invalid_chatgpt_credentials";

/** Keeps what a sign-in gave in one encrypted file, for the agent runtime too. */
export function createCredentialStore(path: string, secrets: SecretBox): CredentialStore {
  const queue = new SerialQueues();

  async function mustWork(): Promise<void> {
    if (!(await secrets.available())) throw new Error("chatgpt_protection_unavailable");
  }

  async function read(): Promise<OAuthCredential | undefined> {
    let text: string;
    try {
      text = await readFile(path, "utf8");
    } catch (cause) {
      if (isMissingError(cause)) return undefined;
      throw new Error("chatgpt_storage_failed", { cause });
    }
    // Asked only once a file was found, so that without a sign-in the user isn't bothered by the
    // key store.
    await mustWork();
    try {
      return checked(JSON.parse(await secrets.decrypt(Buffer.from(readCiphertext(text), "base64"))));
    } catch {
      throw new Error(SPOILT);
    }
  }

  /** One change after the other, in this program and in any other that keeps the same file. */
  const inTurn = <T>(signal: AbortSignal | undefined, change: () => Promise<T>): Promise<T> =>
    queue.run("file", async () => {
      signal?.throwIfAborted();
      await mustWork();
      await mkdir(dirname(path), { recursive: true });
      const lockTarget = `${path}.lock-target`;
      // Opening for append creates the file if needed. The lock has a file of its own, since the
      // credentials may not exist yet or may be deleted under it.
      await (await open(lockTarget, "a", 0o600)).close();
      const { lock } = await import("proper-lockfile");
      // Without a listener a lock that was taken away ends the program.
      const unlock = await lock(lockTarget, {
        retries: LOCK_PATIENCE,
        onCompromised: (error) => console.error("[chatgpt]", error.message),
      });
      try {
        // Checked again, because waiting for the lock can take seconds.
        signal?.throwIfAborted();
        return await change();
      } finally {
        // A failed unlock must not replace the result or the error of the change.
        await unlock().catch(() => {});
      }
    });

  async function write(credential: OAuthCredential, signal: AbortSignal | undefined): Promise<void> {
    const ciphertext = Buffer.from(await secrets.encrypt(JSON.stringify(credential))).toString("base64");
    const staged = await stageContent(path, JSON.stringify({ version: VERSION, ciphertext }), 0o600);
    // Last chance to give up: the staged file is removed and the old sign-in stays. Publishing
    // isn't interrupted.
    if (signal?.aborted) await rm(staged.path, { force: true });
    signal?.throwIfAborted();
    await publish(staged);
  }

  return {
    async read(providerId, { signal } = {}) {
      signal?.throwIfAborted();
      return providerId === CHATGPT_PROVIDER ? read() : undefined;
    },
    async list({ signal } = {}) {
      signal?.throwIfAborted();
      return (await read()) ? [{ providerId: CHATGPT_PROVIDER, type: "oauth" }] : [];
    },
    async modify(providerId, change, { signal } = {}) {
      mustBeOurs(providerId);
      return inTurn(signal, async () => {
        // After a change of the key store nobody can read it again: a new sign-in takes its place.
        const current = await read().catch((failure: Error) => {
          if (failure.message !== SPOILT) throw failure;
          return undefined;
        });
        // Runs under the lock, so `current` can't be outdated by another change in turn.
        const next = await change(current);
        signal?.throwIfAborted();
        // No new value means no change: the file stays as it is.
        if (!next) return current;
        const credential = checked(next);
        await write(credential, signal);
        return credential;
      });
    },
    async delete(providerId, { signal } = {}) {
      mustBeOurs(providerId);
      await inTurn(signal, () => rm(path, { force: true }));
    },
  };
}

function mustBeOurs(providerId: string): void {
  if (providerId !== CHATGPT_PROVIDER) throw new Error("unsupported_credential_provider");
}

function readCiphertext(text: string): string {
  const { version, ciphertext, ...others } = fieldsOf(JSON.parse(text)) ?? {};
  if (version !== VERSION || !isFilledText(ciphertext) || Object.keys(others).length > 0) throw new Error(SPOILT);
  return ciphertext;
}

function checked(raw: Credential | unknown): OAuthCredential {
  const { type, access, refresh, expires } = fieldsOf(raw) ?? {};
  // An `expires` in the past passes, since a key that has ended can still be renewed.
  if (type !== "oauth" || !isFilledText(access) || !isFilledText(refresh) || !Number.isFinite(expires)) {
    throw new Error(SPOILT);
  }
  // The object itself goes back, so further fields such as `accountId` are kept.
  return raw as OAuthCredential;
}
