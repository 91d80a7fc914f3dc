import { mkdir, realpath, stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { workspaceNow } from "../../assets/moved-home.ts";
import { workspaceQueues } from "../../assets/workspace-queues.ts";
import { messageOf } from "../../channels.ts";

/** A project's folder as a conversation knows it from its beginning. */
export interface Workspace {
  path: string;
  projectId: string;
}

/** The folder chosen for a new session, or none. */
export async function resolveWorkspaceCwd(chosen: string | undefined): Promise<string | undefined> {
  if (!chosen?.trim()) return undefined;
  if (!isAbsolute(chosen)) throw new Error("工作区必须是绝对路径");
  const folder = await realFolder(chosen);
  if (!folder) throw new Error(`工作区目录不存在：${chosen}`);
  return folder;
}

/** Where a project's folder is now. A prompt makes one again that is gone, if that is the program's to do. */
export async function findWorkspace(
  { path, projectId }: Workspace,
  { home, mayMake }: { home: string; mayMake: boolean },
): Promise<string | undefined> {
  if (!isAbsolute(path)) return undefined;
  const found = await realFolder(await workspaceNow(home, projectId, path));
  if (found && (await workspaceQueues.isAway(found))) return undefined;
  if (found || !mayMake) return found;
  await workspaceQueues.place(path).catch(() => {});
  return realFolder(path);
}

/** For conversations and their work: without it there is neither. */
export async function makeOwnFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true }).catch((failure) => {
    throw new Error(`Agent 目录初始化失败：${messageOf(failure)}`);
  });
}

async function realFolder(path: string): Promise<string | undefined> {
  try {
    const folder = await realpath(path);
    return (await stat(folder)).isDirectory() ? folder : undefined;
  } catch {
    return undefined;
  }
}
