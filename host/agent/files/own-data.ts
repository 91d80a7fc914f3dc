import { realpath, stat } from "node:fs/promises";
import { dirname } from "node:path";

/**
 * The agent reads without asking, and what it reads goes to a service: never the program's own data, where the user's
 * keys lie. Compared by what the folders are, not by their names, which differ by case, links and mounts.
 */
export async function refuseOwnData(path: string, ownData: string): Promise<void> {
  const own = await stat(ownData, { bigint: true }).catch(() => undefined);
  if (!own) return;
  for (let inside = await realpath(path); ; inside = dirname(inside)) {
    const { dev, ino } = await stat(inside, { bigint: true });
    if (dev === own.dev && ino === own.ino) throw new Error("不允许访问该路径");
    if (inside === dirname(inside)) return;
  }
}
