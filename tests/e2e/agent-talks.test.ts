import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { makePicture } from "../stand-ins/media.ts";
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
  user,
} from "../support/running-program.ts";

const KEY = "talks";
/**
 * What the model is told after a refusal. It is sought word for word in the request, so it has to
 * change together with the program's own text.
 */
const DENIED = "用户拒绝了这次操作。不要原样重试；先询问用户或调整方案后再继续。";
startProgram({ prepare: () => openWith(ownProvider(KEY, { one: "text", two: "text" })) });

const panel = () => page.locator("[data-slot=agent-dock]");
/**
 * Exact, so a part of a longer answer isn't found; this also lets a test tell a half-written
 * answer from a whole one.
 */
const said = (text: string) => panel().getByText(text, { exact: true });
const plan = (...scenes: Scene[]) => planScenes(KEY, scenes);
const call = (name: string, args: unknown): Scene => ({ calls: [{ name, args }] });
const box = () => page.getByRole("textbox", { name: "Describe what to generate on the canvas…" });
const idle = () => panel().getByRole("button", { name: "Send" }).waitFor();
/** The conversation as the model was last told it. */
const told = () => JSON.stringify(standIns.requests.findLast(({ body }) => "tools" in Object(body))?.body);

async function newCanvas(): Promise<string> {
  await page.evaluate(() => {
    location.hash = "#/projects";
  });
  await button("New project").first().click();
  await button("Create").click();
  await button("Add node").waitFor();
  await box().waitFor();
  // The address of the new canvas, with which `go` finds it again after a restart.
  return page.evaluate(() => location.hash);
}
async function go(hash: string): Promise<void> {
  await page.evaluate((to) => {
    location.hash = to;
  }, hash);
  await button("Add node").waitFor();
}
async function write(text: string): Promise<void> {
  await box().click();
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
}
const workspaceOf = async (name: string) => {
  // Looks through all subfolders and returns each match, so the length tells how often a file was
  // written to different places.
  const found = (await readdir(join(program.home, "lumavane-workspace"), { recursive: true })).filter((one) =>
    one.endsWith(name),
  );
  return found.map((one) => join(program.home, "lumavane-workspace", one));
};
const sessionFolder = () => join(program.home, ".lumavane", "agent-sessions");
const sessionFiles = async () =>
  (await readdir(sessionFolder(), { recursive: true }).catch(() => []))
    .filter((name) => name.endsWith(".jsonl"))
    .map((name) => join(sessionFolder(), name));

test("the first answer arrives, names its canvas, and is there again after a restart", async () => {
  const before = await sessionFiles();
  const other = await newCanvas();
  await user.openSidebar();
  await button("New canvas").click();
  await page.getByRole("link", { name: "Untitled canvas" }).waitFor();
  await box().hover();
  const canvas = await page.evaluate(() => location.hash);
  // The pause between the parts lets the panel be seen with "A lantern" alone, which proves that
  // the answer comes in piece by piece.
  plan({ say: ["A lantern ", "on the ", "ridge."], pause: 1000 });
  await write("Draw a lantern");
  await said("A lantern").waitFor();
  await said("A lantern on the ridge.").waitFor();
  await idle();
  // Compared with the list from before, so that exactly one new file belongs to this conversation.
  const [file = "", ...more] = (await sessionFiles()).filter((name) => !before.includes(name));
  expect(more).toEqual([]);
  // The mask drops the bits for the kind of file: 0o100600 becomes 0o600, readable and writable by
  // the owner alone.
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  expect((await readFile(file, "utf8")).split("\n")[0]).toContain('"version":3');
  await user.openSidebar();
  // The canvas was untitled and now bears the first prompt as its name, with capitals.
  await page.getByRole("link", { name: "Draw A Lantern", exact: true }).waitFor();

  await restart();
  await go(canvas);
  await said("A lantern on the ridge.").waitFor();
  // Anchored at both ends, so a prompt or an answer that the restart had doubled would fail.
  expect(await panel().locator("article").innerText()).toMatch(
    /^Draw a lantern\nElapsed \ds\n+A lantern on the ridge\.$/,
  );
  await go(other);
  // The first canvas of the same project stays empty: a conversation belongs to its canvas and not
  // to the project.
  await panel().getByText("Describe your idea").waitFor();
  expect(await said("Draw a lantern").count()).toBe(0);
});

