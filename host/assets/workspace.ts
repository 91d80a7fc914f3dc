import { mkdir, readdir, realpath } from "node:fs/promises";
import { isAbsolute, join, resolve } from "node:path";
import { PROJECT_ID_PATTERN, sanitizeWorkspaceDirName } from "#lib/assets/names.ts";
import { WORKSPACE } from "#lib/desktop/assets.ts";
import type { AppFolders } from "../app-folders.ts";
import type { Door } from "../channels.ts";
import { isLeftByLooking } from "../files-below.ts";
import { assetDoor, reply } from "./asset-door.ts";
import { listedFiles, resolveAssetPath } from "./asset-folder.ts";
import { copyWorkspaceFiles } from "./copy-workspace.ts";
import { isMissingError, isRegularFile, withinRoot } from "./files.ts";
import { assertOwner, type ProjectAssetManifest, readManifestAt } from "./manifest.ts";
import type { MountedFolders } from "./mounted-folders.ts";
import { noteHome, workspaceNow } from "./moved-home.ts";
import { payloadReader } from "./payload.ts";
import { PROJECT_FILES } from "./project-store.ts";
import { type WorkspaceQueues, workspaceQueues } from "./workspace-queues.ts";

export interface WorkspaceRelocationInput {
  projectId: string;
  sourcePath: string;
  targetPath: string;
}

function assertProjectId(projectId: string): void {
  if (!PROJECT_ID_PATTERN.test(projectId)) throw new Error(`非法项目 id：${projectId}`);
}

/** The folder keeps the name that it got from the project's first title. */
export async function ensureWorkspaceDir(root: string, projectId: string, title: string): Promise<string> {
  assertProjectId(projectId);
  const folder = join(root, sanitizeWorkspaceDirName(title, projectId));
  await mkdir(folder, { recursive: true });
  return realpath(folder);
}

async function entriesOf(target: string): Promise<string[]> {
  try {
    return (await readdir(target)).filter((name) => !isLeftByLooking(name));
  } catch (error) {
    if (error instanceof Error && "code" in error && error.code === "ENOTDIR") {
      throw new Error(`目标已存在且不是目录，拒绝覆盖：${target}`);
    }
    if (isMissingError(error)) return [];
    throw error;
  }
}

/** A folder in use is taken only when it is this project's: an earlier move that didn't come to its end. */
async function assertTargetIsFree(target: string, projectId: string): Promise<void> {
  if ((await entriesOf(target)).length === 0) return;
  const manifest = await readManifestAt(target);
  if (!manifest) throw new Error(`目标目录非空且未声明所属项目，拒绝覆盖：${target}`);
  if (manifest.projectId !== projectId) throw new Error(`目标目录属于其他项目，拒绝覆盖：${target}`);
}

async function assertComplete(target: string, manifest: ProjectAssetManifest): Promise<void> {
  for (const { relativePath } of listedFiles(manifest)) {
    const path = await resolveAssetPath(PROJECT_FILES, target, relativePath);
    if (!(await isRegularFile(path))) throw new Error(`资产文件缺失，拒绝绑定：${relativePath}`);
  }
}

async function copyWorkspace(source: string, { projectId, targetPath }: WorkspaceRelocationInput): Promise<string> {
  const manifest = await readManifestAt(source);
  if (manifest) assertOwner(manifest, projectId, source);
  const wanted = resolve(targetPath);
  if (wanted === source) return source;
  if (withinRoot(source, wanted)) throw new Error(`目标目录不能在源工作区内：${targetPath}`);
  await assertTargetIsFree(wanted, projectId);
  await mkdir(wanted, { recursive: true });
  const target = await realpath(wanted);
  if (target === source) return target;
  // A link may lead back into the folder that is being copied.
  if (withinRoot(source, target)) throw new Error(`目标目录不能在源工作区内：${targetPath}`);
  await copyWorkspaceFiles(source, manifest, target);
  if (manifest) await assertComplete(target, manifest);
  return target;
}

/** The old folder is gone, with the user's former home perhaps: the project's files are in the new one, or nowhere. */
async function takeWorkspace({ projectId, targetPath }: WorkspaceRelocationInput, reason: unknown): Promise<string> {
  await assertTargetIsFree(targetPath, projectId);
  if (!(await readManifestAt(targetPath))) throw reason;
  return realpath(targetPath);
}

/**
 * Copies a workspace and answers the new folder once every listed file is there. The old one stays as it is. What
 * is written meanwhile waits, and then goes to the new folder.
 */
export async function relocateProjectWorkspace(
  input: WorkspaceRelocationInput,
  queues: WorkspaceQueues = workspaceQueues,
): Promise<{ path: string }> {
  assertProjectId(input.projectId);
  if (!isAbsolute(input.targetPath)) throw new Error(`目标目录必须是绝对路径：${input.targetPath}`);
  // A disk that goes while it is being copied leaves half a workspace.
  const wasMissing = queues.current(input.sourcePath).then(() => false, isMissingError);
  try {
    return { path: await queues.move(input.sourcePath, (source) => copyWorkspace(source, input)) };
  } catch (error) {
    if (!(await wasMissing)) throw error;
    return { path: await takeWorkspace(input, error) };
  }
}

const read = payloadReader("非法参数");

export function parseRelocationInput(value: unknown): WorkspaceRelocationInput {
  const { projectId, sourcePath, targetPath } = read.fields(value);
  return {
    projectId: read.looseText(projectId),
    sourcePath: read.looseText(sourcePath),
    targetPath: read.looseText(targetPath),
  };
}

async function findMoved(home: string, folders: Record<string, string>): Promise<Record<string, string>> {
  await noteHome(home, Object.values(folders)).catch((error) => console.error("[project-assets]", error));
  const found = Object.entries(folders).map(
    async ([id, folder]) => [id, await workspaceNow(home, id, folder)] as const,
  );
  return Object.fromEntries((await Promise.all(found)).filter(([id, folder]) => folder !== folders[id]));
}

/** Serves the folders of projects. Those that it makes lie all below one. */
export function registerProjectWorkspaceIpc(
  hostDoor: Door,
  { home, workspaces }: AppFolders,
  mounted: MountedFolders,
): () => void {
  const door = assetDoor(hostDoor);
  const note = (folders: string[]) => mounted.note(folders).catch((error) => console.error("[project-assets]", error));
  const removers = [
    door.handle(
      WORKSPACE.ensureProjectWorkspace,
      ([projectId, title]) => [read.looseText(projectId), read.looseText(title)],
      async ([projectId, title]) => ({ ok: true, path: await ensureWorkspaceDir(workspaces, projectId, title) }),
    ),
    door.handle(
      WORKSPACE.relocateWorkspace,
      ([input]) => [parseRelocationInput(input)],
      async ([input]) => {
        const { path } = await relocateProjectWorkspace(input);
        await note([path]);
        return { ok: true, path };
      },
    ),
    door.handle(
      WORKSPACE.findMovedWorkspaces,
      ([folders]) => [read.record(folders, read.looseText)],
      async ([folders]) => {
        await note(Object.values(folders));
        return reply(findMoved(home, folders));
      },
    ),
  ];
  return () => {
    for (const remove of removers) remove();
  };
}
