import { parse, stringify } from "yaml";
import { fieldsOf, isText } from "../agent/plain.ts";
import type { SkillWriteInput } from "../desktop/skills.ts";
import { isValidSkillName } from "./commands.ts";

// Whoever only needs names and commands takes `commands.ts`, which comes without the YAML reader.

export interface SkillDocument {
  name: string;
  /** Tells the agent when to use it. */
  description: string;
  displayName: string | null;
  shortDescription: string | null;
  instructions: string;
}
export type SkillReading = { ok: true; skill: SkillDocument } | { ok: false; error: string };

const OPENING = /^---[^\S\n]*\n/;
const CLOSING = "\n---";
const filled = (value: unknown): string | null => (isText(value) && value.trim()) || null;

/** Reads a SKILL.md: a header in YAML between two lines of hyphens, then the instructions. */
export function parseSkillMarkdown(raw: string): SkillReading {
  const text = raw.replace(/^\uFEFF/, "");
  const start = OPENING.exec(text)?.[0].length;
  const end = start === undefined ? -1 : text.indexOf(CLOSING, start);
  if (end < 0) return { ok: false, error: "missing frontmatter" };
  let header: unknown;
  try {
    header = parse(text.slice(start, end).trimEnd(), { logLevel: "error" });
  } catch {
    return { ok: false, error: "invalid frontmatter" };
  }
  const { name, ...fields } = fieldsOf(header) ?? {};
  if (!isText(name) || !isValidSkillName(name)) return { ok: false, error: "invalid or missing name" };
  const description = filled(fields.description);
  if (!description) return { ok: false, error: "missing description" };
  if (/[<>]/.test(description)) return { ok: false, error: "description cannot contain angle brackets" };
  return {
    ok: true,
    skill: {
      name,
      description,
      displayName: filled(fields.displayName),
      shortDescription: filled(fields.shortDescription),
      instructions: text.slice(end + CLOSING.length).trim(),
    },
  };
}

export function serializeSkillMarkdown(name: string, input: SkillWriteInput): string {
  const displayName = filled(input.displayName);
  const shortDescription = filled(input.shortDescription);
  const header = {
    name,
    description: input.description.trim(),
    ...(displayName && { displayName }),
    ...(shortDescription && { shortDescription }),
  };
  return `---\n${stringify(header, { lineWidth: 0 }).trimEnd()}\n---\n\n${input.instructions.trim()}\n`;
}
