import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { handOverToInstance, takeInstanceLock } from "./instance-lock.ts";

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "lumavane-lock-"));
});
afterAll(() => rm(folder, { recursive: true }));

test("one instance for each folder: the others hand their arguments over", async () => {
  // What a killed program leaves behind.
  await writeFile(join(folder, "instance.sock"), "");
  expect(await handOverToInstance(folder, [])).toBe(false);

  const first = await takeInstanceLock(folder, []);
  const second = await takeInstanceLock(folder, ["a link", "中文"]);
  expect([first.taken, second.taken]).toEqual([true, false]);
  const received = new Promise((resolve) => first.onSecondInstance(resolve));
  expect(await received).toEqual(["a link", "中文"]);

  first.release();
  const third = await takeInstanceLock(folder, []);
  expect(third.taken).toBe(true);
  third.release();
});
