/*
 * Runs prepareProfile on temporary folders that hold forged browser locks and counts the Singleton
 * links left afterwards. Each case names a machine and a process for the lock; both links go or
 * both stay, so the count is 0 or 2.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readdir, rm, symlink } from "node:fs/promises";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { prepareProfile } from "./profile.ts";

const folders: string[] = [];
const running: ChildProcess[] = [];
afterAll(async () => {
  for (const child of running) child.kill();
  for (const folder of folders) await rm(folder, { recursive: true });
});

/** Gives what is left of the lock. */
async function locksAfter(machine: string, owner: (folder: string) => Promise<number>): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), "lumavane-profile-"));
  folders.push(folder);
  // The target names nothing that exists: the lock is the link's own text, which readlink gives
  // back unresolved.
  await symlink(`${machine}-${await owner(folder)}`, join(folder, "SingletonLock"));
  await symlink("/nowhere", join(folder, "SingletonSocket"));
  await prepareProfile(folder);
  return (await readdir(folder)).filter((name) => name.startsWith("Singleton")).length;
}

test.skipIf(process.platform === "win32")(
  "a lock that bears the machine's old name goes, unless its browser still runs",
  async () => {
    const browser = async (folder: string) => {
      // The trailing "true" keeps the shell from replacing itself with sleep, so its command line
      // still shows the folder that ps is searched for.
      const child = spawn("sh", ["-c", "sleep 60; true", `--user-data-dir=${folder}`]);
      running.push(child);
      await once(child, "spawn");
      return child.pid ?? 0;
    };
    // This process is alive too, but its command line doesn't name the folder, so it doesn't count
    // as the lock's browser.
    const other = async () => process.pid;
    expect(await locksAfter("old-name", other)).toBe(0);
    expect(await locksAfter("old-name", browser)).toBe(2);
    expect(await locksAfter(hostname(), other), "the browser itself knows").toBe(2);
  },
);
