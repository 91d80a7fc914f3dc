import { mkdir, realpath, stat } from "node:fs/promises";
import { isAbsolute } from "node:path";

/** The folder chosen for a new session, or none. */
export async function resolveWorkspaceCwd(chosen: string | undefined): Promise<string | undefined> {
  if (!chosen?.trim()) return undefined;
  if (!isAbsolute(chosen)) throw new Error("工作区必须是绝对路径");
  const folder = await realFolder(chosen);
  if (!folder) throw new Error(`工作区目录不存在：${chosen}`);
  return folder;
}

/** A stored session opens whatever became of its folder. */
export const restoreWorkspaceCwd = async (stored: unknown, fallback: string): Promise<string> =>
  (typeof stored === "string" && isAbsolute(stored) && (await realFolder(stored))) || fallback;

async function realFolder(path: string): Promise<string | undefined> {
  try {
    // Somebody has removed it: made again, as when a file is saved there.
    await mkdir(path, { recursive: true });
    const folder = await realpath(path);
    return (await stat(folder)).isDirectory() ? folder : undefined;
  } catch {
    return undefined;
  }
}
