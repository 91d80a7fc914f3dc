import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { FormPart } from "../stand-ins/contract.ts";
import { planScenes } from "../stand-ins/text-model.ts";
import {
  control,
  openWith,
  ownProvider,
  page,
  program,
  restart,
  standIns,
  startProgram,
  user,
} from "../support/running-program.ts";

/**
 * The key marks the requests that belong here: asked() leaves out those made with another one.
 */
const KEY = "films";
startProgram({
  async prepare() {
    const models = { "gpt-image-2": "image", "sora-2": "video", one: "text" } as const;
    await openWith({ ...ownProvider(KEY, models), agentApiMode: "chat_completions" });
    // Films have to finish by themselves unless a test says otherwise. The first test switches to
    // "running" and back again, so the later ones find "done".
    await setTasks("done");
  },
});
const setTasks = (state: string) => control("/__tasks", { key: KEY, state });
const asked = (path: string) => standIns.requests.filter((request) => request.path === path && request.key === KEY);
const films = () => asked("/v1/videos");
/** Each comes with the pictures of its characters. */
const frames = () => asked("/v1/images/edits");
/** The names of the pictures that the last request came with. */
const picturesOf = (requests: ReturnType<typeof asked>) =>
  ((requests.at(-1)?.body ?? []) as FormPart[]).flatMap((part) => ("filename" in part ? part.filename : []));

const node = (type: string) => page.locator(`[data-node-type=${type}]`);
const studio = () => page.getByRole("region", { name: "Script", exact: true });
const notice = (text: string | RegExp) => page.locator("[data-sonner-toast]").filter({ hasText: text });
/**
 * Shots are counted from 1 as on the screen, nth() from 0.
 */
const frame = (no: number) => page.locator("[data-frame-shot-id]").nth(no - 1);
async function openScript() {
  // A panel that opened may have moved the canvas.
  await user.button("Reset view").click();
  await node("script").dblclick({ position: { x: 60, y: 60 } });
}
const openStep = (name: string) => page.getByRole("navigation", { name: "Script views" }).getByText(name).click();

/** A script with such shots on a new canvas, at its last step. */
async function beginScript(descriptions: readonly string[], x = 560) {
  // Going to the projects first gives each script a new canvas, whatever the previous test left
  // open.
  await page.evaluate(() => {
    location.hash = "#/projects";
  });
  await user.createCanvas();
  await user.putAgentAway();
  // The double click opens the menu for new nodes at that spot, so x decides where the script lies
  // and how much room is left beside it.
  await page.mouse.dblclick(x, 330);
  await page.getByRole("menuitem", { name: "Script", exact: true }).click();
  await openScript();
  for (const text of descriptions) {
    await user.button("Add shot").click();
    await page.getByRole("textbox", { name: "Description" }).click();
    const [name, rest = ""] = text.startsWith("@") ? text.split(/ (.*)/s) : ["", text];
    if (name) {
      await page.keyboard.type(name);
      await page.keyboard.press("Enter");
    }
    await page.keyboard.type(rest);
  }
  await openStep("Preview & generate");
}

async function confirmShot(no: number) {
  await frame(no).click();
  await user.button("Confirm").click();
}
/** Agrees to what the dialog shows; settles when the service was asked. */
async function start(name: string) {
  // The count is taken before the click, since the request may arrive before the next line runs.
  const before = films().length;
  await user.button(name).click();
  await expect.poll(() => films().length).toBe(before + 1);
}

