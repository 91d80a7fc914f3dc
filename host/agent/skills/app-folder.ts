import { randomUUID } from "node:crypto";
import { chmod, cp, lstat, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import type { Outcome } from "#lib/desktop/agent.ts";
import type { SkillImportReply, SkillWriteInput } from "#lib/desktop/skills.ts";
import { SerialQueues } from "#lib/serial-queues.ts";
import { isValidSkillName, SKILL_FILE, SKILL_LIMITS } from "#lib/skills/commands.ts";
import { isMissingError, isRegularFile, writeAtomic } from "../../assets/files.ts";
import { rename, rm } from "../../busy-files.ts";
import { messageOf } from "../../channels.ts";
import { filesBelow } from "../../files-below.ts";
import { skillFormat } from "./loader.ts";

export interface AppSkillFolder {
  folder: string;
  /** A folder with the skills that come with the program, each in one of its own. */
  shipped: { folder: string; names: readonly string[] };
  onChanged(): void;
}

/** Skills on their way in or out. Readers of skills pass over hidden folders. */
const UNFINISHED = ".unfinished-";

/** The skills of the program's own folder. Each appears whole or not at all, also when the program is killed. */
export function createAppSkills({ folder: root, shipped, onChanged }: AppSkillFolder) {
  const queues = new SerialQueues();
  const unfinished = () => join(root, `${UNFINISHED}${randomUUID()}`);

  /** Runs the changes of one skill one after another. */
  function change<T>(name: string, action: (target: string) => Promise<T>): Promise<T> {
    if (!isValidSkillName(name)) return Promise.reject(new Error("invalid skill name"));
    return queues.run(name, () => action(join(root, name)));
  }

  /** Fills a new skill's folder; false when there is one already, which stays as it is. */
  async function add(target: string, fill: (folder: string) => Promise<void>): Promise<boolean> {
    // Asked first: where others may hold files for a moment, a name that is taken looks like one of those.
    if ((await readdir(target).catch(() => [])).length > 0) return false;
    const folder = unfinished();
    try {
      await mkdir(folder, { recursive: true });
      await fill(folder);
      // An empty folder holds nothing to lose: the system puts this one in its place.
      await rename(folder, target);
      return true;
    } catch (failure) {
      await clearAway(folder);
      if (await isThere(target)) return false;
      throw failure;
    }
  }

  async function create(name: string, fill: (folder: string) => Promise<void>): Promise<void> {
    const isAdded = await change(name, (target) => add(target, fill));
    if (!isAdded) throw new Error("skill already exists");
    onChanged();
  }

  async function seedOne(name: string): Promise<void> {
    const source = join(shipped.folder, name);
    await readFile(join(source, SKILL_FILE));
    const isChanged = await change(name, async (target) => {
      if (await isRegularFile(join(target, SKILL_FILE))) return refresh(source, target);
      const isAdded = await add(target, async (folder) => void (await refresh(source, folder)));
      if (!isAdded) throw new Error(`${name} target already exists without ${SKILL_FILE}`);
      return true;
    });
    if (isChanged) onChanged();
  }

  return {
    write: (name: string, input: SkillWriteInput): Promise<Outcome> =>
      outcomeOf(
        create(name, async (folder) => {
          const { serializeSkillMarkdown } = await skillFormat();
          await writeFile(join(folder, SKILL_FILE), serializeSkillMarkdown(name, input), { flush: true });
        }),
      ),

    async importSkill(source: string): Promise<SkillImportReply> {
      const raw = await readFile(join(source, SKILL_FILE), "utf8").catch(() => undefined);
      if (raw === undefined) return null;
      const { parseSkillMarkdown, splitSkillMarkdown } = await skillFormat();
      const read = parseSkillMarkdown(raw);
      if (!read.ok) return { name: "", error: read.error };
      const { name } = read.skill;
      if (name.length > SKILL_LIMITS.name) return { name, error: "name is too long" };
      // The agent's reader also counts the line break that a text of several lines ends with.
      const split = splitSkillMarkdown(raw);
      const description = "header" in split ? String(split.header.description) : "";
      if (description.length > SKILL_LIMITS.description) return { name, error: "description is too long" };
      const outcome = await outcomeOf(
        create(name, async (folder) => {
          // Links lead out of the skill, and no reader would follow them.
          const filter = async (path: string) => !(await lstat(path)).isSymbolicLink();
          const entries = await readdir(source);
          // Where case makes no difference, the file that was just read may be called "skill.md".
          const own = entries.includes(SKILL_FILE)
            ? SKILL_FILE
            : entries.find((entry) => entry.toUpperCase() === SKILL_FILE.toUpperCase());
          for (const entry of entries) {
            if (entry === own) continue;
            await cp(join(source, entry), join(folder, entry), { recursive: true, filter });
          }
          // The agent's reader doesn't know the mark with which some editors begin a file.
          await writeFile(join(folder, SKILL_FILE), raw.replace(/^\uFEFF/, ""), { flush: true });
        }),
      );
      return outcome.ok ? { name } : { name, error: outcome.error };
    },

    async remove(name: string): Promise<{ ok: boolean }> {
      const { ok } = await outcomeOf(
        change(name, async (target) => {
          const leaving = unfinished();
          try {
            await rename(target, leaving);
          } catch (failure) {
            if (!isMissingError(failure)) throw failure;
          }
          onChanged();
          await clearAway(leaving);
        }),
      );
      return { ok };
    },

    /** Brings the shipped skills to their present state; what else lies in their folders stays. */
    async seed(): Promise<Outcome> {
      const errors: string[] = [];
      for (const name of shipped.names) {
        await seedOne(name).catch((failure) => errors.push(`${name}: ${messageOf(failure) || "unknown error"}`));
      }
      return errors.length > 0 ? { ok: false, error: errors.join("; ") } : { ok: true };
    },

    /** For the start, when nothing can be under way. */
    async removeUnfinished(): Promise<void> {
      const names = await readdir(root).catch(() => []);
      const left = names.filter((name) => name.startsWith(UNFINISHED));
      await Promise.all(left.map((name) => clearAway(join(root, name))));
    },
  };
}

/** What it can't remove is nobody's skill any more, and waits for the next start. */
async function clearAway(folder: string): Promise<void> {
  try {
    await unlock(folder);
    await rm(folder, { recursive: true });
  } catch (failure) {
    if (!isMissingError(failure)) console.error("[skills] a folder is left over:", messageOf(failure));
  }
}

/** A skill from elsewhere may have folders that nobody may write in: nothing could be taken out of them. */
async function unlock(folder: string): Promise<void> {
  // A link leads to a folder of others.
  if (!(await lstat(folder)).isDirectory()) return;
  await chmod(folder, 0o700);
  for (const name of await readdir(folder)) await unlock(join(folder, name));
}

const isThere = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  );

const outcomeOf = (work: Promise<void>): Promise<Outcome> =>
  work.then(
    () => ({ ok: true }),
    (failure) => ({ ok: false, error: messageOf(failure) }),
  );

/** Writes the files that differ, so that a start with nothing new writes nothing. */
async function refresh(source: string, target: string): Promise<boolean> {
  let isChanged = false;
  for await (const path of filesBelow(source)) {
    const copy = join(target, relative(source, path));
    const [wanted, present] = await Promise.all([readFile(path), readFile(copy).catch(() => undefined)]);
    if (present?.equals(wanted)) continue;
    await mkdir(dirname(copy), { recursive: true });
    await writeAtomic(copy, wanted);
    isChanged = true;
  }
  return isChanged;
}
