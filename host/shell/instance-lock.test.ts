import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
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

test("of several starts at once after a kill exactly one gets through, and hears of the others", async () => {
  for (let round = 0; round < 5; round += 1) {
    await writeFile(join(folder, "instance.sock"), "");
    const starts = await Promise.all(["a", "b", "c", "d"].map((name) => takeInstanceLock(folder, [name])));
    const [first, ...others] = starts.filter(({ taken }) => taken);
    expect(others).toEqual([]);
    const heard: string[] = [];
    first?.onSecondInstance(([name = ""]) => heard.push(name));
    expect(heard).toHaveLength(3);
    first?.release();
    expect(await readdir(folder)).toEqual([]);
  }
});