test("a film that is paid for is a version of its shot though the program was killed, and its number stays its own", async () => {
  await beginScript(["A boat"], 1250);
  await confirmShot(1);
  await user.button("Generate video").click();
  await start("Start generation");
  await studio().locator("video").waitFor();
  // From here on a film stays unfinished, so the second one is still being made when the program
  // is killed.
  await setTasks("running");
  const looks = standIns.requests.length;
  await user.button("Regenerate").click();
  await start("Confirm regenerate");
  // A GET after the mark shows that the program is already following a task. Killing it before
  // that could test a film whose order it hadn't yet taken in.
  await expect.poll(() => standIns.requests.slice(looks).some(({ method }) => method === "GET")).toBe(true);
  const canvas = page.url();
  await program.kill();

  await setTasks("done");
  await restart();
  await page.goto(canvas);
  await user.putAgentAway();
  await openScript();
  const versions = (no: number, count: number) => user.button(`V${no} / ${count} versions`);
  const plays = async () => {
    const film = studio().locator("video");
    await film.waitFor();
    // The duration is NaN until the metadata is loaded, and NaN > 0 is false. So this passes only
    // for a film that the browser can really read.
    await expect.poll(() => film.evaluate((one: HTMLVideoElement) => one.duration > 0)).toBe(true);
  };
  await versions(2, 2).waitFor();
  await plays();
  await versions(2, 2).click();
  await page.getByRole("menuitem", { name: "V1" }).click();
  await versions(1, 2).waitFor();
  await plays();
  // Still two requests: the interrupted film was picked up again after the restart, not ordered
  // and paid for a second time.
  expect(films()).toHaveLength(2);
  await user.button("Regenerate").click();
  await start("Confirm regenerate");
  // V1 is the chosen version at this point, yet the new film becomes V3. Numbering on from the
  // chosen one would give V2 twice.
  await versions(3, 3).waitFor();
});

test("frames are asked for one after the other, each once, and a film is made from its frame alone", async () => {
  // The pause mark goes along with the first shot's text and is there to keep its frame in the
  // making while the others go on.
  await beginScript(["@Tom waits [pause 20000]", "@Tom runs", "@Tom sleeps"]);
  await openStep("Prepare assets");
  // The button that deletes the character has Tom in its name too, so names beginning with Delete
  // are ruled out.
  await page.getByRole("button", { name: /^(?!Delete).*Tom/ }).click();
  await user.button("Generate or pick an image").first().click();
  await page.getByRole("menuitem", { name: "Generate", exact: true }).click();
  await user.button("Start generation").click();
  await page.getByText("generated", { exact: true }).waitFor();
  await user.button("Done").click();
  await openStep("Preview & generate");
  await user.button("Script settings").click();
  await page.getByRole("switch", { name: "Storyboard first" }).click();
  await page.keyboard.press("Escape");

  await confirmShot(1);
  // Storyboards now come first and the shot has none, so the click may only bring a notice. The
  // unchanged count proves that no film was ordered.
  const paid = films().length;
  await user.button("Generate video").click();
  await notice(/^Storyboard not ready yet — /).waitFor();
  expect(films()).toHaveLength(paid);

  const before = frames().length;
  await user.button("Generate all storyboards (3 pending)").click();
  // A hurried double click must not order the frames twice. Surplus requests that come late would
  // still spoil the count of before + 4 further down.
  await user.button("Start generation").dblclick();
  await notice("Started generating storyboards for 3 shots").waitFor();
  expect(await page.getByRole("button", { name: /^Generate all storyboards/ }).count()).toBe(0);
  await expect.poll(() => frames().length).toBe(before + 3);
  // One picture means that a frame is asked for with Tom's picture alone, without the frame made
  // before it.
  expect(picturesOf(frames())).toHaveLength(1);

  // The first one is still being made.
  await user.button("Back to canvas").first().click();
  await page.mouse.move(500, 600);
  await page.mouse.wheel(300, 500);
  // The canvas was moved to bring the nodes of the frames into reach. Only the one still in the
  // making says "Generating", and stopping it leaves shot 1 without a frame.
  await node("image").filter({ hasText: "Generating" }).click();
  await user.button("Stop generation").click();
  await user.button("Stop").click();
  await openScript();
  await frame(1).click();
  // The offer is to generate, not to regenerate, so the stopped frame counts as never made.
  await user.button("Generate storyboard").waitFor();

  await confirmShot(2);
  await user.button("Regenerate").click();
  await user.button("Start generation").click();
  await expect.poll(() => frames().length).toBe(before + 4);
  // Made anew, the frame again comes from the character's picture and not from the frame it
  // replaces.
  expect(picturesOf(frames())).toEqual([expect.stringContaining("Tom")]);
  await page.getByText("First frame · storyboard").waitFor();
  await user.button("Generate video").click();
  await start("Start generation");
  // Shot 2 mentions Tom, but its film is sent a single picture: the frame, which shows him
  // already.
  expect(picturesOf(films())).toHaveLength(1);

  await confirmShot(3);
  await user.button("Regenerate videos").click();
  await studio().waitFor({ state: "detached" });
  await groupFilms();
  const made = films().length;
  await node("group").click({ button: "right", position: { x: 2, y: 2 } });
  // Shot 2 has its film, so 1 and 3 are pending. Shot 1 lost its frame when it was stopped and is
  // skipped, which leaves one new request, for the shot that "sleeps".
  await page.getByRole("menuitem", { name: "Batch-generate videos（2 pending · 1 done）" }).click();
  await notice(/^1 shot skipped — /).waitFor();
  await expect.poll(() => films().length).toBe(made + 1);
  expect(JSON.stringify(films().at(-1)?.body)).toContain("sleeps");
});