test("a refused key is told once, and the next prompt is answered", async () => {
  await newCanvas();
  plan({ refuse: { status: 401, message: "wrong key" } });
  await write("Hello");
  await panel().getByText("wrong key").waitFor();
  await idle();
  // Counted only when the turn is over, as a second notice could come with its end.
  expect(await panel().getByText("wrong key").count()).toBe(1);
  // The pauses leave time to choose another model while this answer is still being written.
  plan({ say: ["Good ", "day ", "to you."], pause: 1500 });
  await write("Again");
  await panel().getByText("Good").waitFor();
  await button("Settings").click();
  await page.getByRole("menuitem", { name: "Models & API" }).click();
  await button("Preferences").click();
  await page.getByRole("group", { name: "Agent model" }).getByRole("button").first().click();
  await page.getByRole("dialog").getByRole("button", { name: "two" }).click();
  await page.keyboard.press("Escape");
  await said("Good day to you.").waitFor();
  await idle();
  const model = () => JSON.parse(told()).model;
  // The running answer was finished by the model it began with; the choice counts from the next
  // prompt on.
  expect(model()).toBe("one");
  await write("Thank you");
  await panel().getByText("You asked: Thank you").waitFor();
  expect(model()).toBe("two");
});

test("a command runs only with the user's leave", async () => {
  await newCanvas();
  const bash = (command: string) => call("bash", { command });
  plan(bash("echo hi > a.txt"), { say: "As you like." });
  await write("Write a file");
  const card = page.getByRole("region", { name: "Command execution request" });
  await card.getByText("echo hi > a.txt").waitFor();
  await card.getByText(`Working directory: ${join(program.home, "lumavane-workspace")}`).waitFor();
  await button("Decline").click();
  await said("As you like.").waitFor();
  expect(await workspaceOf("a.txt")).toEqual([]);
  // The model has to learn of the refusal, or it would take the command as done or try it again
  // unchanged.
  expect(told()).toContain(DENIED);

  // The first two commands are the same and the third has one more blank. Leave for the session
  // covers the repeat, so the next card to appear must be that of the third.
  plan(bash("echo hi > a.txt"), bash("echo hi > a.txt"), bash("echo hi >  a.txt"), { say: "Written." });
  await write("Try again");
  await button("Allow for session").click();
  // A pattern keeps the blanks, which a text folds: it would find the card before, which has one of them.
  await card.getByText(/hi > {2}a/).waitFor();
  expect(await workspaceOf("a.txt")).toHaveLength(1);
  await button("Allow once").click();
  await said("Written.").waitFor();
  await idle();

  await button(/^Select approval mode/).click();
  await page.getByRole("menuitemradio", { name: "Full access" }).click();
  // Nobody presses a button here: if the program asked after all, the answer would never come and
  // the wait would fail.
  plan(bash("echo hi > b.txt"), { say: "Unasked." });
  await write("Once more");
  await said("Unasked.").waitFor();
  expect(await workspaceOf("b.txt")).toHaveLength(1);
  // Put back, so that commands are asked about again.
  await button(/^Select approval mode/).click();
  await page.getByRole("menuitemradio", { name: "Confirm changes" }).click();
});

test("a question is there again after a reload, and a stop ends it", async () => {
  await newCanvas();
  // No scene follows the call, since the turn is stopped before the model would be asked again.
  plan(call("bash", { command: "ls" }));
  await write("List them");
  await button("Allow once").waitFor();
  await page.reload();
  await button("Allow once").waitFor();
  await button("Stop").click();
  // The short limit is part of the check: the card has to go at once and not when some request
  // runs out.
  await button("Allow once").waitFor({ state: "detached", timeout: 1000 });
  await idle();
  // A stopped question must not leave the conversation stuck, so one more prompt has to get its
  // answer.
  plan({ say: "Here." });
  await write("Are you there?");
  await said("Here.").waitFor();
});

test("two forms come one after the other", async () => {
  await newCanvas();
  const form = (title: string) => ({
    name: "ask_user_question",
    args: {
      title,
      questions: [{ id: "a", type: "radio", prompt: `${title}?`, options: [{ label: "Warm" }], required: true }],
    },
  });
  // Both calls come in one answer of the model, yet the second form waits until the first is
  // closed.
  plan({ calls: [form("Colour"), form("Format")] }, { say: "Thank you." });
  await write("Ask me");
  await page.getByRole("region", { name: "Colour" }).waitFor();
  expect(await page.getByRole("region", { name: "Format" }).count()).toBe(0);
  // The question is required, so there is no going on without a choice.
  expect(await button("Continue").isDisabled()).toBe(true);
  // "Other" isn't among the options given above; the form adds it. Chosen without any words, it
  // makes the program tell the model to rephrase.
  await page.getByRole("radio", { name: "Other" }).click();
  await button("Continue").click();
  await page.getByRole("region", { name: "Format" }).waitFor();
  await button("Skip").click();
  await said("Thank you.").waitFor();
  expect(told()).toMatch(/rephrase/i);
  expect(told()).toContain("User cancelled the form");
});

