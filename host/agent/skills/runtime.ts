/*
 * Gathers skills from several sources into one snapshot, where each name belongs to one skill, and
 * answers from it: the list, an agent's view, details and file texts. A build runs when somebody
 * asks and something has changed since the last one, or when it is forced. If it fails, the last
 * good build stays in use for lists and reads, together with the error, while agents get only the
 * error.
 */
import { existsSync } from "node:fs";
import { dirname } from "node:path";
import type { Skill, SkillDiagnostic } from "@earendil-works/pi-agent-core";
import type {
  SkillDetail,
  SkillListItem,
  SkillSnapshot,
  SkillSnapshotResult,
  SkillSourcePreferences,
  SkillSourceStatus,
} from "#lib/desktop/skills.ts";
import { SKILL_FILE } from "#lib/skills/commands.ts";
import { messageOf } from "../../channels.ts";
import { describeSkills, type LoadedSkills, loadSkills, skillFormat } from "./loader.ts";
import { listSkillFiles, readInSkill } from "./safe-read.ts";
import { DEFAULT_SOURCES, isEnabled, type SkillPlaces, type SkillSource, skillSources } from "./sources.ts";

/** A skill that won its name. */
interface Selected {
  skill: Skill;
  source: SkillSource;
  /** Its file as it was read for the snapshot. */
  raw: string | undefined;
}
interface Build {
  snapshot: SkillSnapshot;
  /**
   * Keyed by the skill's name. Unlike the snapshot, it also holds the text of each file, for the
   * time when the file can't be read.
   */
  selected: ReadonlyMap<string, Selected>;
}
/** What an agent may use now. */
export type AgentSkillView =
  | { ok: true; names: string[]; describe(calledName: string | undefined): Promise<string> }
  | { ok: false; error: string };

/**
 * Remembers which source failed, so that the message can be shown at that one.
 */
class SourceFailure extends Error {
  readonly source: SkillSource;
  constructor(source: SkillSource, cause: unknown) {
    super(messageOf(cause));
    this.source = source;
  }
}

/**
 * Trouble in reaching files, as opposed to a fault in a single skill. It is shown as the source's
 * error, but doesn't stop the build.
 */
const SOURCE_ERRORS: readonly SkillDiagnostic["code"][] = ["file_info_failed", "list_failed", "read_failed"];

export type SkillRuntime = ReturnType<typeof createSkillRuntime>;

/** Every skill that the agent may use, from all places where they lie. Nothing is read before somebody asks. */
export function createSkillRuntime(places: SkillPlaces, load = loadSkills) {
  let preferences = DEFAULT_SOURCES;
  /** Grows with each change. What was built for an older one is thrown away. */
  let revision = 0;
  // The last build that succeeded. It is kept even when stale, because failed refreshes fall back
  // on it.
  let latest: Build | undefined;
  let isStale = true;

  function markChanged(): void {
    revision += 1;
    isStale = true;
  }

  async function resolve(force = false): Promise<SkillSnapshotResult> {
    for (;;) {
      if (latest && !isStale && !force) return { fresh: true, snapshot: latest.snapshot };
      // Both are taken before the wait, so that a build belongs to one state of the two.
      const [from, wanted] = [revision, preferences];
      const outcome = await buildSkills(skillSources(places), wanted, from, load).then(
        (build) => ({ build }),
        (failure: unknown) => ({ failure }),
      );
      // A build begun at revision 4 is dropped, whether good or failed, if a change has made it 5
      // by now. The next round then builds for 5.
      if (revision !== from) continue;
      // A stale mark stays as it is, so the next question tries again.
      if ("failure" in outcome) return outdated(outcome.failure, wanted);
      latest = outcome.build;
      isStale = false;
      return { fresh: true, snapshot: latest.snapshot };
    }
  }

  /** The last good snapshot, with what is wrong now. */
  function outdated(failure: unknown, wanted: SkillSourcePreferences): SkillSnapshotResult {
    const message = messageOf(failure);
    const failed = failure instanceof SourceFailure ? failure.source.key : undefined;
    const error = `Skill 刷新失败：${failed ? `[${failed}] ` : ""}${message}`;
    // Before the first good build there are no skills to show, but the sources can still be
    // listed.
    const before = latest?.snapshot ?? {
      skills: [],
      sources: skillSources(places).map((source) => statusOf(source, wanted)),
      diagnostics: [],
    };
    // The old snapshot may have been built for other preferences, so the switches are set anew.
    // Its old errors go too, and only the source that failed now carries one.
    const sources = before.sources.map((source) => ({
      ...source,
      enabled: isEnabled(source.key, wanted),
      error: source.key === failed ? message : null,
    }));
    return {
      fresh: false,
      snapshot: { ...before, revision, sources, diagnostics: [...before.diagnostics, error] },
      error,
    };
  }

  /** Without those of a source that was switched off after the last good build. */
  const usable = (): Selected[] =>
    [...(latest?.selected.values() ?? [])].filter(({ source }) => isEnabled(source.key, preferences));
  // Goes by the present switches, so a skill from a source that is now off isn't found, even in an
  // old build.
  const find = (name: string) => usable().find(({ skill }) => skill.name === name);

  return {
    markChanged,
    snapshot: resolve,

    configure(wanted: SkillSourcePreferences): Promise<SkillSnapshotResult> {
      const isSame = Object.keys(DEFAULT_SOURCES).every((key) => {
        const source = key as keyof SkillSourcePreferences;
        return wanted[source] === preferences[source];
      });
      if (!isSame) {
        // A copy, because a caller that changed its own object later would otherwise change the
        // preferences without a new revision.
        preferences = { ...wanted };
        markChanged();
      }
      return resolve();
    },

    async agentView(): Promise<AgentSkillView> {
      const result = await resolve();
      // An agent gets no outdated skills, while details and files may still come from the last
      // good build.
      if (!result.fresh) return { ok: false, error: result.error };
      // Chosen once, so that the names and the later description speak of the same skills even if
      // something changes in between.
      const skills = usable().map(({ skill }) => skill);
      return {
        ok: true,
        names: skills.map(({ name }) => name),
        // The list leaves out what only runs when it is called. Without its place the agent couldn't read it then.
        describe: (calledName) =>
          describeSkills(
            skills.map((skill) => (skill.name === calledName ? { ...skill, disableModelInvocation: false } : skill)),
          ),
      };
    },

    async detail(name: string): Promise<SkillDetail | null> {
      const { fresh } = await resolve();
      const found = find(name);
      if (!found) return null;
      const { skill, raw } = found;
      const folder = dirname(skill.filePath);
      const { text, files } = await Promise.all([readInSkill(skill.filePath), listSkillFiles(folder)]).then(
        ([read, list]) => ({ text: read, files: list }),
        (failure) => {
          // After a failed refresh the file may be gone, and the text from the last good build has
          // to do. The other files are unknown then, so only the main one is listed. With a fresh
          // build the failure goes to the caller.
          if (fresh || raw === undefined) throw failure;
          return { text: raw, files: [SKILL_FILE] };
        },
      );
      const { description, content } = skill;
      return { name, description, instructions: content, ...(await displayFields(text)), path: folder, files };
    },

    async readFile(name: string, relativePath?: string): Promise<string> {
      const { fresh } = await resolve();
      const found = find(name);
      if (!found) throw new Error(unknownSkill(name));
      try {
        return await readInSkill(found.skill.filePath, relativePath);
      } catch (failure) {
        // Only the main file's text was kept, so for other files there is nothing to fall back on.
        const isSkillFile = relativePath === undefined || relativePath === SKILL_FILE;
        if (fresh || !isSkillFile || found.raw === undefined) throw failure;
        return found.raw;
      }
    },
  };
}

