import type { ScriptEntity, ScriptShot } from "../../types/script.ts";
import { GROUP_LABEL } from "./entities.ts";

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

/** The entities of a shot as prompts name them, without those that are gone. */
export const entityTags = ({ entityRefs }: Pick<ScriptShot, "entityRefs">, entities: readonly ScriptEntity[]) =>
  entityRefs.flatMap((id) => {
    const entity = entities.find((one) => one.id === id);
    return entity ? [`[${GROUP_LABEL[entity.group]}:${entity.name}]`] : [];
  });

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
    stripTrailingMention(shot.description) || "静态关键帧：呈现该镜头动作的进行中瞬间",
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
