/*
 * Drives the agent's memory over the page's own channels, against real files in a temporary home.
 * Before each test a fake shell and a host context are built around a fresh home, the memory is
 * started and a window is opened, so that `ask` can invoke the channels from its page. Tests write
 * through `ask` or straight through `memory`, then compare the answers with what lies on disk.
 */
import { access, mkdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { MEMORY_CHANGED } from "#lib/desktop/agent-memory.ts";
import { createHostContext } from "../../context.ts";
import { createFakeShell } from "../../shell/fake.ts";
import { temporaryHome } from "../sessions/test-agent.ts";
import type { AgentMemory } from "./files.ts";
import { startAgentMemory } from "./start.ts";
import { createMemoryTool } from "./tool.ts";

let home: string;
let workspace: string;
let memory: AgentMemory;
let ask: (channel: string, ...args: unknown[]) => Promise<unknown>;

beforeEach(async () => {
  home = await temporaryHome();
  workspace = join(home, "film");
  await mkdir(workspace);
  const shell = createFakeShell();
  const host = createHostContext(shell, { env: {}, platform: "linux" }, home);
  ({ memory } = await startAgentMemory(host));
  host.windows.createWindow();
  const page = shell.windows[0]?.page;
  // Without a page this gives undefined instead of throwing, so a missing window shows up as a
  // failed comparison of the answer.
  ask = async (channel, ...args) => page?.invoke(`agent:memory-${channel}`, ...args);
});

const userFile = () => join(home, ".lumavane/agent/memory/MEMORY.md");
/**
 * The given fields come last and win over the defaults: `write({})` appends "x" to the user
 * memory.
 */
const write = (fields: object) => ask("write", { scope: "user", mode: "append", content: "x", ...fields });

test("what was written before stays, whoever writes at once", async () => {
  await write({ mode: "replace", content: " Likes blue" });
  const lines = Array.from({ length: 20 }, (_, index) => `line ${index}`);
  // All twenty appends start before one has finished. The file must still hold each line in call
  // order, so an append that worked from a stale reading would lose lines and fail here.
  await Promise.all(lines.map((content) => write({ content })));
  expect(await readFile(userFile(), "utf8")).toBe([" Likes blue", ...lines, ""].join("\n"));
  expect(await ask("read", "user", undefined)).toEqual({ ok: true, content: [" Likes blue", ...lines, ""].join("\n") });
});

test("a memory that can't be read is neither empty nor written over", async () => {
  // A folder where the file belongs makes reading fail with EISDIR, which differs from a file that
  // isn't there yet.
  await mkdir(userFile(), { recursive: true });
  expect(await ask("read", "user", undefined)).toMatchObject({ ok: false, error: expect.stringContaining("EISDIR") });
  expect(await write({})).toMatchObject({ ok: false });
  await access(userFile());
  // The prompt goes without a memory that can't be read; the conversation doesn't fail for it.
  expect(await memory.block(workspace)).toBe("");
});

test("a text that was made from an older one replaces nothing newer", async () => {
  // `before` is the text that the edit started from; "" stands for a memory with nothing in it
  // yet.
  const replace = (content: string, before: string) => write({ mode: "replace", content, before });
  expect(await replace("Likes blue\n", "")).toEqual({ ok: true });
  // The replace is called first and still finds "Likes blue\n"; the append then lands behind it,
  // which gives "Likes green\nLives in Rome\n".
  const [edited] = await Promise.all([replace("Likes green", "Likes blue\n"), write({ content: "Lives in Rome" })]);
  expect(edited).toEqual({ ok: true });
  // The line about Rome came in since "Likes green" was written, so this edit is refused and the
  // file keeps both lines.
  expect(await replace("Likes red", "Likes green")).toEqual({ ok: false, error: MEMORY_CHANGED });
  expect(await readFile(userFile(), "utf8")).toBe("Likes green\nLives in Rome\n");
});

test("a link to a memory that is kept elsewhere stays one", async () => {
  await mkdir(join(home, ".lumavane/agent/memory"), { recursive: true });
  await writeFile(join(home, "mine.md"), "Mine");
  await symlink(join(home, "mine.md"), userFile());
  await write({ content: "More" });
  // Read at the link's target: had the write put a new file in place of the link, this would still
  // be "Mine". The missing line break after "Mine" is added by the append.
  expect(await readFile(join(home, "mine.md"), "utf8")).toBe("Mine\nMore\n");
});

test("no link in a project leads its memory out of it", async () => {
  const [own, hidden] = [join(home, "own.md"), join(workspace, ".lumavane")];
  const project = { scope: "project", workspacePath: workspace };
  // Refused both ways, absent from the prompt, and the file outside unchanged.
  const isKept = async () => {
    const refused = { ok: false, error: expect.stringContaining("拒绝访问") };
    expect([await ask("read", "project", workspace), await write(project)]).toEqual([refused, refused]);
    expect([await memory.block(workspace), await readFile(own, "utf8")]).toEqual(["", "Secret"]);
  };
  await writeFile(own, "Secret");
  // First way out: the project's visible memory file is itself a link to a file above the
  // workspace.
  await symlink(own, join(workspace, "memory.md"));
  await isKept();
  // Without `force`, rm throws on a missing path, so this step counts on the first round having
  // left a .lumavane folder behind.
  await rm(hidden, { recursive: true });
  // Second way out: the folder is the link, and .lumavane/memory.md would land in the home.
  await symlink(home, hidden);
  await isKept();
});

test("a project's memory moves out of sight with its first use, and never over another one", async () => {
  const [former, hidden] = [join(workspace, "memory.md"), join(workspace, ".lumavane/memory.md")];
  await writeFile(former, "A film in blue");
  await ask("write", { scope: "project", workspacePath: workspace, mode: "append", content: "At night" });
  expect(await ask("read", "project", workspace)).toEqual({ ok: true, content: "A film in blue\nAt night\n" });
  await expect(access(former)).rejects.toThrow("ENOENT");
  // A file that turns up at the former place later is neither merged nor moved, because the hidden
  // memory already exists.
  await writeFile(former, "Another text");
  expect(await ask("read", "project", workspace)).toEqual({ ok: true, content: "A film in blue\nAt night\n" });
  expect(await readFile(hidden, "utf8")).toBe("A film in blue\nAt night\n");
  expect(await readFile(former, "utf8")).toBe("Another text");
});

test("the system prompt holds as much of both memories as there is room for", async () => {
  expect(await memory.block(workspace)).toBe("");
  await memory.writeProject(workspace, "replace", "A film in blue\n");
  const project = "### 项目记忆（仅当前画布项目生效）\nA film in blue\n\n以上是已保存的记忆";
  expect(await memory.block(workspace)).toContain(`## 长期记忆\n\n${project}`);
  // 2500 characters are within what may be stored, but the block takes the first 2000 and adds a
  // notice that the rest was cut.
  await memory.writeUser("replace", "字".repeat(2500));
  expect(await memory.block(workspace)).toContain(`### 用户记忆（跨项目生效）\n${"字".repeat(2000)}（记忆过长已截断`);
  expect(await memory.block(undefined)).not.toContain("项目记忆");
});

// Each row meets the first check that fails: `{ scope: "all" }` lacks a mode too, but the scope is
// judged earlier. Empty content passes, so the fifth row gets as far as the missing workspace
// path.
test.each([
  ["write", [null], "非法请求"],
  ["write", [{ scope: "all" }], "非法范围"],
  ["write", [{ scope: "user", mode: "add" }], "非法写入模式"],
  ["write", [{ scope: "user", mode: "append", content: "x".repeat(8001) }], "内容过长（上限 8000 字符）"],
  ["write", [{ scope: "project", mode: "append", content: "" }], "缺少工作区路径"],
  ["read", ["project", "film"], "工作区路径必须是绝对路径"],
  ["read", ["all"], "非法范围"],
])("%s %j is refused", async (channel, args, error) => {
  expect(await ask(channel, ...args)).toEqual({ ok: false, error });
});

// Limits are tested on both sides, after trimming: the first row has 2003 characters and is saved
// as 2000. The last row reaches `writeProject` with an empty path, and the memory's own error
// comes back as the answer.
test.each([
  [{ content: `  ${"x".repeat(2000)} ` }, "已保存用户记忆（mode=append），下次会话生效。内容：\nxxx"],
  [{ content: "x".repeat(2001) }, "错误：append 单次最多 2000 字符"],
  [{ content: "x".repeat(8000), mode: "replace" }, "已保存用户记忆（mode=replace）"],
  [{ content: "x".repeat(8001), mode: "replace" }, "错误：replace 最多 8000 字符。"],
  [{ content: " \n" }, "错误：content 不能为空。"],
  [{ level: "project" }, "错误：当前会话未绑定项目工作区，无法访问项目记忆"],
])("the agent writes %j", async (args, answer) => {
  const tool = createMemoryTool(memory, () => undefined);
  const given = { level: "user", mode: "append", content: "x", ...args };
  const { content } = await tool.execute("1", given, undefined, undefined, undefined as never);
  expect(content).toEqual([{ type: "text", text: expect.stringContaining(answer) }]);
});
