/*
 * Checks that `findSkill` takes a skill out of an answer, with the code blocks in its
 * instructions, or reads the answer itself as one.
 */
import { expect, test } from "vitest";
import { findSkill } from "./find-skill.ts";

const HEADER = "---\nname: grid\ndescription: When asked\n---";

// With fences of equal length, the bare one before "plain" ends the skill, so the first case stops
// at "Then:". In the list, the deeper indent keeps the inner fence from ending it.
test.each([
  [
    "code in it",
    "```markdown",
    "Run:\n\n```bash\nls\n```\n\nThen:\n\n```\nplain\n```",
    "Run:\n\n```bash\nls\n```\n\nThen:",
  ],
  ["a longer fence", "````markdown", "```\nls\n```\n\n```bash\nls\n```", "```\nls\n```\n\n```bash\nls\n```"],
  ["code in a list", "```", "1. Run\n   ```\n   ls\n   ```\n2. Stop", "1. Run\n   ```\n   ls\n   ```\n2. Stop"],
  ["a block in a block", "`````md", "````md\n```bash\nls\n```\n````\nEnd", "````md\n```bash\nls\n```\n````\nEnd"],
])("a skill with %s is found whole", (_, fence, instructions, found) => {
  // Drops the language for the closing fence: "`````md" gives "`````".
  const bare = fence.replace(/\w+$/, "");
  const answer = `Here it is:\r\n\n${fence}\n${HEADER}\n${instructions}\n${bare}\nSave it.`;
  expect(findSkill(answer)).toMatchObject({ name: "grid", instructions: found });
});

test("other blocks are passed over, and an answer can be the file itself", () => {
  const other = "```yaml\n---\nname: No\n---\n```";
  expect(findSkill(`${other}\n\`\`\`\n${HEADER}\nDo it\n\`\`\``)?.instructions).toBe("Do it");
  expect(findSkill(`${HEADER}\n\nDo it\n`)?.instructions).toBe("Do it");
  expect(findSkill(`${other}\nNothing more`)).toBeUndefined();
});
