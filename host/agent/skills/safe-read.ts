import type { BigIntStats } from "node:fs";
import { constants } from "node:fs";
import { lstat, open, realpath } from "node:fs/promises";
import { dirname, join, relative, resolve, sep } from "node:path";
import { withinRoot } from "../../assets/files.ts";
import { filesBelow } from "../../files-below.ts";

const NO_LINKS = "不允许读取 Skill 符号链接";

interface Seen {
  path: string;
  status: BigIntStats;
}

/**
 * Reads the text of a skill's file, or of another one in its folder. No link leads out of that folder, nor may anyone
 * put another file or folder in place while it is read.
 */
export async function readInSkill(skillFile: string, relativePath?: string): Promise<string> {
  const root = dirname(resolve(skillFile));
  const target = relativePath === undefined ? resolve(skillFile) : resolve(root, relativePath);
  if (!withinRoot(root, target)) throw new Error("Skill 路径越界");
  const before = await lookAlong(root, target);
  // Windows can't refuse to follow a link; there the comparison alone shows that one was put in place.
  const file = await open(target, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0)).catch((failure) => {
    throw failure?.code === "ELOOP" ? new Error(NO_LINKS) : failure;
  });
  try {
    const opened = { path: target, status: await file.stat({ bigint: true }) };
    const check = async () => mustBeSame([...before.slice(0, -1), opened], await lookAlong(root, target));
    await check();
    const text = await file.readFile("utf8");
    await check();
    return text;
  } finally {
    await file.close();
  }
}

/** Every folder from the root to the file, and the file itself. */
async function lookAlong(root: string, target: string): Promise<Seen[]> {
  const names = relative(root, target).split(sep).filter(Boolean);
  const seen: Seen[] = [];
  for (let depth = 0; depth <= names.length; depth += 1) {
    const path = join(root, ...names.slice(0, depth));
    const status = await lstat(path, { bigint: true });
    if (status.isSymbolicLink()) throw new Error(NO_LINKS);
    if (path !== target && !status.isDirectory()) throw new Error("Skill 路径不是目录");
    if (path === target && !status.isFile()) throw new Error("只允许读取 Skill 目录内的普通文件");
    seen.push({ path, status });
  }
  return seen;
}

function mustBeSame(before: readonly Seen[], now: readonly Seen[]): void {
  const changed = before.findIndex(({ status }, index) => {
    const found = now[index]?.status;
    return status.dev !== found?.dev || status.ino !== found.ino;
  });
  if (changed < 0) return;
  throw new Error(changed === before.length - 1 ? "Skill 文件在读取期间发生变化" : "Skill 路径在读取期间发生变化");
}

/** The files of a skill's folder, without links. */
export async function listSkillFiles(folder: string): Promise<string[]> {
  if ((await lstat(folder)).isSymbolicLink()) throw new Error(NO_LINKS);
  const root = await realpath(folder);
  const files: string[] = [];
  for await (const path of filesBelow(root)) files.push(relative(root, path).replaceAll(sep, "/"));
  return files.sort();
}
