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

export const richTextToPlain = (runs: readonly RichTextRun[], nameOf: (entityId: string) => string): string =>
  runs
    .map((run) => (run.t === "text" ? run.v : nameOf(run.entityId)))
    .join("")
    .replaceAll("\u00A0", " ")
    .trim();

/** Whether names stand in a description where its runs have them. The agent lists them behind a text of its own. */
export function holdsNames({ descriptionRich, description }: ScriptShot): boolean {
  const [first = "", ...rest] = richTextToPlain(descriptionRich, () => "\0").split("\0");
  const last = rest.at(-1);
  const said = description.trim();
  if (last === undefined || !said.startsWith(first) || !said.endsWith(last)) return false;
  return said.length >= first.length + last.length + rest.length;
}

type NameOf = (entityId: string) => string | undefined;

/** Where a name stands in a text: "Tom" is not in "Tomorrow". */
function placeOf(name: string, text: string): number {
  const escaped = name.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  return text.search(new RegExp(`(?<![\\p{Script=Latin}\\d])${escaped}(?![\\p{Script=Latin}\\d])`, "u"));
}

/** Those who are listed behind a text, put where it names them. One that is gone has no name to look for. */
function putInPlace({ descriptionRich, description }: ScriptShot, nameOf: NameOf): RichTextRun[] {
  const first = descriptionRich.findIndex(({ t }) => t === "ref");
  const listed = descriptionRich
    .slice(first)
    .map((run) => ({ run, name: run.t === "ref" ? (nameOf(run.entityId) ?? "") : "" }));
  if (first < 0 || listed.some(({ name }) => !name)) return descriptionRich;
  const placed: RichTextRun[] = [{ t: "text", v: description }];
  // One name may be the beginning of another.
  for (const { run, name } of listed.sort((a, b) => b.name.length - a.name.length)) {
    const index = placed.findIndex((one) => one.t === "text" && placeOf(name, one.v) >= 0);
    const text = placed[index];
    if (text?.t !== "text") {
      placed.push({ t: "text", v: " " }, run);
      continue;
    }
    const start = placeOf(name, text.v);
    const [before, after] = [text.v.slice(0, start), text.v.slice(start + name.length)];
    placed.splice(index, 1, { t: "text", v: before }, run, { t: "text", v: after });
  }
  return placed;
}

/** The description of a shot as it is edited. Some writers leave only the plain text. */
export function descriptionOf(shot: ScriptShot, nameOf: NameOf): string {
  const { descriptionRich, description } = shot;
  if (descriptionRich.length === 0) return description;
  const runs = holdsNames(shot) ? descriptionRich : putInPlace(shot, nameOf);
  return runs.map((run) => (run.t === "text" ? run.v : entityToken(run.entityId))).join("");
}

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
