/*
 * Tries the lock with real sockets in one temporary folder, which the tests share: each has to
 * release what it took, or the next start would hand its arguments over instead of running. Both
 * sides of a handover run in this process, except where a program has to end.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { connect } from "node:net";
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
  // The leftover is a plain file that nobody listens on, so connecting fails and counts as no
  // instance.
  expect(await handOverToInstance(folder, [])).toBe(false);

  const first = await takeInstanceLock(folder, []);
  const second = await takeInstanceLock(folder, ["a link", "中文"]);
  expect([first.taken, second.taken]).toEqual([true, false]);
  // The handover came before this listener: its arguments were kept, and are given out as soon as
  // one is added.
  const received = new Promise((resolve) => first.onSecondInstance(resolve));
  expect(await received).toEqual(["a link", "中文"]);
  // Where a connection has no half end, the other side waits for its answer with an open one.
  const waiting = connect(join(folder, "instance.sock"));
  waiting.write("[]\n");
  expect(String(await once(waiting, "data"))).toBe("ok");
  waiting.destroy();
  // Older programs send no break.
  const older = connect(join(folder, "instance.sock"));
  older.end("[]");
  expect(String(await once(older, "data"))).toBe("ok");

  // Takes the socket file away too, so the third start finds a free address.
  first.release();
  const third = await takeInstanceLock(folder, []);
  expect(third.taken).toBe(true);
  third.release();
});

test("a start that meets an ending program waits for its end, and then runs", async () => {
  const told = join(folder, "told");
  // Runs in a process of its own, since the waiting start is let go only when its unanswered
  // connection ends with the program. `told` is written before the exit, so it can be read once
  // the lock is taken.
  const ending = `
    import { writeFileSync } from "node:fs";
    import { takeInstanceLock } from ${JSON.stringify(new URL("./instance-lock.ts", import.meta.url).href)};
    const lock = await takeInstanceLock(${JSON.stringify(folder)}, []);
    let told = "gone";
    lock.onSecondInstance(() => { told += " with the link"; });
    lock.leave();
    console.log("leaving");
    setTimeout(() => {
      lock.release();
      writeFileSync(${JSON.stringify(told)}, told);
      process.exit();
    }, 500);`;
  const program = spawn(process.execPath, ["--input-type=module", "-e", ending]);
  // Waits for the printed word, so that the start surely meets a lock that is already leaving.
  await once(program.stdout, "data");
  const next = await takeInstanceLock(folder, ["a link"]);
  expect([next.taken, await readFile(told, "utf8")]).toEqual([true, "gone"]);
  next.release();
  // The next test expects to find the folder empty.
  await rm(told);
});

test("of several starts at once after a kill exactly one gets through, and hears of the others", async () => {
  for (let round = 0; round < 5; round += 1) {
    await writeFile(join(folder, "instance.sock"), "");
    const starts = await Promise.all(["a", "b", "c", "d"].map((name) => takeInstanceLock(folder, [name])));
    const [first, ...others] = starts.filter(({ taken }) => taken);
    expect(others).toEqual([]);
    const heard: string[] = [];
    first?.onSecondInstance(([name = ""]) => heard.push(name));
    // Four starts less the winner. The empty probes and marks that rivals send are no argument
    // lists, so they aren't heard.
    expect(heard).toHaveLength(3);
    first?.release();
    // Sockets under the rivals' own names must be gone as well.
    expect(await readdir(folder)).toEqual([]);
  }
});
