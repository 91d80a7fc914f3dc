/*
 * Drives the skill handling against real files in a temporary home, mostly as a page would:
 * start() brings up the skills on a fake shell and sets the shared `ask`, `skills` and `shell`, so
 * it has to run before any of the three is used. Tests that put files in place before or after it
 * choose what the start itself sees and what only a later scan finds. Two tests build the runtime
 * themselves instead, with a loader that they can make fail or interrupt. What a call answered is
 * often checked a second time on disk, where leftovers would show.
 */
import promises, {
  access,
  chmod,
  chown,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  symlink,
  writeFile,
} from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import type { SkillSnapshotResult } from "#lib/desktop/skills.ts";
import { parseSkillMarkdown } from "#lib/skills/skill-file.ts";
import { createHostContext } from "../../context.ts";
import { createFakeShell } from "../../shell/fake.ts";
import { temporaryHome } from "../sessions/test-agent.ts";
import type { AgentSkills } from "../types.ts";
import { loadSkills } from "./loader.ts";
import { createSkillRuntime } from "./runtime.ts";
import { DEFAULT_SOURCES } from "./sources.ts";
import { startSkills } from "./start.ts";

let home: string;
let appFolder: string;
let ask: (channel: string, ...args: unknown[]) => Promise<unknown>;
let skills: AgentSkills;
let shell: ReturnType<typeof createFakeShell>;

// A new home for each test keeps skills and leftovers of one from turning up in the next. The app
// folder is only worked out here, not made, so a test can also see whether something created it.
beforeEach(async () => {
  home = await temporaryHome();
  appFolder = join(home, ".lumavane/skills");
});

async function put(path: string, content: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, content);
}
/**
 * `more` stands right before the closing dashes, so it has to end with a line break of its own;
 * without one the header would not be closed.
 */
const skillText = (name: string, more = "") => `---\nname: ${name}\ndescription: When ${name}\n${more}---\n\nDo it\n`;
const putSkill = (folder: string, name: string, more?: string) =>
  put(join(folder, name, "SKILL.md"), skillText(name, more));

/**
 * Without an argument startSkills falls back to the skills it ships; `names: []` starts with none.
 * A second call in one test acts as a restart on the same home: it replaces the shell and `ask`,
 * while the files stay.
 */
async function start(shipped?: { folder: string; names: string[] }): Promise<void> {
  shell = createFakeShell();
  const host = createHostContext(shell, { env: {}, platform: "linux" }, home);
  ({ skills } = await startSkills(host, shipped));
  host.windows.createWindow();
  const page = shell.windows[0]?.page;
  ask = async (channel, ...args) => page?.invoke(`skills:${channel}`, ...args);
}
const scan = async (force = false) => (await ask("scan", force)) as SkillSnapshotResult;
const names = async () => (await scan()).snapshot.skills.map(({ name }) => name);

test("the shipped skills come back as they are with each start, and what lies beside them stays", async () => {
  await start();
  // In alphabetical order, so that the same list fits the sorted folder listing below, and
  // slice(0, 2) leaves out just the removed skill-creator.
  const shipped = ["character-four-view", "lumavane-director", "skill-creator"];
  const { snapshot } = await scan();
  expect(snapshot.skills).toEqual(
    shipped.map((name) => expect.objectContaining({ name, source: "app", displayName: expect.any(String) })),
  );
  expect(snapshot.diagnostics).toEqual([]);

  const director = join(appFolder, "lumavane-director/SKILL.md");
  const text = await readFile(director, "utf8");
  // Three changes to be met by the next start: a shipped file with other text, which must be put
  // back, a file beside it, which must stay, and a removed skill, which must return.
  await writeFile(director, skillText("lumavane-director"));
  await writeFile(join(dirname(director), "notes.md"), "Mine");
  expect(await ask("remove", "skill-creator")).toEqual({ ok: true });
  expect(await names()).toEqual(shipped.slice(0, 2));
  // Stands for a copy that was broken off. The exact listing after the restart shows that it was
  // cleared away.
  await mkdir(join(appFolder, ".unfinished-1"));
  await start();
  expect(await names()).toEqual(shipped);
  expect(await readFile(director, "utf8")).toBe(text);
  expect((await readdir(appFolder)).sort()).toEqual(shipped);
  expect(await ask("read", "lumavane-director")).toMatchObject({ files: ["SKILL.md", "notes.md"] });
});

