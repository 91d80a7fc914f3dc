import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, readlink, rm, writeFile } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

/**
 * What the browser must not do to a page that is a program: offer to translate it, save passwords, restore tabs, or
 * tell of downloads in a bubble that has no toolbar to hang from.
 */
const PREFERENCES = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  credentials_enable_service: false,
  translate: { enabled: false },
  download_bubble: { partial_view_enabled: false },
  session: { restore_on_startup: 5 },
};

/** Makes the folder ready in which the browser keeps its data. */
export async function prepareProfile(folder: string): Promise<void> {
  await removeForeignLock(folder);
  const file = join(folder, "Default", "Preferences");
  if (existsSync(file)) return;
  await mkdir(join(folder, "Default"), { recursive: true, mode: 0o700 });
  await writeFile(file, JSON.stringify(PREFERENCES));
}

/**
 * The browser's own lock names a machine and a process. After a change of the machine's name it takes a left lock for
 * one of another machine, and asks the user to unlock the profile.
 */
async function removeForeignLock(folder: string): Promise<void> {
  const lock = await readlink(join(folder, "SingletonLock")).catch(() => "");
  const [, machine = "", pid = ""] = /^(.*)-(\d+)$/.exec(lock) ?? [];
  if (!lock || machine === hostname() || (await runsWith(folder, pid))) return;
  for (const name of ["Lock", "Cookie", "Socket"]) await rm(join(folder, `Singleton${name}`), { force: true });
}

/** A browser may outlive a killed program by a moment. */
async function runsWith(folder: string, pid: string): Promise<boolean> {
  const found = await promisify(execFile)("ps", ["-ww", "-o", "args=", "-p", pid]).catch(() => ({ stdout: "" }));
  return found.stdout.includes(folder);
}