/** Looks from far away, and pulls all films into a new group. */
async function groupFilms() {
  await page.mouse.move(700, 450);
  await page.keyboard.down("Control");
  await page.mouse.wheel(0, 600);
  await page.keyboard.up("Control");
  await page.mouse.dblclick(300, 200);
  await page.getByRole("menuitem", { name: "Group", exact: true }).click();
  await user.button("Move").click();
  // Each shot has a video node by now, even those whose film is yet to be made.
  await expect.poll(() => node("video").count()).toBe(3);
  const places = await node("video").evaluateAll((all) => all.map((one) => one.getBoundingClientRect().toJSON()));
  const edge = (side: "left" | "top" | "right" | "bottom") => places.map((place) => place[side] as number);
  // Starts 4 pixels outside the top right corner of all films, on bare canvas, so that the drag
  // draws a selection instead of moving a film. It ends at the rightmost left edge and the lowest
  // bottom edge, far enough to touch films that lie in a column.
  await page.mouse.move(Math.max(...edge("right")) + 4, Math.min(...edge("top")) - 4);
  await page.mouse.down();
  await page.mouse.move(Math.max(...edge("left")), Math.max(...edge("bottom")), { steps: 5 });
  await page.mouse.up();
  // Takes hold of the first film just inside its corner. The whole selection moves with it to the
  // spot where the group was made.
  await page.mouse.move(places[0].left + 5, places[0].top + 5);
  await page.mouse.down();
  await page.mouse.move(300, 200, { steps: 5 });
  await page.mouse.up();
}

test("shots without films play to the end, and whoever leaves full screen is back in the studio", async () => {
  await beginScript(["One", "Two", "Three"]);
  const begin = Date.now();
  await user.button("Play full sequence").click();
  await page.getByText("Sequence finished").waitFor();
  // Shots without films still take up their time. A player that passed over them would reach the
  // end almost at once.
  expect(Date.now() - begin).toBeGreaterThan(11_500);

  await user.button("Fullscreen").click();
  await page.waitForFunction(() => document.fullscreenElement);
  // The window system takes the key itself. This is all that the page hears of it.
  await page.evaluate(() => document.exitFullscreen());
  await page.getByRole("dialog", { name: "Fullscreen" }).waitFor({ state: "detached" });
  await user.button("Fullscreen").click();
  await page.waitForFunction(() => document.fullscreenElement);
  // This time the page does hear the key. It must close the full-screen view only, not the studio
  // beneath it, which the last wait of this part checks.
  await page.keyboard.press("Escape");
  await page.getByRole("dialog", { name: "Fullscreen" }).waitFor({ state: "detached" });
  await studio().waitFor();

  for (const no of [1, 2, 3]) {
    await confirmShot(no);
    await user.button("Generate video").click();
    await start("Start generation");
  }
  await user.button("Back to canvas").first().click();
  await page.mouse.move(500, 700);
  await page.keyboard.down("Control");
  await page.mouse.wheel(0, 600);
  await page.keyboard.up("Control");
  await expect.poll(() => node("video").count()).toBe(3);
  const places = await node("video").evaluateAll((all) => all.map((one) => one.getBoundingClientRect().toJSON()));
  // The comparisons are strict, so films that merely touch don't overlap: a right edge at 100 and
  // a left edge at 100 give 100 < 100, which is false.
  const overlap = (a: DOMRect, b: DOMRect) =>
    a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
  expect(places.filter((a) => places.some((b) => a !== b && overlap(a, b)))).toEqual([]);
});

