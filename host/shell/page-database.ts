import { execFile } from "node:child_process";
import { copyFile, link, mkdir, readdir, readFile, stat } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { promisify } from "node:util";
import { DATABASE_LOCKED } from "#lib/desktop/text-copies.ts";
import { rename } from "../busy-files.ts";
import { filesBelow } from "../files-below.ts";

/** A folder of another user, as after a start as root, or on a disk that can only be read. */
const FORBIDDEN = ["EACCES", "EPERM", "EROFS"];

/**
 * Keeps the pages' database in a new folder, as it is now. One that the browser can't open goes there itself, and the
 * pages begin an empty one.
 */
export async function setDatabaseAside(profileDir: string, isOpen: boolean): Promise<string> {
  const place = join(profileDir, "Default", "IndexedDB");
  const time = new Date().toISOString().replace(/\..*/, "").replaceAll(":", "-");
  // Beside the old one: a folder that nobody may write in can't be moved to any other.
  const folder = `${place}-unreadable-${time}`;
  if (!isOpen && (await isLocked(place))) throw new Error("The browser has the page's database open");
  try {
    await (isOpen ? keepFiles(place, folder) : rename(place, folder));
  } catch (error) {
    const isForbidden = FORBIDDEN.includes((error as NodeJS.ErrnoException).code ?? "");
    throw isForbidden ? new Error(DATABASE_LOCKED + profileDir) : error;
  }
  return folder;
}

/** Values and tables are written once, and stay what they are under a second name: that takes neither time nor room. */
async function keepFiles(place: string, folder: string): Promise<void> {
  for await (const path of filesBelow(place)) {
    const kept = join(folder, relative(place, path));
    await mkdir(dirname(kept), { recursive: true, mode: 0o700 });
    const isFinal = path.includes(".indexeddb.blob") || path.endsWith(".ldb");
    if (isFinal) await link(path, kept).catch(() => copyFile(path, kept));
    else await copyFile(path, kept);
  }
}

/** The browser locks a file of each database as long as it has it open. Windows moves nothing that is open. */
async function isLocked(place: string): Promise<boolean> {
  const databases = await readdir(place).catch(() => []);
  const files = databases.map((name) => join(place, name, "LOCK"));
  if (process.platform === "darwin") return files.length > 0 && isOpenOnMac(files);
  const locks = await readFile("/proc/locks", "utf8").catch(() => "");
  const areLocked = files.map((file) =>
    stat(file).then(
      ({ ino }) => locks.includes(`:${ino} `),
      () => false,
    ),
  );
  return (await Promise.all(areLocked)).includes(true);
}

/** `lsof` names the processes that have them open. It ends as a failure when one of the files is open to nobody. */
async function isOpenOnMac(files: string[]): Promise<boolean> {
  const { stdout } = await promisify(execFile)("lsof", ["-t", "--", ...files]).catch((failure) => failure);
  return Boolean(stdout);
}
