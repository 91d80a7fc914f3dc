import { randomBytes } from "node:crypto";
import { Entry } from "@napi-rs/keyring";

/**
 * A process of its own: prints the key that the system's key store keeps for the program, and makes it the first time.
 * The store may ask the user to unlock it, and the call stands still until he answers.
 */
const KEY_BYTES = 32;

// The kernel's key ring, the other choice on Linux, forgets everything with the next start of the machine.
const entry = new Entry("lumavane", "data-key", { linux: { store: "secret-service" } });

function makeKey(): string {
  const key = randomBytes(KEY_BYTES).toString("base64");
  entry.setPassword(key);
  if (entry.getPassword() !== key) throw new Error("The key store keeps nothing");
  return key;
}

process.stdout.write(entry.getPassword() ?? makeKey());
