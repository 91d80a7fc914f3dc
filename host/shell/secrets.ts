import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { Entry } from "@napi-rs/keyring";
import type { SecretBox } from "./types.ts";

/** Where the one key lies: the system's own key store. */
export interface KeyStore {
  /** Both throw when there is no store, or the user keeps it locked. */
  read(): string | null;
  write(key: string): void;
}

const systemKeyStore = (): KeyStore => {
  // The kernel's key ring, the other choice on Linux, forgets everything with the next start of the machine.
  const entry = new Entry("lumavane", "data-key", { linux: { store: "secret-service" } });
  return { read: () => entry.getPassword(), write: (key) => entry.setPassword(key) };
};

const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Texts encrypted with a random key that the system's key store keeps. Without one nothing can be encrypted. */
export function createSecretBox(open: () => KeyStore = systemKeyStore): SecretBox {
  let key: Buffer | null = null;

  function loadKey(): Buffer {
    if (key) return key;
    const store = open();
    const stored = store.read();
    const loaded = stored ? Buffer.from(stored, "base64") : randomBytes(32);
    if (!stored) {
      store.write(loaded.toString("base64"));
      if (store.read() !== loaded.toString("base64")) throw new Error("The key store keeps nothing");
    }
    key = loaded;
    return key;
  }

  return {
    available() {
      try {
        return loadKey().length === 32;
      } catch {
        return false;
      }
    },
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", loadKey(), nonce);
      return new Uint8Array(Buffer.concat([nonce, cipher.update(text, "utf8"), cipher.final(), cipher.getAuthTag()]));
    },
    decrypt(data) {
      const decipher = createDecipheriv("aes-256-gcm", loadKey(), data.subarray(0, NONCE_BYTES), {
        authTagLength: TAG_BYTES,
      });
      decipher.setAuthTag(data.subarray(-TAG_BYTES));
      const text = Buffer.concat([decipher.update(data.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()]);
      return text.toString("utf8");
    },
  };
}