test("a shipped skill whose place is taken is told of, and the others come all the same", async () => {
  // The failed seeding is also logged; only that one call is silenced, so further errors would
  // still be printed.
  vi.spyOn(console, "error").mockImplementationOnce(() => {});
  // The folder b exists without a SKILL.md, so it counts as someone else's and isn't replaced. The
  // name c has no folder among the shipped ones, hence its ENOENT. Only a can be installed.
  await put(join(appFolder, "b/mine.txt"), "Mine");
  for (const name of ["a", "b"]) await putSkill(join(home, "shipped"), name);
  await start({ folder: join(home, "shipped"), names: ["a", "b", "c"] });
  expect(shell.errorBoxes).toEqual([
    {
      title: "Skill 初始化失败",
      text: expect.stringMatching(/^内置 skill 初始化失败：b: b target already exists without SKILL.md; c: ENOENT/),
    },
  ]);
  expect(await names()).toEqual(["a"]);
});

test("of two new skills with one name the first wins, and both are whole", async () => {
  await start({ folder: home, names: [] });
  const write = (instructions: string) => ask("write", "grid", { description: "When asked", instructions });
  // Both are asked for before either has answered, so they overlap. Reading the skill afterwards
  // shows that the loser left nothing of its text in the winner's folder.
  const outcomes = await Promise.all([write("One"), write("Two")]);
  expect(outcomes).toEqual([{ ok: true }, { ok: false, error: "skill already exists" }]);
  expect(await ask("read", "grid")).toMatchObject({ instructions: "One", files: ["SKILL.md"] });
  expect(await ask("write", "../grid", { description: "x", instructions: "" })).toEqual({
    ok: false,
    error: "invalid skill name",
  });
  // Neither the refused names nor the lost race may leave a folder behind, hidden ones included.
  expect(await readdir(appFolder)).toEqual(["grid"]);
});

test("a folder is imported under the name in its header, without links", async () => {
  await start({ folder: home, names: [] });
  const source = join(home, "Downloaded");
  // The byte order mark before the header must not hide it. The folder is called Downloaded, so
  // the name grid can only come from the header.
  await put(join(source, "SKILL.md"), `\uFEFF${skillText("grid")}`);
  await put(join(source, "parts/list.md"), "List");
  await symlink("/etc", join(source, "parts/etc"));
  expect(await ask("import", source)).toEqual({ name: "grid" });
  expect(await ask("read", "grid")).toMatchObject({
    files: ["SKILL.md", "parts/list.md"],
    path: join(appFolder, "grid"),
  });
  // access follows links, and /etc exists: had the link been copied, this would succeed. ENOENT
  // therefore shows that it was left out.
  await expect(access(join(appFolder, "grid/parts/etc"))).rejects.toThrow("ENOENT");
  expect(await ask("import", source)).toEqual({ name: "grid", error: "skill already exists" });
  // A folder without a SKILL.md gives null, while one whose file has no header gives an error with
  // an empty name, since there was none to read.
  expect(await ask("import", home)).toBeNull();
  await put(join(home, "SKILL.md"), "Text");
  expect(await ask("import", home)).toEqual({ name: "", error: "missing frontmatter" });
});

test("what the agent would leave out for its length isn't imported", async () => {
  await start({ folder: home, names: [] });
  const bring = async (name: string, description: string) => {
    await put(join(home, "Downloaded/SKILL.md"), `---\nname: ${name}\ndescription: ${description}\n---\nDo it\n`);
    return ask("import", join(home, "Downloaded"));
  };
  // The longest that are still accepted, as the import at the end shows. The character takes three
  // bytes in UTF-8, so 1024 of them pass only because characters are counted, not bytes.
  const [name, description] = ["a".repeat(64), "图".repeat(1024)];
  expect(await bring(`${name}a`, "When asked")).toMatchObject({ error: "name is too long" });
  // Both are 1025 characters long: the first by its added letter, the second by the line break
  // that a YAML block after `|` keeps at its end.
  for (const long of [`${description}b`, `|\n  ${description}\nlicense: MIT`]) {
    expect(await bring("grid", long)).toEqual({ name: "grid", error: "description is too long" });
  }
  // The refusals come before anything is written: not even the folder above the app's skills has
  // been made.
  expect(await readdir(home)).not.toContain(".lumavane");
  expect(await bring(name, description)).toEqual({ name });
  expect(await names()).toEqual([name]);
});

test("a skill whose file is called skill.md is one where case makes no difference", async () => {
  await start({ folder: home, names: [] });
  const source = join(home, "Downloaded");
  await put(join(source, "skill.md"), skillText("grid"));
  await put(join(source, "list.md"), "List");
  // Taken before the replacement and under the same name as the import, so that the replacement
  // calls the real function and not itself.
  const { readFile } = promises;
  // Imitates a file system that ignores case: asked for SKILL.md in the source, it reads skill.md.
  // Other paths go through as they are.
  promises.readFile = ((path: string, ...how: []) =>
    readFile(path === join(source, "SKILL.md") ? join(source, "skill.md") : path, ...how)) as typeof readFile;
  // Named imports of a built-in module keep their old value until this call, so code that imported
  // readFile by name would not meet the replacement.
  syncBuiltinESMExports();
  try {
    expect(await ask("import", source)).toEqual({ name: "grid" });
  } finally {
    // Both steps are needed again, or later tests would go on reading through the replacement.
    promises.readFile = readFile;
    syncBuiltinESMExports();
  }
  // The copy carries the usual spelling, although the source had the other one.
  expect(await ask("read", "grid")).toMatchObject({ files: ["SKILL.md", "list.md"] });
});

