import { cp, mkdir, readdir, realpath } from "node:fs/promises";
import { isAbsolute, join, resolve } from "node:path";
import { PROJECT_ID_PATTERN, sanitizeWorkspaceDirName } from "#lib/assets/names.ts";
import { WORKSPACE } from "#lib/desktop/assets.ts";
import type { Door } from "../channels.ts";
import { assetDoor } from "./asset-door.ts";
import { listedFiles, resolveAssetPath } from "./asset-folder.ts";
import { isMissingError, isRegularFile, isTemporary, publish, stageCopy, withinRoot } from "./files.ts";
import { assertOwner, manifestPath, manifestTarget, readManifestAt } from "./manifest.ts";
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
    return await readdir(target);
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

async function assertComplete(target: string, projectId: string): Promise<void> {
  const manifest = await readManifestAt(target);
  if (!manifest) return;
  assertOwner(manifest, projectId, target);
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
  // The list goes first and whole: by it a copy that was cut off is known again.
  const list = manifestPath(source);
  if (manifest) await publish(await stageCopy(await manifestTarget(target), list));
  // What is still arriving may be gone before it is copied; when it is whole, it goes to the new folder by itself.
  const filter = (path: string) => path !== list && !isTemporary(path);
  await cp(source, target, { recursive: true, force: true, verbatimSymlinks: true, filter });
  await assertComplete(target, projectId);
  return target;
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
  return { path: await queues.move(input.sourcePath, (source) => copyWorkspace(source, input)) };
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

/** Serves the folders of projects, all below one. */
export function registerProjectWorkspaceIpc(hostDoor: Door, root: string): () => void {
  const door = assetDoor(hostDoor);
  const removers = [
    door.handle(
      WORKSPACE.ensureProjectWorkspace,
      ([projectId, title]) => [read.looseText(projectId), read.looseText(title)],
      async ([projectId, title]) => ({ ok: true, path: await ensureWorkspaceDir(root, projectId, title) }),
    ),
    door.handle(
      WORKSPACE.relocateWorkspace,
      ([input]) => [parseRelocationInput(input)],
      async ([input]) => ({ ok: true, ...(await relocateProjectWorkspace(input)) }),
    ),
  ];
  return () => {
    for (const remove of removers) remove();
  };
}