test("the model learns which node was mentioned and gets the photo; the user sees what he wrote", async () => {
  const canvas = await newCanvas();
  const picture = (name: string) => ({ name, mimeType: "image/png", buffer: makePicture(name, 64, 64) });
  // The wait for the chooser starts before the click, or its event could be missed.
  const [chooser] = await Promise.all([page.waitForEvent("filechooser"), button("Upload assets").click()]);
  await chooser.setFiles(["a.png", "b.png", "c.png"].map(picture));
  await expect.poll(() => page.locator("[data-node-type=image]").count()).toBe(3);
  // Goes into the panel's own input and so to the prompt, while the three pictures before became
  // nodes.
  await panel().locator("input[type=file]").setInputFiles(picture("photo.png"));
  await box().click();
  await page.keyboard.type("Like @3");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await page.keyboard.type("more than @Image 1");
  plan({ say: "I see." });
  await page.keyboard.press("Enter");
  await said("I see.").waitFor();
  const ids = await page
    .locator("[data-node-type=image]")
    .evaluateAll((all) => all.map(({ dataset }) => dataset.nodeId));
  const sent = told();
  // Listed in the order of the text, 3 before 1, and with ids by place on the canvas: Image 3 is
  // `ids[2]`. The doubled backslash matches the line break as JSON writes it.
  expect(sent).toContain(`Mentioned canvas nodes:\\n- @Image 3: ${ids[2]}\\n- @Image 1: ${ids[0]}`);
  // `[^\\]*` can't pass a backslash, which keeps the match within one line of the list.
  expect(sent).toMatch(/Attached project files:\\n- [^\\]*photo[^\\]*\.png \(image, image\/png, \d+ bytes\)/);
  expect(sent).toContain("data:image/png;base64");
  // The lists of nodes and files are for the model only; the user's own words stand in the panel
  // without them.
  const bubble = async () => {
    await said("Like @Image 3 more than @Image 1").waitFor();
    await panel().getByTitle("View full image").waitFor();
  };
  await bubble();
  await idle();
  await box().click();
  // A second prompt is left unsent with a mention in it. After the restart its token must still
  // point at the third picture, `c.png`.
  await page.keyboard.type("Now @3");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await restart();
  await go(canvas);
  await bubble();
  await expect.poll(() => box().locator("[data-agent-token]").getAttribute("title")).toBe("c.png");
});

test("a long conversation is summed up, and can still be read", async () => {
  const canvas = await newCanvas();
  const long = "A long answer. ".repeat(10_000);
  // Three answers of 150,000 characters fill the conversation. The fourth is short but reports two
  // million tokens, which brings on the summing up.
  for (const [index, tokens] of [1000, 1000, 1000, 2_000_000].entries()) {
    plan({ say: [`${index}: `, tokens > 1000 ? "Too long." : long], tokens });
    await write(`Prompt ${index}`);
    // The last turn isn't waited for here, as `original` waits for the notice that follows it.
    if (tokens === 1000) await idle();
  }
  const original = async () => {
    await panel().getByText("Conversation compacted").waitFor();
    await button("View original").click();
    // Until the conversation is opened again, the prompt stands above as well.
    await panel()
      .getByRole("heading", { name: "User" })
      .first()
      .locator("..")
      .getByText("Prompt 0", { exact: true })
      .waitFor();
  };
  // Checked while the conversation is still open and again after a restart, when it is read back
  // from its file.
  await original();
  await idle();
  await restart();
  await go(canvas);
  await original();
});

