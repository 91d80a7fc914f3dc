import * as fs from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";

const BUSY = ["EPERM", "EACCES", "EBUSY"];
const PATIENCE = 5000;
const LONGEST_WAIT = 200;

/**
 * On Windows nobody can replace or delete a file that somebody reads, and scanners and the search index look at each new
 * one for a moment. Elsewhere such a refusal is meant.
 */
export async function whenFree<T>(change: () => Promise<T>, platform = process.platform): Promise<T> {
  const end = Date.now() + (platform === "win32" ? PATIENCE : 0);
  for (let wait = 10; ; wait = Math.min(wait * 2, LONGEST_WAIT)) {
    try {
      return await change();
    } catch (error) {
      if (Date.now() >= end || !BUSY.includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
    }
    await pause(wait);
  }
}

/** For all of the host, in place of Node's own. */
export const rename: typeof fs.rename = (from, to) => whenFree(() => fs.rename(from, to));
export const rm: typeof fs.rm = (path, options) => whenFree(() => fs.rm(path, options));