async function pictureFiles(): Promise<string[]> {
  const workspace = join(program.home, "lumavane-workspace");
  const files = await readdir(workspace, { recursive: true });
  // The paths are relative to the workspace, so the leading slash asks for an images folder that
  // lies inside another folder.
  return files.filter((name) => name.includes("/images/")).map((name) => join(workspace, name));
}

test("a picture whose file is gone becomes no frame, another one does", async () => {
  await beginScript(["One"]);
  await user.button("Back to canvas").first().click();
  const before = await pictureFiles();
  const make = async (x: number, prompt: string) => {
    await user.describePicture({ x, y: 600 }, prompt);
    await user.button("Generate").click();
    await page.locator(`[data-node-type=image] img[alt*="${prompt}"]`).waitFor();
    await page.keyboard.press("Escape");
  };
  await make(250, "lost");
  // What is new since the first listing belongs to the picture "lost". This has to be worked out
  // before "kept" is made, or that file would be deleted as well.
  const lost = (await pictureFiles()).filter((file) => !before.includes(file));
  expect(lost).toHaveLength(1);
  await make(1100, "kept");
  for (const file of lost) await rm(file);

  await openScript();
  await user.button("Script settings").click();
  await page.getByRole("switch", { name: "Storyboard first" }).click();
  await page.keyboard.press("Escape");
  await user.button("From canvas").click();
  const choice = (name: string) => page.getByRole("dialog").getByRole("button", { name });
  // The node is still offered although its file is gone. The failure must leave the dialog open,
  // since the next choice is made in it without opening it again.
  await choice("lost").click();
  await page.getByText("Unable to load the selected image. Please choose again.").waitFor();
  await choice("kept").click();
  await page.getByText("First frame · storyboard").waitFor();
});

test("the agent polishes all prompts, and what it writes is there at once as a draft", async () => {
  await beginScript(["One", "Two"]);
  await confirmShot(1);
  const nodeId = await node("script").getAttribute("data-node-id");
  const shotIds = await page
    .locator("[data-frame-shot-id]")
    .evaluateAll((all) => all.map((one) => one.getAttribute("data-frame-shot-id")));
  const prompts = shotIds.map((shotId, index) => ({ shotId, finalPrompt: `Polished ${index + 1}` }));
  // The model's answers are laid out before the button is clicked: first a call that writes both
  // prompts, then a closing sentence. The call needs the real ids, which is why they are read from
  // the page.
  planScenes(KEY, [
    { calls: [{ name: "canvas_script_compile_prompts", args: { nodeId, prompts } }] },
    { say: "Polished." },
  ]);
  await user.button("Optimize prompts").click();
  await notice("Sent to the canvas agent — check the chat panel for progress").waitFor();
  const box = page.getByRole("textbox", { name: "Shot prompt" });
  await expect.poll(() => box.innerText()).toContain("Polished 1");
  // Shot 1 was confirmed before, so 0/2 shows that the agent's text made it a draft again.
  await page.getByText("0/2 prompts composed").waitFor();
  // Object() turns a missing body into an empty object, on which "in" doesn't throw. The last
  // request that offers tools is the agent's latest turn.
  const told = JSON.stringify(standIns.requests.findLast(({ body }) => "tools" in Object(body))?.body);
  expect(told).toContain(`目标节点 ${nodeId}。`);
  expect(told).toContain("lumavane-director/SKILL.md");
});
