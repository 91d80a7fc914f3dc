/*
 * Prepares the skills while the host starts, then opens the page's channels to them. What a
 * channel receives first goes through a reader that gives typed values or throws, and only then
 * reaches the runtime, which lists and reads skills, or the app folder, which changes them. The
 * two are joined by markChanged, through which a change in the folder makes the runtime look
 * again. The agent doesn't use the channels: it gets prepareTurn, which works on the same runtime.
 */
import { fileURLToPath } from "node:url";
import { fieldsOf, isFilledText, isOptional, isText } from "#lib/agent/plain.ts";
import { SKILLS, type SkillSourcePreferences, type SkillWriteInput } from "#lib/desktop/skills.ts";
import { normalizeSkillCommand } from "#lib/skills/commands.ts";
import { noArguments } from "../../channels.ts";
import type { HostContext } from "../../context.ts";
import type { AgentSkills } from "../types.ts";
import { createAppSkills } from "./app-folder.ts";
import { createSkillRuntime, type SkillRuntime, unknownSkill } from "./runtime.ts";

/** From the built program and from the sources. */
const RESOURCES = new URL(import.meta.url.endsWith(".js") ? "../resources/" : "../../resources/", import.meta.url);
/**
 * Each name is that of a folder below `folder`.
 */
const SHIPPED = {
  folder: fileURLToPath(RESOURCES),
  names: ["skill-creator", "lumavane-director", "character-four-view"],
};

/** The skills that the agent works by, and the page's way to them. */
export async function startSkills(
  { shell, door: plainDoor, folders }: Pick<HostContext, "shell" | "door" | "folders">,
  shipped = SHIPPED,
): Promise<{ stop(): void; skills: AgentSkills }> {
  const runtime = createSkillRuntime({ home: folders.home, cwd: process.cwd(), appFolder: folders.skills });
  const app = createAppSkills({ folder: folders.skills, shipped, onChanged: runtime.markChanged });
  // Comes before the channels are opened, so that no import or write from the page can be under
  // way whose unfinished folder would be taken from it.
  await app.removeUnfinished();
  const seeded = await app.seed();
  // A failed seeding is told to the user but doesn't end the start: skills that are in place can
  // still be used, and the page can ask for another seeding.
  if (!seeded.ok) {
    const message = `内置 skill 初始化失败：${seeded.error}`;
    console.error("[skills]", message);
    await shell.errorBox("Skill 初始化失败", `${message}\n\n应用仍会继续启动，请检查应用数据目录权限后重启应用。`);
  }

  const refusal = "不受信任的渲染进程";
  const failing = plainDoor.with({ refusal });
  // Channels on this door answer a failure with `ok: false` and the error, in keeping with their
  // other answers; those on `failing` don't have it turned into such an answer.
  const door = plainDoor.with({ refusal, answerFailure: (error) => ({ ok: false, error }) });
  const removers = [
    failing.handle(
      SKILLS.configure,
      ([preferences]) => [readPreferences(preferences)],
      ([preferences]) => runtime.configure(preferences),
    ),
    failing.handle(
      SKILLS.scan,
      ([force]) => [force === true],
      ([force]) => runtime.snapshot(force),
    ),
    failing.handle(
      SKILLS.read,
      ([name]) => [readText(name)],
      ([name]) => runtime.detail(name),
    ),
    door.handle(
      SKILLS.readFile,
      ([name, path]) => (path === undefined || path === null ? [readText(name)] : [readText(name), readText(path)]),
      async ([name, path]) => ({ ok: true, content: await runtime.readFile(name, path) }),
    ),
    door.handle(
      SKILLS.write,
      ([name, input]) => [readText(name), readInput(input)],
      ([name, input]) => app.write(name, input),
    ),
    failing.handle(
      SKILLS.importSkill,
      ([path]) => [readText(path)],
      ([path]) => app.importSkill(path),
    ),
    door.handle(
      SKILLS.remove,
      ([name]) => [readText(name)],
      ([name]) => app.remove(name),
    ),
    door.handle(SKILLS.seed, noArguments, () => app.seed()),
  ];
  return {
    skills: { prepareTurn: (text) => prepareTurn(runtime, text) },
    stop() {
      for (const remove of removers) remove();
    },
  };
}

/**
 * Turns a prompt such as "$film now" into the text "/film now" and the skill name film. A refusal
 * is returned beside the text, not thrown, and is absent when the turn can go ahead.
 */
async function prepareTurn(runtime: SkillRuntime, prompt: string): ReturnType<AgentSkills["prepareTurn"]> {
  const { text, skillName } = normalizeSkillCommand(prompt);
  const view = await runtime.agentView();
  // A prompt that calls no skill works without them.
  if (!view.ok) return { text, promptBlock: "", ...(skillName && { refusal: view.error }) };
  // The called name is passed on so that a skill which the agent may not choose itself is
  // described for this turn.
  const promptBlock = await view.describe(skillName);
  const isKnown = !skillName || view.names.includes(skillName);
  return { text, promptBlock, ...(!isKnown && { refusal: unknownSkill(skillName) }) };
}

const MALFORMED = "非法请求";

function readText(raw: unknown): string {
  if (!isFilledText(raw)) throw new Error(MALFORMED);
  return raw;
}

/**
 * Only a literal true switches a source on; a missing field, 1 or "true" leaves it off. Naming the
 * four fields also drops whatever else was sent.
 */
function readPreferences(raw: unknown): SkillSourcePreferences {
  const fields = fieldsOf(raw);
  if (!fields) throw new Error(MALFORMED);
  const isOn = (key: keyof SkillSourcePreferences) => fields[key] === true;
  return {
    piGlobal: isOn("piGlobal"),
    agentsGlobal: isOn("agentsGlobal"),
    piProject: isOn("piProject"),
    agentsProject: isOn("agentsProject"),
  };
}

/**
 * Anything without fields becomes an empty object and then fails for its missing description, with
 * the same error. A name may be null or missing; in both cases the result has no such key.
 */
function readInput(raw: unknown): SkillWriteInput {
  const { description, instructions, displayName, shortDescription } = fieldsOf(raw) ?? {};
  const isName = (value: unknown) => value === null || isOptional(value, isText);
  if (!isText(description) || !isText(instructions) || !isName(displayName) || !isName(shortDescription)) {
    throw new Error(MALFORMED);
  }
  return {
    description,
    instructions,
    ...(isText(displayName) && { displayName }),
    ...(isText(shortDescription) && { shortDescription }),
  };
}
