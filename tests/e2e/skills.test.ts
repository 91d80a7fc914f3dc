/*
 * Drives the running program through its page, with the language model's replies planned in
 * advance, and checks how skills are listed, made, called and put to work with the canvas tools. A
 * test plans scenes, then clicks or sends something that makes the program ask the model. What the
 * program sent can be read back from the recorded requests through asked and told. A plan has to
 * be in place before the action that uses it. The tests share one program and one home folder, and
 * two of them restart it to see what lasts.
 */
import { access, mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { planScenes, type Scene } from "../stand-ins/text-model.ts";
import {
  button,
  openWith,
  ownProvider,
  page,
  program,
  restart,
  standIns,
  startProgram,
} from "../support/running-program.ts";

/**
 * The provider and planScenes get this same key; with two different ones, the scenes would be
 * planned for a key the program doesn't use.
 */
const KEY = "skills";
startProgram({
  prepare: () =>
    openWith({ ...ownProvider(KEY, { one: "text", "gpt-image-2": "image" }), agentApiMode: "chat_completions" }),
});

const card = (title: string) => button(`View ${title} details`);
const panel = () => page.locator("[data-slot=agent-dock]");
/**
 * Exact and confined to the panel, so that the same words in a card, a dialog or a longer message
 * don't match.
 */
const said = (text: string) => panel().getByText(text, { exact: true });
const call = (name: string, args: unknown): Scene => ({ calls: [{ name, args }] });
const plan = (...scenes: Scene[]) => planScenes(KEY, scenes);
/**
 * A function, so that program.home is read while a test runs and not while the module loads.
 */
const skillFile = (name: string) => join(program.home, ".lumavane/skills", name, "SKILL.md");
const openSkills = () => page.getByRole("link", { name: "Skills" }).click();
async function type(text: string): Promise<void> {
  // Keyboard input goes to whatever has the focus, so the box is clicked first.
  await page.getByRole("textbox", { name: "Describe what to generate on the canvas…" }).click();
  await page.keyboard.type(text);
}
async function send(text: string): Promise<void> {
  await type(text);
  await page.keyboard.press("Enter");
}

interface Message {
  role: string;
  content: unknown;
}
/**
 * Object() turns a missing or plain text body into an object, as "in" throws on anything else.
 * Requests without tools are left out.
 */
const asked = () => standIns.requests.filter(({ body }) => "tools" in Object(body));
/** What the model was told last, by who says it. */
function told(role: RegExp): string[] {
  // Looks at the last request alone, and gives an empty list when there was none. The content is
  // turned into JSON, so a text comes back in quotes and with its line breaks escaped; the
  // expectations below count on that.
  const { messages = [] } = (asked().at(-1)?.body ?? {}) as { messages?: Message[] };
  return messages.filter((one) => role.test(one.role)).map(({ content }) => JSON.stringify(content));
}

test("the shipped skills are there with each start as they were made, and the user's files beside them stay", async () => {
  await openSkills();
  for (const title of ["Character Four-View", "Director", "Skill Creator"]) await card(title).waitFor();
  const director = await readFile(skillFile("lumavane-director"), "utf8");
  // Two changes with opposite fates: the shipped file has to get its first text back at the
  // restart, while the notes beside it have to stay.
  await writeFile(skillFile("lumavane-director"), "Mine");
  const notes = join(dirname(skillFile("lumavane-director")), "notes.md");
  await writeFile(notes, "Mine");
  await card("Skill Creator").click();
  await button("Delete Skill").click();
  await button("Delete").click();
  // The card's going shows that the deletion went through; looking at the disk earlier could still
  // find the file.
  await card("Skill Creator").waitFor({ state: "detached" });
  await expect(access(skillFile("skill-creator"))).rejects.toThrow("ENOENT");

  await restart();
  await openSkills();
  await card("Skill Creator").waitFor();
  expect(await readFile(skillFile("lumavane-director"), "utf8")).toBe(director);
  expect(await readFile(notes, "utf8")).toBe("Mine");
});

/**
 * The instructions hold a code block of their own, which the draft has to survive when it is taken
 * out of the model's answer.
 */
const GRID = `---
name: picture-grid
description: When the user wants a grid
shortDescription: Nine at once
---

1. List them:

\`\`\`bash
ls pictures
\`\`\`

2. Lay them out.`;

test("a new skill comes out of a few answers, and is saved once", async () => {
  await openSkills();
  const question = { id: "what", type: "text", prompt: "What does it do?", required: true };
  // Four backticks outside, three inside: a reader that stops at the first three would cut the
  // instructions off within the bash block.
  const written = `Here it is:\n\n\`\`\`\`markdown\n${GRID}\n\`\`\`\``;
  // The model reads the skill, asks the user and writes the draft. The last scene has to wait for
  // the answer given in the form below.
  plan(
    call("read", { path: skillFile("skill-creator") }),
    call("ask_user_question", { title: "New Skill", questions: [question] }),
    { say: written },
  );
  await button("Create Skill").click();
  await page.getByRole("region", { name: "New Skill" }).getByRole("textbox").fill("A grid of pictures");
  await button("Continue").click();
  await page.getByLabel("Skill identifier").waitFor();
  // The last request carries the results of both earlier calls, so the skill's text and the user's
  // answer are looked for in the same place.
  expect(told(/tool/).join()).toContain("起草一个新的 Skill");
  expect(told(/tool/).join()).toContain("A grid of pictures");
  // The opening dashes are followed by a name and not by a blank line, so GRID splits once, and
  // part 1 begins with "1. List them:".
  expect(await page.getByLabel("Instructions").inputValue()).toBe(GRID.split("---\n\n")[1]);
  await page.getByRole("dialog").getByRole("button", { name: "Create Skill" }).click();
  await page.getByText("Skill created").waitFor();
  await page.getByRole("dialog").waitFor({ state: "detached" });

  // Typed without Enter, to see the suggestion alone. The box is then emptied, or the next message
  // would be added to "/pict".
  await type("/pict");
  await page.getByRole("option", { name: "/picture-grid Nine at once" }).waitFor();
  await page.keyboard.press("Control+A");
  await page.keyboard.press("Delete");
  // The same draft again, so that saving it meets the picture-grid that is already there.
  plan({ say: written });
  await send("/skill-creator again");
  await page.getByLabel("Skill identifier").waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Create Skill" }).click();
  await page.getByText("skill already exists").waitFor();
  await button("Cancel").click();

  // The hash leads back to this canvas after the restart. Its old conversation holds the draft
  // twice and must be shown without opening the dialog anew.
  const canvas = new URL(page.url()).hash;
  await restart();
  await page.evaluate((hash) => {
    location.hash = hash;
  }, canvas);
  await said("Here it is:").last().waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);
  await openSkills();
  await card("picture-grid").waitFor();
});