test("folders that nobody may write in are no obstacle to clearing a skill away", async () => {
  // Root may write everywhere.
  const isRoot = process.getuid?.() === 0;
  // The home changes hands while the process is still root; afterwards it could neither give it
  // away nor write in it.
  if (isRoot) await chown(home, 65534, 65534);
  if (isRoot) process.seteuid?.(65534);
  try {
    const source = join(home, "Downloaded");
    await put(join(source, "SKILL.md"), skillText("grid"));
    await put(join(source, "parts/list.md"), "List");
    // Mode 0o555 allows listing and entering but no writing, so the file inside can't be deleted
    // until the folder's mode is changed.
    await chmod(join(source, "parts"), 0o555);
    // The leftover must be there before the start, which is when unfinished folders are cleared.
    await put(join(appFolder, ".unfinished-1/parts/list.md"), "List");
    await chmod(join(appFolder, ".unfinished-1/parts"), 0o555);
    await start({ folder: home, names: [] });
    expect(await ask("import", source)).toEqual({ name: "grid" });
    expect(await ask("import", source)).toEqual({ name: "grid", error: "skill already exists" });
    expect(await readdir(appFolder)).toEqual(["grid"]);
    expect(await ask("remove", "grid")).toEqual({ ok: true });
    expect(await readdir(appFolder)).toEqual([]);
  } finally {
    // The user applies to the whole process, so without this later tests would run without root's
    // rights too.
    if (isRoot) process.seteuid?.(0);
  }
});

test("the first of the sources keeps a name, and only those that are on count", async () => {
  await start({ folder: home, names: [] });
  await putSkill(appFolder, "grid");
  const shared = join(home, ".agents/skills");
  await putSkill(shared, "grid");
  await putSkill(shared, "film", "disable-model-invocation: true\n");
  // The folder is called other but the header says wrong; such a skill is left out and reported.
  await put(join(shared, "other/SKILL.md"), skillText("wrong"));
  expect(await names()).toEqual(["grid"]);
  // Until this source is switched on, film stays unseen although its file is there: the scan above
  // finds grid alone.
  const on = { ...DEFAULT_SOURCES, agentsGlobal: true };
  const { snapshot } = (await ask("configure", on)) as SkillSnapshotResult;
  expect(snapshot.revision).toBe(1);
  expect(snapshot.skills.map(({ name, manualOnly }) => [name, manualOnly])).toEqual([
    ["grid", false],
    ["film", true],
  ]);
  // The count is 2 because grid is counted here although the app's own grid wins the name; the
  // mismatched skill isn't counted.
  expect(snapshot.sources.find(({ key }) => key === "agentsGlobal")).toMatchObject({ skillCount: 2, error: null });
  expect(snapshot.diagnostics).toEqual([
    expect.stringMatching(/^\[agentsGlobal\] name "wrong" does not match.*other\/SKILL\.md$/),
    `Skill "grid" 冲突：保留 ${join(appFolder, "grid/SKILL.md")}，忽略 ${join(shared, "grid/SKILL.md")}`,
  ]);
  // Setting the same preferences again changes nothing in the list, so the revision stays at 1.
  expect(((await ask("configure", on)) as SkillSnapshotResult).snapshot.revision).toBe(1);
});

test("a prompt calls a skill by its name, one that only runs when called too", async () => {
  await start({ folder: home, names: [] });
  await putSkill(appFolder, "grid");
  await putSkill(appFolder, "film", "disable-model-invocation: true\n");
  const plain = await skills.prepareTurn(" Hello ");
  expect(plain).toMatchObject({
    text: "Hello",
    promptBlock: expect.stringContaining(join(appFolder, "grid/SKILL.md")),
  });
  // A skill with disable-model-invocation is kept from the agent until a prompt calls it by name,
  // as `$film` does below.
  expect(plain.promptBlock).not.toContain("film");
  expect(plain.promptBlock).toContain("read it with the read tool using the absolute path.");
  const called = await skills.prepareTurn("$film now");
  expect(called).toEqual({ text: "/film now", promptBlock: expect.stringContaining(join(appFolder, "film/SKILL.md")) });
  expect(await skills.prepareTurn("/gone")).toMatchObject({ refusal: "找不到可用 Skill：gone" });
});

