import { parseSkillMarkdown, type SkillDocument } from "../../lib/skills/skill-file.ts";

const FENCE = /^([ \t]*)(`{3,})[ \t]*([^`]*)$/;

/**
 * The blocks of code in a text. Instructions have examples with fences of their own, so a block ends only at a bare
 * fence that is at least as long as its own and ends no block within.
 */
function codeBlocks(text: string): string[] {
  const blocks: string[] = [];
  const open: Fence[] = [];
  let content: string[] | undefined;
  for (const line of text.split(/\r?\n/)) {
    const fence = readFence(line);
    if (fence && endsBlock(fence, open.at(-1))) open.pop();
    else if (fence) open.push(fence);
    if (!content) {
      if (fence) content = [];
    } else if (open.length > 0) {
      content.push(line);
    } else {
      blocks.push(content.join("\n"));
      content = undefined;
    }
  }
  return blocks;
}

interface Fence {
  length: number;
  indent: number;
  bare: boolean;
}

function readFence(line: string): Fence | undefined {
  const [found, indent = "", ticks = "", info = ""] = FENCE.exec(line) ?? [];
  return found === undefined ? undefined : { length: ticks.length, indent: indent.length, bare: info.trim() === "" };
}

const endsBlock = ({ length, indent, bare }: Fence, block: Fence | undefined): boolean =>
  block !== undefined && bare && length >= block.length && indent <= block.indent;

/** The first skill in an answer of the agent: a block of code, or the whole answer. */
export function findSkill(answer: string): SkillDocument | undefined {
  for (const text of [...codeBlocks(answer), answer]) {
    const read = parseSkillMarkdown(text.trim());
    if (read.ok) return read.skill;
  }
  return undefined;
}
