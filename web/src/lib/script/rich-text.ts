import type { RichTextRun, ScriptEntity, ScriptShot } from "../../types/script.ts";

/** Characters, scenes and props as the text box of a description keeps them. */
const TOKEN = /@\[entity:([^\]]+)\]/g;
export const entityToken = (entityId: string): string => `@[entity:${entityId}]`;

export function parseDescription(value: string): RichTextRun[] {
  const runs: RichTextRun[] = [];
  let end = 0;
  for (const { 0: token, 1: entityId = "", index } of value.matchAll(TOKEN)) {
    if (index > end) runs.push({ t: "text", v: value.slice(end, index) });
    runs.push({ t: "ref", entityId });
    end = index + token.length;
  }
  return end < value.length ? [...runs, { t: "text", v: value.slice(end) }] : runs;
}

/** The description of a shot as it is edited. Some writers leave only the plain text. */
export const descriptionOf = ({ descriptionRich, description }: ScriptShot): string =>
  descriptionRich.length > 0
    ? descriptionRich.map((run) => (run.t === "text" ? run.v : entityToken(run.entityId))).join("")
    : description;

export const richTextToPlain = (runs: readonly RichTextRun[], nameOf: (entityId: string) => string): string =>
  runs
    .map((run) => (run.t === "text" ? run.v : nameOf(run.entityId)))
    .join("")
    .replaceAll("\u00A0", " ")
    .trim();

/** What a shot keeps of an edited description. */
export function describeShot(
  value: string,
  entities: readonly Pick<ScriptEntity, "id" | "name">[],
): Pick<ScriptShot, "descriptionRich" | "description" | "entityRefs"> {
  const descriptionRich = parseDescription(value);
  const nameOf = (entityId: string) => entities.find(({ id }) => id === entityId)?.name ?? "";
  return {
    descriptionRich,
    description: richTextToPlain(descriptionRich, nameOf),
    entityRefs: [...new Set(descriptionRich.flatMap((run) => (run.t === "ref" ? [run.entityId] : [])))],
  };
}
