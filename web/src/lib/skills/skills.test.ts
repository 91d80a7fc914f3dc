/*
 * Checks both ends of a skill's text form: what a user types to call one, and the file that
 * describes it. The tables pair an input with its exact result or message, so a changed pattern
 * shows up as a single failing row. The last tests read a file with foreign habits and send a
 * difficult skill through writing and reading.
 */
import { expect, test } from "vitest";
import { normalizeSkillCommand } from "./commands.ts";
import { parseSkillMarkdown, serializeSkillMarkdown } from "./skill-file.ts";

test.each([
  ["  /foo  bar ", "/foo  bar", "foo"],
  ["/skill:foo bar", "/foo bar", "foo"],
  ["$foo-2\nbar", "/foo-2\nbar", "foo-2"],
  ["/skill", "/skill", "skill"],
  ["/foo/bar", "/foo/bar", undefined],
  ["/foo--bar", "/foo--bar", undefined],
  ["$ 5", "$ 5", undefined],
  ["$20 poster", "$20 poster", undefined],
  ["$5k", "$5k", undefined],
  ["$3d-model now", "/3d-model now", "3d-model"],
  ["$HOME", "$HOME", undefined],
  [" \n", "", undefined],
])("%j is sent as %j", (typed, text, skillName) => {
  expect(normalizeSkillCommand(typed)).toEqual({ text, ...(skillName && { skillName }) });
});

// These begin like the older form, so they throw where "/foo--bar" merely stays text.
test.each(["/skill:", "/skill:Foo", "/skill:foo--bar", "/skill:foo,"])("%j calls no skill", (typed) => {
  expect(() => normalizeSkillCommand(typed)).toThrow("无效的 Skill 命令");
});

test.each([
  ["\n---\nname: a\n---", "missing frontmatter"],
  ["---\n---\nname: a", "missing frontmatter"],
  ["---\nname: a\ndescription: b", "missing frontmatter"],
  ["---\nname: [a\n---\n", "invalid frontmatter"],
  ["---\n\n---\n", "invalid or missing name"],
  ["---\n- name\n---\n", "invalid or missing name"],
  ["---\nname: 12\ndescription: b\n---", "invalid or missing name"],
  ["---\nname: a\ndescription: ' '\n---", "missing description"],
  ["---\nname: a\ndescription: a <b>\n---", "description cannot contain angle brackets"],
])("%j is refused", (raw, error) => {
  expect(parseSkillMarkdown(raw)).toEqual({ ok: false, error });
});

test("a file from another system is read, whatever its line ends and further keys", () => {
  // The closing hyphens are the first ones at the start of a line; the later "---" remains part of
  // the instructions.
  const raw =
    "\uFEFF---  \r\ndescription: ' When asked '\r\ndisplayName: 7\r\nextra: [1]\r\nname: a\r\n--- Do it\r\n\r\n---\r\n";
  expect(parseSkillMarkdown(raw)).toEqual({
    ok: true,
    skill: {
      name: "a",
      description: "When asked",
      displayName: null,
      shortDescription: null,
      instructions: "Do it\r\n\r\n---",
    },
  });
});

test("what is written reads back the same", () => {
  // "123" and "null" must be written with quotes, or YAML would read them back as a number and as
  // nothing.
  const skill = {
    name: "123",
    description: `- "quoted": yes\n---\n# ${"long ".repeat(40)}end`,
    displayName: "null",
    shortDescription: null,
    instructions: "1. One\n\n---\n\n```bash\nls\n```",
  };
  const written = serializeSkillMarkdown(skill.name, { ...skill, shortDescription: " " });
  expect(parseSkillMarkdown(written)).toEqual({ ok: true, skill });
  expect(serializeSkillMarkdown("a", { description: "b", instructions: "" })).toMatch(/\n---\n\n\n$/);
});
