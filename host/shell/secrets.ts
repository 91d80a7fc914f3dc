import { execFile } from "node:child_process";
import { createCipheriv, createDecipheriv } from "node:crypto";
import { extname } from "node:path";
import { fileURLToPath } from "node:url";
import type { SecretBox } from "./types.ts";

/** Beside this module, from its source and in the build alike. */
const KEY_STORE = fileURLToPath(new URL(`key-store${extname(import.meta.url)}`, import.meta.url));
/** As long as someone may take to find and type the password of the key store. */
const PATIENCE_MS = 120_000;

/** Asks the system's key store for the program's one key. Fails when there is no store, or the user keeps it locked. */
export function askKeyStore(patience = PATIENCE_MS): Promise<string> {
  return new Promise((resolve, reject) => {
    const options = { timeout: patience, killSignal: "SIGKILL" } as const;
    const child = execFile(process.execPath, [KEY_STORE], options, (error, key) => {
      process.off("exit", end);
      if (error) reject(new Error("The system's key store gives no key"));
      else resolve(key);
    });
    const end = () => void child.kill("SIGKILL");
    process.once("exit", end);
  });
}

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Texts encrypted with a random key that the system's key store keeps. Without one nothing can be encrypted. */
export function createSecretBox(askForKey: () => Promise<string> = askKeyStore): SecretBox {
  let loading: Promise<Buffer> | null = null;

  async function readKey(): Promise<Buffer> {
    const key = Buffer.from(await askForKey(), "base64");
    if (key.length !== KEY_BYTES) throw new Error("The system's key store gives another kind of key");
    return key;
  }

  /** Asked once for all who need it; after a failure the next one asks again. */
  function loadKey(): Promise<Buffer> {
    loading ??= readKey().catch((error) => {
      loading = null;
      throw error;
    });
    return loading;
  }

  return {
    available: () =>
      loadKey().then(
        () => true,
        () => false,
      ),
    async encrypt(text) {
      const key = await loadKey();
      const nonce = crypto.getRandomValues(new Uint8Array(NONCE_BYTES));
      const cipher = createCipheriv("aes-256-gcm", key, nonce);
      return new Uint8Array(Buffer.concat([nonce, cipher.update(text, "utf8"), cipher.final(), cipher.getAuthTag()]));
    },
    async decrypt(data) {
      const decipher = createDecipheriv("aes-256-gcm", await loadKey(), data.subarray(0, NONCE_BYTES), {
        authTagLength: TAG_BYTES,
      });
      decipher.setAuthTag(data.subarray(-TAG_BYTES));
      const text = Buffer.concat([decipher.update(data.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()]);
      return text.toString("utf8");
    },
  };
}