test("a link opens in the system's browser after a press, as it was shown", async () => {
  await newCanvas();
  plan({ say: "See [this](https://any.test/a?b=c&d#e) or [that](https://me:pw@any.test/)." });
  await write("Where?");
  await said("this").waitFor();
  // The second link carries a name and a password in its address, so it stays plain words that
  // can't be pressed.
  expect(await button("that").count()).toBe(0);
  await button("this").click();
  await button("Open").click();
  // The whole address arrives, with its query and fragment unchanged.
  await expect.poll(() => program.opened()).toEqual(["https://any.test/a?b=c&d#e"]);
  // Neither this test's own call counts as a press then, nor the last one.
  await page.evaluate(
    () => void setTimeout(() => window.open("https://unasked.test/", "lumavane-confirmed-link"), 6000),
  );
  // Half a second longer than the timer, so the call has been made by the time the list is read.
  await page.waitForTimeout(6500);
  expect(await program.opened()).toHaveLength(1);
});

test("what the agent does on another canvas stays in sight, and can be stopped from here", async () => {
  await newCanvas();
  // A hundred pieces with pauses keep the agent busy while the test goes to another canvas.
  plan({ say: Array(100).fill("word "), pause: 300 });
  await write("Write a novel");
  await panel().getByText("word word").waitFor();
  await newCanvas();
  // The words stay with their own canvas; here only the sidebar and the list of tasks tell of the
  // work.
  expect(await panel().getByText("word").count()).toBe(0);
  await user.openSidebar();
  await page.getByRole("navigation").locator(".animate-spin").waitFor();
  await box().click();
  await button("Background tasks").click();
  await page.getByRole("dialog", { name: "Background tasks" }).getByRole("button", { name: "Stop" }).click();
  // The button goes away with the last running task, which shows that the stop reached the other
  // canvas.
  await button("Background tasks").waitFor({ state: "detached" });
});

test("a spoilt file costs itself alone, and old conversations are taken over once", async () => {
  await newCanvas();
  plan({ say: "One." });
  await write("First");
  await said("One.").waitFor();
  await idle();
  const [file = ""] = await sessionFiles();
  // `replace` with a string changes only the first match, so the broken line comes second, between
  // the header and the rest of the conversation.
  const spoilt = (await readFile(file, "utf8")).replace("\n", "\n{broken\n");
  await writeFile(file, spoilt);
  await page.reload();
  await said("One.").waitFor();
  await button("Chat history").click();
  await page.getByText("1 session file could not be read:").waitFor();
  await page.getByRole("dialog", { name: "Chat history" }).getByText("First").waitFor();
  // Reading must not mend or rewrite the file: it is the same to the last character.
  expect(await readFile(file, "utf8")).toBe(spoilt);
  const old = {
    id: "old",
    scope: "default",
    title: "Old",
    createdAt: 1,
    updatedAt: 2,
    messages: [{ role: "user", text: "Hi" }],
  };
  const imported = () =>
    page.evaluate(async (session) => {
      const reply = await window.lumavane?.agent.importLegacySessions([session]);
      return reply?.ok && reply.imported;
    }, old);
  // The calls run one after the other. The second finds the id already taken over and imports
  // nothing.
  expect([await imported(), await imported()]).toEqual([1, 0]);
});

test("the panel changes sides with what is half typed, and shows its log to those who know", async () => {
  await newCanvas();
  plan({ say: "Yes." });
  await write("Ready?");
  await said("Yes.").waitFor();
  await box().click();
  await page.keyboard.type("half a");
  const left = async () => (await panel().boundingBox())?.x ?? 0;
  const before = await left();
  const grip = await button("Drag to switch panel side").boundingBox();
  // Without a box there is nothing to drag, and `null` would fail later with a less helpful
  // message.
  if (!grip) throw new Error("The panel has no grip");
  await page.mouse.move(grip.x + 10, grip.y + 10);
  await page.mouse.down();
  // The pointer goes from 10 to the right of the grip's edge to 21 left of it, 31 pixels in all,
  // in steps so that moves are seen on the way.
  await page.mouse.move(grip.x - 21, grip.y + 10, { steps: 3 });
  await page.mouse.up();
  // The panel has gone over 500 pixels for a drag of 31, so it changed sides and didn't just
  // follow the pointer.
  await expect.poll(left).toBeLessThan(before - 500);
  // The words were never sent, so they have to be carried over when the panel changes its place.
  await expect.poll(() => box().innerText()).toContain("half a");
  // Five clicks in a row on this spot bring up the log; no visible button leads to it.
  await page.locator("[data-slot=debug-zone]").click({ clickCount: 5 });
  await page.getByText("Runtime logs").waitFor();
  await panel().getByText("Time to first token").waitFor();
});
