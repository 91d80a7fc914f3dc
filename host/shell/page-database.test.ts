/*
 * Runs setDatabaseAside on throwaway profile folders with real files, modes and locks. makeProfile
 * writes four files that say "old"; the tests change, forbid or lock them, then check the result
 * or the error. With isOpen true the files are kept one by one while the old folder stays; with
 * false the locks are looked up first, and then the whole folder moves.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { appendFile, chmod, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { setDatabaseAside } from "./page-database.ts";

async function makeProfile() {
  const profile = await mkdtemp(join(tmpdir(), "profile-"));
  const database = join(profile, "Default", "IndexedDB");
  const [tables, values] = [join(database, "page.indexeddb.leveldb"), join(database, "page.indexeddb.blob", "1")];
  for (const folder of [tables, values]) await mkdir(folder, { recursive: true });
  // An open database has LOCK and 3.log copied, while 5.ldb and the 7 below the blob folder count
  // as final and are linked, if the disk allows it.
  const files = [join(tables, "LOCK"), join(tables, "3.log"), join(tables, "5.ldb"), join(values, "7")];
  for (const file of files) await writeFile(file, "old");
  return { profile, database, files };
}

test("what is set aside of an open database stays as it was, whatever the browser does with it", async () => {
  const { profile, database, files } = await makeProfile();
  const aside = await setDatabaseAside(profile, true);
  const [lock = "", log = "", ...final] = files;
  // Were the log a hard link, this would turn the kept one into "oldnew" too.
  await appendFile(log, "new");
  for (const file of [lock, ...final]) await rm(file);
  for (const file of files) expect(await readFile(file.replace(database, aside), "utf8")).toBe("old");
});

test.runIf(process.platform !== "win32")("whoever may change nothing there is told the folder", async () => {
  const { profile } = await makeProfile();
  await chmod(profile, 0o755);
  // Neither a new folder beside IndexedDB nor a rename of it is possible now, so both values of
  // isOpen end in the same error.
  await chmod(join(profile, "Default"), 0o555);
  // Root may write everywhere.
  const isRoot = process.getuid?.() === 0;
  if (isRoot) process.seteuid?.(65534);
  try {
    for (const isOpen of [true, false]) {
      await expect(setDatabaseAside(profile, isOpen)).rejects.toThrow(`database_locked:${profile}`);
    }
  } finally {
    if (isRoot) process.seteuid?.(0);
  }
});

test("one that can't be opened is moved, but never from under a browser", async () => {
  const { profile, database, files } = await makeProfile();
  if (process.platform === "linux") {
    // Detached, the child leads a process group of its own, so the negative pid below ends flock
    // and sleep together; a surviving sleep would keep the lock.
    const holder = spawn("flock", [files[0] ?? "", "sh", "-c", "echo locked; exec sleep 60"], { detached: true });
    await once(holder.stdout, "data");
    await expect(setDatabaseAside(profile, false)).rejects.toThrow("open");
    // A Mac has no such list of locks.
    if (existsSync("/usr/bin/lsof")) {
      Object.defineProperty(process, "platform", { value: "darwin" });
      onTestFinished(() => void Object.defineProperty(process, "platform", { value: "linux" }));
      await expect(setDatabaseAside(profile, false)).rejects.toThrow("open");
    }
    process.kill(-(holder.pid ?? 0));
  }
  // The lock goes with the last of its processes.
  const aside = await vi.waitFor(() => setDatabaseAside(profile, false), 5000);
  expect(await readdir(join(profile, "Default"))).toEqual([aside.slice(join(profile, "Default/").length)]);
  for (const file of files) expect(await readFile(file.replace(database, aside), "utf8")).toBe("old");
});
