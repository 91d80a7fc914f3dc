import type { ScriptEntity, ScriptShot } from "../../types/script.ts";
import { GROUP_LABEL } from "./entities.ts";
import { holdsNames, richTextToPlain } from "./rich-text.ts";

// What image and video models get to read. The words are part of how the models answer: don't translate them.

const lines = (...parts: readonly string[]): string => parts.filter(Boolean).join("\n");

/** Takes away an "@" after which no name was chosen. */
export const stripTrailingMention = (description: string): string => description.replace(/ ?@(?=\s|$)/g, "").trimEnd();

type Header = Pick<ScriptShot, "shotSize" | "angle" | "duration" | "mood"> & { movement?: string };

/** How a shot is taken, on one line. A still has no movement. */
export function shotHeader({ shotSize, angle, movement = "", duration, mood }: Header): string {
  const seconds = duration > 0 ? `${duration}s` : "";
  const parts = [shotSize, angle, movement, seconds, mood && `氛围:${mood}`].filter(Boolean);
  return parts.length > 0 ? `【${parts.join(" · ")}】` : "";
}

type Named = Pick<ScriptEntity, "id" | "group" | "name">;

/** The entities of a shot as prompts name them, without those that are gone. */
export const entityTags = ({ entityRefs }: Pick<ScriptShot, "entityRefs">, entities: readonly Named[]) =>
  entityRefs.flatMap((id) => {
    const entity = entities.find((one) => one.id === id);
    return entity ? [`[${GROUP_LABEL[entity.group]}:${entity.name}]`] : [];
  });

/** The description with the names that its characters have now; as it was written when one of them is gone. */
function describedNow(shot: ScriptShot, entities: readonly Named[]): string {
  const { descriptionRich, description } = shot;
  const nameOf = (entityId: string) => entities.find(({ id }) => id === entityId)?.name;
  const isWhole = descriptionRich.every((run) => run.t === "text" || nameOf(run.entityId));
  const text = isWhole && holdsNames(shot) ? richTextToPlain(descriptionRich, (id) => nameOf(id) ?? "") : description;
  return stripTrailingMention(text);
}

/** What the film of a shot is made from until the user says it in other words. */
export function buildShotVideoPrompt(
  shot: ScriptShot,
  entities: readonly Named[],
  globalStyle: string,
  { storyboardFirst = false }: { storyboardFirst?: boolean } = {},
): string {
  const { sfx, dialogue } = shot;
  const tags = entityTags(shot, entities);
  const description = `${storyboardFirst ? "从首帧开始：" : ""}${describedNow(shot, entities)}`;
  const shown = [shotHeader(shot), description, sfx && `音效：${sfx}`, dialogue && `台词：「${dialogue}」`].filter(
    Boolean,
  );
  const bound = tags.length > 0 ? tags.map((tag) => `  ${tag}`) : ["  （无）"];
  return [...shown, "", "— 实体绑定 —", ...bound, "", "— 全局风格 —", globalStyle || "（未设置）"].join("\n");
}

/** The prompt of a shot's storyboard image: its own when it has one. */
export function buildStoryboardPrompt(
  shot: ScriptShot,
  entities: readonly ScriptEntity[],
  globalStyle: string,
): string {
  if (shot.storyboardPrompt?.trim()) return shot.storyboardPrompt;
  const tags = entityTags(shot, entities);
  return lines(
    shotHeader({ ...shot, movement: "" }),
    describedNow(shot, entities) || "静态关键帧：呈现该镜头动作的进行中瞬间",
    tags.length > 0 ? `参考实体：${tags.join(" + ")}` : "",
    globalStyle && `风格：${globalStyle}`,
  );
}

type Described = Pick<ScriptEntity, "group" | "name" | "role" | "appearance" | "consistency" | "imagePrompt">;

/** The prompt of an entity's reference image: everything that was filled in, the description of the image first. */
export function composeEntityRefPrompt(entity: Described): string {
  const said = (value = "") => value.trim();
  const [name, role, appearance] = [said(entity.name), said(entity.role), said(entity.appearance)];
  const [imagePrompt, consistency] = [said(entity.imagePrompt), said(entity.consistency)];
  const title = [name, role].filter(Boolean).join(" · ");
  return lines(
    title && `【${GROUP_LABEL[entity.group]}：${title}】`,
    imagePrompt || appearance,
    imagePrompt && appearance && `定义：${appearance}`,
    consistency && `一致性：${consistency}`,
  );
}