test("a skill is called by its name, one that only runs when called too, and nothing else is read through it", async () => {
  // The file is written while the program runs, which is why Refresh is clicked before the card is
  // looked for.
  await mkdir(dirname(skillFile("by-hand")), { recursive: true });
  await writeFile(
    skillFile("by-hand"),
    "---\nname: by-hand\ndescription: When called\ndisable-model-invocation: true\n---\nDo it",
  );
  await openSkills();
  await button("Refresh").click();
  await card("by-hand").click();
  // One scene for the button, one for the typed call.
  plan({ say: "First." }, { say: "Second." });
  await button("Use this Skill").click();
  await said("First.").waitFor();
  await send("$by-hand do it");
  await said("Second.").waitFor();
  // Typed with "$", the call reaches the model with "/". The quote in front comes from the JSON
  // and shows that the message begins there.
  expect(told(/user/).at(-1)).toContain('"/by-hand do it');
  expect(told(/system|developer/).join()).toContain(skillFile("by-hand"));

  // The notice is awaited before counting, so the program has already reacted when the unchanged
  // count shows that the model wasn't asked.
  const before = asked().length;
  await send("/gone now");
  await said("找不到可用 Skill：gone").first().waitFor();
  expect(asked()).toHaveLength(before);
  // The path leads out of the skill's folder. The refusal comes back as a value, not as an
  // exception.
  const outside = await page.evaluate(() => window.lumavane?.skills.readFile("by-hand", "../x"));
  expect(outside).toEqual({ ok: false, error: "Skill 路径越界" });
});

test("the director and the four views work with the program's tools as they say", async () => {
  // A locator that matches several nodes makes waitFor fail, so this also demands that there is
  // just one node of the type.
  const nodeOf = async (type: string) => {
    const node = page.locator(`[data-node-type=${type}]`);
    await node.waitFor();
    return (await node.getAttribute("data-node-id")) ?? "";
  };
  await openSkills();
  await card("Director").click();
  plan(
    call("read", { path: skillFile("lumavane-director") }),
    call("canvas_generate_script", { instruction: "A letter", globalStyle: "Film", storyboardFirst: true }),
    { say: "Laid out." },
  );
  await button("Use this Skill").click();
  await said("Laid out.").waitFor();
  // The program gives the node its id, so the scenes that name it can be planned only from here
  // on.
  const scriptNodeId = await nodeOf("script");

  const sheet = { mode: "image", size: "16:9", count: 1, title: "Lin 四视图", prompt: "角色设定图" };
  plan(call("read", { path: skillFile("character-four-view") }), call("canvas_generate_node", sheet), {
    say: "Drawn.",
  });
  await send("/character-four-view Lin");
  await said("Drawn.").waitFor();
  await page.locator("[data-node-type=image] img").waitFor();
  const picture = await nodeOf("image");

  // The asset comes before the shot in the plan, because the shot refers to it by the name "Lin".
  const lin = { group: "character", name: "Lin", appearance: "Short hair", refNodeIds: [picture] };
  const shot = { description: "Lin reads", duration: 5, shotSize: "近景", entityRefs: ["Lin"] };
  plan(
    call("canvas_script_asset", { scriptNodeId, ...lin }),
    call("canvas_script_replace_shots", { nodeId: scriptNodeId, shots: [shot] }),
    call("canvas_get_state", {}),
    { say: "Written." },
  );
  await send("Use her");
  await said("Written.").waitFor();
  // Parsed twice: told wrapped the content in JSON, and the content is itself the JSON text that
  // canvas_get_state returned. Being the last call, its result is the last tool message.
  const state = JSON.parse(JSON.parse(told(/tool/).at(-1) ?? ""));
  const script = state.nodes.find(({ id }: { id: string }) => id === scriptNodeId).metadata.script;
  // The shot was sent without an id; the state shows the one it was given, which the prompts below
  // need.
  const [{ shotId }] = script.output.shots;

  plan(
    call("canvas_script_compile_prompts", {
      nodeId: scriptNodeId,
      prompts: [{ shotId, finalPrompt: "【近景】\nLin <风>", storyboardPrompt: "Lin" }],
    }),
    call("canvas_script_generate_storyboards", { scriptNodeId }),
    { say: "Ready." },
  );
  await send("/lumavane-director 优化提示词");
  await said("Ready.").waitFor();
  expect(told(/tool/).join()).toContain("已回写 1 条 finalPrompt");
  expect(told(/tool/).join()).toContain("已提交 1 个镜头的分镜关键帧生成");
});
