/*
 * Checks the secret box with made-up keys in place of the system's key store, then askKeyStore
 * itself against a message bus that accepts a connection and says nothing.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { askKeyStore, createSecretBox } from "./secrets.ts";

/**
 * 32 equal bytes in base64, the length that the box demands; another fill gives another key.
 */
const key = (fill: number) => async () => Buffer.alloc(32, fill).toString("base64");

test("what one start encrypts the next one reads, and changed data is refused", async () => {
  const data = await createSecretBox(key(1)).encrypt("密钥 token");
  expect(Buffer.from(data).includes("token")).toBe(false);
  const next = createSecretBox(key(1));
  expect(await next.decrypt(data)).toBe("密钥 token");
  // The last 16 bytes are the tag, so the 20th from the end lies in the encrypted text. A 0
  // becomes 1 and anything else 0, so the byte really changes.
  await expect(next.decrypt(data.with(-20, data.at(-20) === 0 ? 1 : 0))).rejects.toThrow();
  await expect(createSecretBox(key(2)).decrypt(data)).rejects.toThrow();
});

test("without a key nothing is encrypted; the store is asked once for all, and again after a refusal", async () => {
  // Only the first call fails; later ones give the key.
  const ask = vi.fn(key(1)).mockRejectedValueOnce(new Error("locked"));
  const box = createSecretBox(ask);
  // Both calls begin before the store has answered and share one pending request, so one refusal
  // reaches both.
  expect(await Promise.all([box.available(), box.encrypt("token").catch(() => "refused")])).toEqual([false, "refused"]);
  expect(ask).toHaveBeenCalledOnce();
  expect(await Promise.all([box.available(), box.available()])).toEqual([true, true]);
  expect(ask).toHaveBeenCalledTimes(2);
  expect(await createSecretBox(async () => "").available()).toBe(false);
});

test.runIf(process.platform === "linux")(
  "a key store that doesn't answer holds up nobody, and is given up",
  async () => {
    const folder = await mkdtemp(join(tmpdir(), "lumavane-keys-"));
    const asked = Promise.withResolvers<void>();
    const silent = createServer(() => asked.resolve()).listen(join(folder, "bus"));
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${join(folder, "bus")}`);
    try {
      const begin = performance.now();
      const answer = askKeyStore(8000);
      expect(performance.now() - begin).toBeLessThan(1000);
      // Handles a rejection that comes while the test still waits for the connection; otherwise it
      // would count as unhandled.
      answer.catch(() => {});
      // Shows that the child process did reach the bus, so the failure below isn't just a child
      // that couldn't start.
      await asked.promise;
      await expect(answer).rejects.toThrow("gives no key");
    } finally {
      vi.unstubAllEnvs();
      silent.close();
      await rm(folder, { recursive: true });
    }
  },
);
