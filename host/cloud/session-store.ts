import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { fieldsOf, isFilledText } from "#lib/agent/plain.ts";
import { SerialQueues } from "#lib/serial-queues.ts";
import { isMissingError, publish, stageContent } from "../assets/files.ts";
import { rm } from "../busy-files.ts";
import type { SecretBox } from "../shell/types.ts";
import { CloudFailure } from "./failure.ts";

/** What this device may use the cloud's own models with. */
export interface GatewayCredential {
  tokenId: string;
  secret: string;
  expiresAt: string;
  /** The models that it was issued for. */
  modelIds: string[];
}

/** What outlasts the program. */
export interface StoredSession {
  refreshToken: string;
  deviceId: string;
  gateway?: GatewayCredential;
}

type Change = (current: StoredSession | null) => StoredSession | null;

export interface SessionStore {
  /** Nothing when nobody is signed in, and while the system's key store gives no key. */
  load(): Promise<StoredSession | null>;
  /**
   * The only way to write. The change gets what the file holds now and gives what it shall hold: the same record leaves
   * it as it is, nothing removes it. Settles with what it holds then.
   */
  change(change: Change): Promise<StoredSession | null>;
  /** Waits for nobody, and no change that has begun writes after it. */
  clear(): Promise<void>;
}

const VERSION = 1;

export function createSessionStore(path: string, secrets: SecretBox): SessionStore {
  const queue = new SerialQueues();
  let clearings = 0;
  let publishing = Promise.resolve();
  let clearing = Promise.resolve();

  const remove = () => rm(path, { force: true });

  /** The file first: whoever isn't signed in is never asked to unlock the key store. */
  async function read(): Promise<StoredSession | null> {
    await clearing.catch(() => {});
    let text: string;
    try {
      text = await readFile(path, "utf8");
    } catch (failure) {
      if (!isMissingError(failure)) console.error("[account] the stored sign-in can't be read:", failure);
      return null;
    }
    const { version, ciphertext } = fieldsOf(parse(text)) ?? {};
    if (version === VERSION && typeof ciphertext === "string") {
      if (!(await secrets.available())) return null;
      const content = await secrets.decrypt(Buffer.from(ciphertext, "base64")).catch(() => "");
      const session = parse(content);
      if (isStoredSession(session)) return session;
    }
    await remove().catch(() => {});
    return null;
  }

  async function write(session: StoredSession, isCurrent: () => boolean): Promise<void> {
    if (!isStoredSession(session)) throw new CloudFailure("invalid_auth_session");
    const ciphertext = Buffer.from(await secrets.encrypt(JSON.stringify(session))).toString("base64");
    await mkdir(dirname(path), { recursive: true });
    const staged = await stageContent(path, JSON.stringify({ version: VERSION, ciphertext }), 0o600);
    if (!isCurrent()) return rm(staged.path, { force: true });
    publishing = publish(staged);
    await publishing;
  }

  return {
    load: () => queue.run(path, read),
    change(change) {
      const before = clearings;
      const isCurrent = () => clearings === before;
      return queue.run(path, async () => {
        const current = await read();
        if (!isCurrent()) return null;
        const next = change(current);
        if (next === current) return current;
        if (!next) {
          await remove();
          return null;
        }
        if (!(await secrets.available())) throw new CloudFailure("secure_storage_unavailable");
        await write(next, isCurrent);
        return isCurrent() ? next : null;
      });
    },
    clear() {
      clearings += 1;
      clearing = publishing.catch(() => {}).then(remove);
      return clearing;
    },
  };
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function isStoredSession(value: unknown): value is StoredSession {
  const { refreshToken, deviceId, gateway } = fieldsOf(value) ?? {};
  return isFilledText(refreshToken) && isFilledText(deviceId) && (gateway === undefined || isGateway(gateway));
}

function isGateway(value: unknown): boolean {
  const { tokenId, secret, expiresAt, modelIds } = fieldsOf(value) ?? {};
  if (!isFilledText(tokenId) || !isFilledText(secret) || !isDate(expiresAt) || !Array.isArray(modelIds)) return false;
  return modelIds.length > 0 && modelIds.every(isFilledText) && new Set(modelIds).size === modelIds.length;
}

export const isDate = (value: unknown): value is string => isFilledText(value) && !Number.isNaN(Date.parse(value));
