import { expect, test } from "vitest";
import { createSecretBox } from "./secrets.ts";

function keyStore(stored: { key: string | null }) {
  return () => ({
    read: () => stored.key,
    write(key: string) {
      stored.key = key;
    },
  });
}

test("what one start encrypts the next one reads, and changed data is refused", () => {
  const stored = { key: null };
  const data = createSecretBox(keyStore(stored)).encrypt("密钥 token");
  expect(Buffer.from(data).includes("token")).toBe(false);
  const next = createSecretBox(keyStore(stored));
  expect(next.decrypt(data)).toBe("密钥 token");
  expect(() => next.decrypt(data.with(-20, data.at(-20) === 0 ? 1 : 0))).toThrow();
  expect(() => createSecretBox(keyStore({ key: null })).decrypt(data)).toThrow();
});

test("without a key store nothing is encrypted", () => {
  const locked = createSecretBox(() => {
    throw new Error("locked");
  });
  const forgetful = createSecretBox(() => ({ read: () => null, write: () => {} }));
  for (const box of [locked, forgetful]) {
    expect(box.available()).toBe(false);
    expect(() => box.encrypt("token")).toThrow();
  }
});
