import { mkdir, readFile, realpath, stat } from "node:fs/promises";
import { dirname, isAbsolute, join } from "node:path";
import { MEMORY_BUDGETS } from "#lib/agent/memory-limits.ts";
import { MEMORY_CHANGED } from "#lib/desktop/agent-memory.ts";
import { SerialQueues } from "#lib/serial-queues.ts";
import { isMissingError, isRegularFile, resolveInside, writeAtomic } from "../../assets/files.ts";
import { MANIFEST_DIRECTORY } from "../../assets/manifest.ts";
import { workspaceQueues } from "../../assets/workspace-queues.ts";
import { rename } from "../../busy-files.ts";

const USER_FILE = "MEMORY.md";
const PROJECT_FILE = "memory.md";
const NO_WORKSPACE = "当前会话未绑定项目工作区，无法访问项目记忆";

const CUT_OFF = "（记忆过长已截断，请整理）";
const GUIDE =
  "以上是已保存的记忆，供参考；与用户当前指令冲突时以当前指令为准。当用户表达稳定的偏好、约定或项目背景时，主动调用 memory_write 保存（level 按归属选 user/project；一次性的琐碎信息不存）。禁止在记忆中保存 API Key、令牌等敏感信息。";

export type MemoryWriteMode = "append" | "replace";
export type AgentMemory = ReturnType<typeof createAgentMemory>;

/** The user's memory lies in a folder of the program, a project's memory in its workspace. */
export function createAgentMemory(folder: string) {
  const userFile = join(folder, USER_FILE);
  /** All writes follow one another, so that none undoes another one. */
  const queue = new SerialQueues();
  const inTurn = <T>(task: () => Promise<T>): Promise<T> => queue.run("memory", task);

  async function write(file: string, mode: MemoryWriteMode, content: string, before?: string): Promise<void> {
    await mkdir(dirname(file), { recursive: true });
    // Whoever keeps the file elsewhere and has a link to it here keeps the link.
    const target = await realpath(file).catch(() => file);
    const now = await readText(target);
    if (before !== undefined && before !== now) throw new Error(MEMORY_CHANGED);
    const gap = now === "" || now.endsWith("\n") ? "" : "\n";
    return writeAtomic(target, mode === "replace" ? content : `${now}${gap}${content}\n`);
  }

  async function readProject(workspace: string): Promise<string> {
    if (!(await isThere(await projectFile(workspace)))) await inTurn(() => moveFormerMemory(workspace));
    return readText(await projectFile(workspace));
  }

  const readUser = () => readText(userFile);

  return {
    readUser,
    readProject,
    writeUser: (mode: MemoryWriteMode, content: string, before?: string): Promise<void> =>
      inTurn(() => write(userFile, mode, content, before)),

    async writeProject(workspace: string, mode: MemoryWriteMode, content: string, before?: string): Promise<void> {
      await projectFile(workspace);
      const found = await stat(workspace).catch(() => undefined);
      if (!found || (await workspaceQueues.isAway(workspace))) throw new Error(NO_WORKSPACE);
      if (!found.isDirectory()) throw new Error("项目工作区路径不是目录");
      await inTurn(async () => {
        await moveFormerMemory(workspace);
        await write(await projectFile(workspace), mode, content, before);
      });
    },

    /** What the system prompt tells of both; an empty text when there is nothing. */
    async block(workspace: string | undefined): Promise<string> {
      // The agent can work without its memory.
      const [user, project] = await Promise.all([
        readUser().catch(() => ""),
        workspace ? readProject(workspace).catch(() => "") : "",
      ]);
      const parts = [
        section("### 用户记忆（跨项目生效）", user, MEMORY_BUDGETS.user),
        section("### 项目记忆（仅当前画布项目生效）", project, MEMORY_BUDGETS.project),
      ].filter(Boolean);
      return parts.length > 0 ? ["## 长期记忆", ...parts, GUIDE].join("\n\n") : "";
    },
  };
}

function section(heading: string, memory: string, budget: number): string {
  const text = memory.trim();
  if (!text) return "";
  return `${heading}\n${text.length > budget ? `${text.slice(0, budget)}${CUT_OFF}` : text}`;
}

/**
 * A folder may come from somebody else, with links to files that have nothing to do with it: the agent would write into
 * them without asking, and tell a service what they hold.
 */
async function projectFile(workspace: string): Promise<string> {
  if (!isAbsolute(workspace)) throw new Error(NO_WORKSPACE);
  const root = await realpath(workspace).catch(() => undefined);
  if (!root) return join(workspace, MANIFEST_DIRECTORY, PROJECT_FILE);
  const file = await resolveInside(root, `${MANIFEST_DIRECTORY}/${PROJECT_FILE}`, [MANIFEST_DIRECTORY]);
  if (!file) throw new Error(`项目记忆在工作区之外，拒绝访问：${workspace}`);
  return file;
}

/** Only what isn't there is empty: text that merely can't be read would be lost with the next write. */
async function readText(file: string): Promise<string> {
  try {
    return await readFile(file, "utf8");
  } catch (error) {
    if (isMissingError(error)) return "";
    throw error;
  }
}

async function isThere(file: string): Promise<boolean> {
  try {
    await stat(file);
    return true;
  } catch (error) {
    if (isMissingError(error)) return false;
    throw error;
  }
}

/** Once it lay in plain sight at the top of the workspace. */
async function moveFormerMemory(workspace: string): Promise<void> {
  const former = join(workspace, PROJECT_FILE);
  const file = await projectFile(workspace);
  if ((await isThere(file)) || !(await isRegularFile(former))) return;
  await mkdir(dirname(file), { recursive: true });
  await rename(former, file);
}