export const unknownSkill = (name: string): string => `找不到可用 Skill：${name}`;

async function buildSkills(
  sources: readonly SkillSource[],
  preferences: SkillSourcePreferences,
  revision: number,
  load: (folders: string[]) => Promise<LoadedSkills>,
): Promise<Build> {
  const selected = new Map<string, Selected>();
  const statuses: SkillSourceStatus[] = [];
  for (const source of sources) {
    const status = statusOf(source, preferences);
    // Added before the switch is looked at, so a source that is off still shows up, with no skills
    // counted.
    statuses.push(status);
    if (!status.enabled) continue;
    const { skills, diagnostics } = await load(source.folders).catch((failure: unknown) => {
      // One source that can't be loaded ends the whole build. If it were skipped, a skill of a
      // later source could take a name that belongs to one of its own.
      throw new SourceFailure(source, failure);
    });
    status.diagnostics = diagnostics.map(({ message, path }) => `[${source.key}] ${message}: ${path}`);
    const errors = diagnostics.filter(({ code }) => SOURCE_ERRORS.includes(code));
    status.error = errors.map(({ message, path }) => `${message}: ${path}`).join("\n") || null;

    const invalid = new Set(diagnostics.filter(({ code }) => code === "invalid_metadata").map(({ path }) => path));
    // Sorted out before names are given, so that a faulty skill can't keep a valid one from its
    // name.
    const valid = skills.filter(({ filePath }) => !invalid.has(filePath));
    // Skills that lose their name below are counted too: with 5 valid ones and one conflict this
    // says 5, though only 4 are added.
    status.skillCount = valid.length;
    for (const skill of valid) {
      // The order of the sources decides. If the first and the third both have "draw", the first
      // one's stays and the conflict is noted at the third.
      const kept = selected.get(skill.name)?.skill.filePath;
      if (kept) status.diagnostics.push(`Skill "${skill.name}" 冲突：保留 ${kept}，忽略 ${skill.filePath}`);
      else selected.set(skill.name, { skill, source, raw: undefined });
    }
  }

  const skills: SkillListItem[] = [];
  for (const found of selected.values()) {
    // Done after all names are settled, so only files of winners are read. One that can't be read
    // leaves its skill in the list.
    found.raw = await readInSkill(found.skill.filePath).catch(() => undefined);
    skills.push(await listItem(found));
  }
  const diagnostics = statuses.flatMap((status) => status.diagnostics);
  return { snapshot: { revision, skills, sources: statuses, diagnostics }, selected };
}

/**
 * Makes a new object on each call, which the build then fills in. A source exists as soon as one
 * of its folders does.
 */
const statusOf = ({ key, readonly, folders }: SkillSource, preferences: SkillSourcePreferences): SkillSourceStatus => ({
  key,
  enabled: isEnabled(key, preferences),
  readonly,
  paths: folders,
  exists: folders.some((folder) => existsSync(folder)),
  skillCount: 0,
  diagnostics: [],
  error: null,
});

const listItem = async ({ skill, source, raw }: Selected): Promise<SkillListItem> => ({
  name: skill.name,
  description: skill.description,
  ...(await displayFields(raw)),
  path: dirname(skill.filePath),
  source: source.key,
  manualOnly: skill.disableModelInvocation === true,
  readonly: source.readonly,
  valid: true,
  error: null,
});

/** What a skill is called for people. */
async function displayFields(raw = ""): Promise<Pick<SkillListItem, "displayName" | "shortDescription">> {
  const { parseSkillMarkdown } = await skillFormat();
  const read = parseSkillMarkdown(raw);
  // A text that can't be parsed costs a skill its display names, not its place in the list.
  if (!read.ok) return {};
  const { displayName, shortDescription } = read.skill;
  return { displayName, shortDescription };
}
