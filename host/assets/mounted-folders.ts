import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { holdsFiles } from "../files-below.ts";
import { writeAtomic } from "./files.ts";

/** The places of all disks. Only Linux tells them so, and only there does an empty folder stay where a disk was. */
async function mountPoints(): Promise<Set<string>> {
  const table = await readFile("/proc/self/mountinfo", "utf8").catch(() => "");
  const places = table.split("\n").map((line) => line.split(" ")[4] ?? "");
  return new Set(
    places.map((place) => place.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)))),
  );
}

export type MountedFolders = ReturnType<typeof createMountedFolders>;

/**
 * Folders of projects that are whole disks. While such a disk is away the project seems to have an empty folder: what
 * was written there could never be seen again once the disk is back.
 */
export function createMountedFolders(file: string, readMountPoints = mountPoints) {
  const known: Promise<Set<string>> = readFile(file, "utf8")
    .then((text) => new Set<string>(JSON.parse(text)))
    .catch(() => new Set());
  return {
    async note(folders: readonly string[]): Promise<void> {
      const [noted, mounted] = await Promise.all([known, readMountPoints()]);
      const added = folders.filter((folder) => mounted.has(folder) && !noted.has(folder));
      if (added.length === 0) return;
      for (const folder of added) noted.add(folder);
      await mkdir(dirname(file), { recursive: true });
      await writeAtomic(file, JSON.stringify([...noted]));
    },
    async isAway(folder: string): Promise<boolean> {
      return (await known).has(folder) && !(await readMountPoints()).has(folder) && !(await holdsFiles(folder));
    },
  };
}
