/*
 * Opens the agent's memory in the data folder and lets the page read and write it over two
 * channels of the door. The arguments of a request first pass `readScope` or `readWrite`, which
 * return typed values or throw, and only then reach the memory. A failure is answered as `{ ok:
 * false, error }`.
 */
import { isAbsolute, join } from "node:path";
import { MEMORY_LIMIT } from "#lib/agent/memory-limits.ts";
import { fieldsOf, isFilledText, isText } from "#lib/agent/plain.ts";
import { AGENT_MEMORY, type MemoryWriteInput } from "#lib/desktop/agent-memory.ts";
import type { HostContext } from "../../context.ts";
import { type AgentMemory, createAgentMemory } from "./files.ts";

/** What the agent remembers from one conversation to the next, and the page's way to it. */
export async function startAgentMemory({
  door: plainDoor,
  folders,
}: Pick<HostContext, "door" | "folders">): Promise<{ stop(): void; memory: AgentMemory }> {
  const memory = createAgentMemory(join(folders.data, "agent", "memory"));
  const door = plainDoor.with({
    refusal: "不受信任的渲染进程",
    answerFailure: (error) => ({ ok: false, error }),
  });
  // Each `handle` gives back its own remover; `stop` calls them to take both channels off the
  // door.
  const removers = [
    door.handle(AGENT_MEMORY.read, readScope, async ([scope, workspace = ""]) => ({
      ok: true,
      content: await (scope === "user" ? memory.readUser() : memory.readProject(workspace)),
    })),
    door.handle(
      AGENT_MEMORY.write,
      ([input]) => [readWrite(input)],
      async ([write]) => {
        const { mode, content, before } = write;
        if (write.scope === "user") await memory.writeUser(mode, content, before);
        else await memory.writeProject(write.workspacePath, mode, content, before);
        return { ok: true };
      },
    ),
  ];
  return {
    memory,
    stop() {
      for (const remove of removers) remove();
    },
  };
}

function readScope([scope, workspacePath]: unknown[]): ["user" | "project", string?] {
  if (scope === "user") return [scope];
  if (scope !== "project") throw new Error("非法范围");
  return [scope, readWorkspace(workspacePath)];
}

/**
 * A relative path would depend on the host's working directory, so "film" is refused, while
 * "/home/film" passes on Linux.
 */
function readWorkspace(path: unknown): string {
  if (path === undefined || path === null || path === "") throw new Error("缺少工作区路径");
  if (!isText(path) || !isAbsolute(path)) throw new Error("工作区路径必须是绝对路径");
  return path;
}

function readWrite(raw: unknown): MemoryWriteInput {
  // A value without fields, such as null, becomes an empty object and fails at the scope.
  const { scope, mode, content, before, workspacePath } = fieldsOf(raw) ?? {};
  if (!isFilledText(scope)) throw new Error("非法请求");
  if (scope !== "user" && scope !== "project") throw new Error("非法范围");
  if (mode !== "append" && mode !== "replace") throw new Error("非法写入模式");
  // Empty content is allowed. `before` may be left out, but "" is kept as a value of its own.
  if (!isText(content) || (before !== undefined && !isText(before))) throw new Error("非法内容");
  // Counts UTF-16 units, so many emoji count as two or more.
  if (content.length > MEMORY_LIMIT) throw new Error(`内容过长（上限 ${MEMORY_LIMIT} 字符）`);
  return scope === "user"
    ? { scope, mode, content, before }
    : { scope, mode, content, before, workspacePath: readWorkspace(workspacePath) };
}