test("after a failed refresh the old list is shown, and only prompts that call a skill are refused", async () => {
  await putSkill(appFolder, "grid");
  let failure: Error | undefined;
  // The loader looks at `failure` on each call, so the test can break the refresh and mend it
  // again without a new runtime.
  const runtime = createSkillRuntime({ home, cwd: home, appFolder }, async (folders) => {
    if (failure) throw failure;
    return loadSkills(folders);
  });
  await runtime.snapshot();
  failure = new Error("disk gone");
  // Without this the runtime has no reason to load again, and the failure would go unnoticed.
  runtime.markChanged();
  const error = "Skill 刷新失败：[app] disk gone";
  const result = await runtime.snapshot();
  expect(result).toMatchObject({ fresh: false, error, snapshot: { revision: 1, diagnostics: [error] } });
  expect(result.snapshot.skills).toHaveLength(1);
  expect(result.snapshot.sources[0]).toMatchObject({ key: "app", error: "disk gone" });
  expect(await runtime.agentView()).toEqual({ ok: false, error });
  await rm(join(appFolder, "grid"), { recursive: true });
  // The folder is gone by now, so the text can only come from what the last good load kept.
  expect(await runtime.readFile("grid")).toBe(skillText("grid"));
  failure = undefined;
  // Nobody marked a change since the failure: a failed refresh leaves the list out of date, so the
  // next snapshot loads again by itself.
  expect(await runtime.snapshot()).toMatchObject({ fresh: true, snapshot: { skills: [] } });
});

test("what changes while skills are gathered isn't missed", async () => {
  await putSkill(appFolder, "grid");
  let during = async () => {};
  const runtime = createSkillRuntime({ home, cwd: home, appFolder }, async (folders) => {
    const loaded = await loadSkills(folders);
    // Runs after the folders were read but before the result is handed over, so the skill added
    // here is missing from that first load.
    await during();
    return loaded;
  });
  during = async () => {
    // Switches itself off first, or the load it causes would mark another change in turn.
    during = async () => {};
    await putSkill(appFolder, "late");
    runtime.markChanged();
  };
  const { snapshot } = await runtime.snapshot();
  expect(snapshot).toMatchObject({ revision: 1, skills: [{ name: "grid" }, { name: "late" }] });
});

test("nothing outside of a skill's folder is read through it", async () => {
  await start({ folder: home, names: [] });
  await putSkill(appFolder, "grid");
  await put(join(appFolder, "grid/parts/list.md"), "List");
  await put(join(home, "secret"), "Secret");
  // One link to a file and one to a folder, since a link in the middle of a path (`home/secret`)
  // has to be refused as much as one at its end.
  await symlink(join(home, "secret"), join(appFolder, "grid/link"));
  await symlink(home, join(appFolder, "grid/home"));
  const read = (path?: string) => ask("read-file", "grid", path);
  expect(await read()).toEqual({ ok: true, content: skillText("grid") });
  expect(await read("parts/list.md")).toEqual({ ok: true, content: "List" });
  expect(await read("../x")).toEqual({ ok: false, error: "Skill 路径越界" });
  // An absolute path replaces the skill's folder when the two are resolved, so it is caught by the
  // same check as `../x`.
  expect(await read("/etc/passwd")).toEqual({ ok: false, error: "Skill 路径越界" });
  expect(await read("link")).toEqual({ ok: false, error: "不允许读取 Skill 符号链接" });
  expect(await read("home/secret")).toEqual({ ok: false, error: "不允许读取 Skill 符号链接" });
  expect(await read("parts")).toEqual({ ok: false, error: "只允许读取 Skill 目录内的普通文件" });
  // The files are the same as before, but the skill's folder is itself a link now, and that alone
  // is enough to refuse.
  await rename(join(appFolder, "grid"), join(home, "moved"));
  await symlink(join(home, "moved"), join(appFolder, "grid"));
  expect(await read()).toEqual({ ok: false, error: "不允许读取 Skill 符号链接" });
});

test("each shipped skill says when to use it and fits the editor", async () => {
  const folder = new URL("../../resources/", import.meta.url);
  for (const name of await readdir(folder)) {
    const read = parseSkillMarkdown(await readFile(new URL(`${name}/SKILL.md`, folder), "utf8"));
    expect(read).toMatchObject({ ok: true, skill: { name, description: expect.stringMatching(/使用/) } });
    // A skill without a short description fails here as well, since undefined can't be compared
    // with a number.
    expect(read.ok && read.skill.shortDescription?.length).toBeLessThanOrEqual(64);
  }
});
