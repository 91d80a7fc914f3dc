/*
 * Reads and writes the text of a skill file. Reading first cuts the text into header and body,
 * then checks the fields that a skill can't do without; what is wrong comes back as a message
 * instead of being thrown. Writing trims the same fields and leaves out blank optional ones, so
 * that a valid skill can be read again.
 */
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
/**
 * Whatever follows the hyphens on their line already belongs to the body.
 */
const CLOSING = "\n---";
const filled = (value: unknown): string | null => (isText(value) && value.trim()) || null;

/** The header of a SKILL.md, in YAML between two lines of hyphens, and the instructions behind it; or what is wrong. */
export function splitSkillMarkdown(raw: string): { header: Record<string, unknown>; body: string } | { error: string } {
  const text = raw.replace(/^\uFEFF/, "");
  const start = OPENING.exec(text)?.[0].length;
  // The search starts behind the opening line's own line break, so "---" directly below "---" does
  // not close the header.
  const end = start === undefined ? -1 : text.indexOf(CLOSING, start);
  if (end < 0) return { error: "missing frontmatter" };
  try {
    // A header that is empty or a list counts as one without fields, and is refused later for its
    // missing name.
    const header = fieldsOf(parse(text.slice(start, end).trimEnd(), { logLevel: "error" })) ?? {};
    return { header, body: text.slice(end + CLOSING.length) };
  } catch {
    return { error: "invalid frontmatter" };
  }
}

export function parseSkillMarkdown(raw: string): SkillReading {
  const read = splitSkillMarkdown(raw);
  if ("error" in read) return { ok: false, ...read };
  const { name, ...fields } = read.header;
  // YAML reads an unquoted 12 as a number, which is no name here.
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
      instructions: read.body.trim(),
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
  // Without `lineWidth: 0` long descriptions would be folded over several lines.
  return `---\n${stringify(header, { lineWidth: 0 }).trimEnd()}\n---\n\n${input.instructions.trim()}\n`;
}
