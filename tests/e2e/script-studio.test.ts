import { expect, test } from "vitest";
import { tone } from "../stand-ins/media.ts";
import { control, openWith, ownProvider, page, standIns, startProgram, user } from "../support/running-program.ts";

startProgram({
  async prepare() {
    await openWith(ownProvider("mine", { "gpt-image-2": "image", "sora-2": "video" }));
    // Tasks count as done from the start, so no test has to wait for a film longer than the
    // program takes to fetch it.
    await control("/__tasks", { key: "mine", state: "done" });
  },
});

/** What was asked of the service that makes films. */
const filmRequests = () =>
  standIns.requests
    .filter(({ method, path }) => method === "POST" && path === "/v1/videos")
    .map(({ body }) => {
      const parts = body as { name: string; value?: string }[];
      // Form data carries line breaks as CRLF. They are turned back so that the prompt can be
      // compared with plain "\n".
      const prompt = parts.find(({ name }) => name === "prompt")?.value?.replaceAll("\r\n", "\n");
      return { prompt, pictures: parts.filter(({ name }) => name.startsWith("input_reference")).length };
    });

const node = (type: string) => page.locator(`[data-node-type=${type}]`);
const notice = (text: string | RegExp) => page.locator("[data-sonner-toast]").filter({ hasText: text });
const step = (name: string) => page.getByRole("navigation", { name: "Script views" }).getByText(name);
const row = (no: number) => page.getByRole("option").nth(no - 1);
const frame = (no: number) => page.locator("[data-frame-shot-id]").nth(no - 1);
const description = () => page.getByRole("textbox", { name: "Description" });

const openScript = () => node("script").dblclick({ position: { x: 60, y: 60 } });

/**
 * Works on the canvas that is open, which lets the last test stay within its project. The shot
 * added at the end counts: two more make three.
 */
async function beginScript() {
  await user.button("Add node").waitFor();
  await page.mouse.dblclick(560, 330);
  await page.getByRole("menuitem", { name: "Script", exact: true }).click();
  await openScript();
  await user.button("Add shot").click();
}

async function beginProject() {
  await page.evaluate(() => {
    location.hash = "#/projects";
  });
  await user.createCanvas();
  await beginScript();
}

/** Writes the prompt of a shot anew, and confirms it. */
async function confirmShot(no: number) {
  await frame(no).click();
  await user.button("Recompose").click();
  await user.button("Confirm").click();
}

async function makeFilm(no: number) {
  // Read before anything is clicked, so that exactly one new request can be told from those of
  // earlier films.
  const before = filmRequests().length;
  await frame(no).click();
  await user.button("Generate video").first().click();
  await user.button("Start generation").click();
  await expect.poll(() => filmRequests().length).toBe(before + 1);
  // Being in the page is enough. The film need not be visible at this moment.
  await page.locator("video").first().waitFor({ state: "attached" });
}

/** Makes a picture of the character whose card says so, from its drawer. */
async function makePicture(name: string) {
  await step("Prepare assets").click();
  // The card's delete button carries the same name, so names that begin with Delete are left out.
  await page.getByRole("button", { name: new RegExp(`^(?!Delete).*${name}`) }).click();
  await user.button("Generate or pick an image").first().click();
  await page.getByRole("menuitem", { name: "Generate", exact: true }).click();
  await user.button("Start generation").click();
}

test("a shot becomes a film with his picture, and the card tells how far its script has come", async () => {
  await beginProject();
  for (const [field, text] of [
    ["Size", "近景"],
    ["Angle", "平视"],
    ["Movement", "推镜"],
  ] as const) {
    await page.getByRole("combobox", { name: field }).fill(text);
  }
  await page.getByRole("spinbutton", { name: "Duration (s)" }).fill("5");
  await page.getByRole("textbox", { name: "Mood" }).fill("紧张");
  await description().click();
  await page.keyboard.type("@小明");
  // No character has this name yet, so Enter creates one and mentions it. In the second shot the
  // same keys find it again.
  await page.keyboard.press("Enter");
  await notice('Created and referenced asset "小明"').waitFor();
  await page.keyboard.type("推门而入");
  await user.button("Add shot").click();
  await description().click();
  await page.keyboard.type("@小明");
  await page.keyboard.press("Enter");
  await user.button("Add shot").click();
  await page.getByRole("spinbutton", { name: "Duration (s)" }).fill("7");
  await makePicture("小明");
  await page.getByText("generated", { exact: true }).waitFor();
  await user.button("Done").click();
  await page.getByRole("textbox", { name: "Global style" }).fill("赛博朋克");

  await step("Preview & generate").click();
  await confirmShot(1);
  await makeFilm(1);
  // The filled fields come first in one bracket, then the text with the mention as a plain name,
  // then the characters bound to it and the global style. One picture goes along, the one just
  // made for the character.
  expect(filmRequests()).toEqual([
    {
      prompt:
        "【近景 · 平视 · 推镜 · 5s · 氛围:紧张】\n小明 推门而入\n\n— 实体绑定 —\n  [角色:小明]\n\n— 全局风格 —\n赛博朋克",
      pictures: 1,
    },
  ]);

  await user.button("Script settings").click();
  await page.getByRole("switch", { name: "Storyboard first" }).click();
  await page.keyboard.press("Escape");
  await frame(2).click();
  await user.button("Generate storyboard").first().click();
  await user.button("Start generation").click();
  await user.button("Back to canvas").first().click();
  // The sum comes from 5 and 7 seconds. The second shot was given no duration and adds nothing,
  // which leaves 12 for three shots.
  await expect.poll(() => node("script").innerText()).toMatch(/3\s*shots\s*12\s*sec/);
  await node("script").locator("img").waitFor();
});

test("only an edit makes a confirmed shot a draft, and undo brings a deleted shot back beside a new film", async () => {
  await beginProject();
  await user.button("Add shot").click();
  await user.button("Add shot").click();
  await row(1).click();
  await description().click();
  await page.keyboard.type("one");
  await page.keyboard.press("Enter");
  await page.keyboard.type("two");
  await row(2).click();
  await row(1).click();
  // Going to another shot and back shows the text as it was kept, so the line break must have been
  // stored and not merely displayed.
  await expect.poll(() => description().innerText()).toBe("one\ntwo\n");

  await step("Preview & generate").click();
  await confirmShot(1);
  await step("Confirm shots").click();
  // The field is entered and left without a change. The shot has to stay confirmed, so the count
  // is still 1/3.
  await description().click();
  await row(2).click();
  await page.getByText("1/3 composed").waitFor();

  await row(3).click();
  await user.button("Delete shot").click();
  await user.button("Delete").click();
  await page.getByText("2 shots ready").waitFor();
  // With the shot gone, a stray key must not reach the canvas and remove the script. The steps
  // that follow need it to be there.
  await page.keyboard.press("Backspace");
  await step("Preview & generate").click();
  await makeFilm(1);
  // The film was made after the deletion. Undo has to bring back the third shot and leave the film
  // alone, so V1 is looked for afterwards.
  await page.keyboard.press("Control+z");
  await page.getByText("3 shots ready").waitFor();
  await frame(1).click();
  await page.getByText("V1 / 1 version").waitFor();

  await step("Confirm shots").click();
  await row(1).click();
  await page.getByRole("textbox", { name: "Mood" }).fill("calm");
  await page.getByText("0/3 composed").waitFor();
  // Choosing another row takes the focus out of the Mood field, so that the undo is the studio's
  // and not the field's own. With the mood taken back, the shot counts as confirmed again: 0/3
  // becomes 1/3.
  await row(2).click();
  await page.keyboard.press("Control+z");
  await page.getByText("1/3 composed").waitFor();

  // The canvas lies unseen below, where a key could remove the script.
  const isBelow = () => page.evaluate(() => document.activeElement?.closest("main") !== null);
  await user.button("Back to canvas").first().focus();
  // Going backwards from the first button is the shortest way out of the studio, and the focus
  // must not land in the canvas.
  await page.keyboard.press("Shift+Tab");
  expect(await isBelow()).toBe(false);
});

test("films keep the sounds of their shots when the script is expanded", async () => {
  await beginProject();
  await user.button("Add shot").click();
  for (const no of [1, 2]) {
    await row(no).click();
    await user.button("Add audio").first().click();
    // The wait is begun but not awaited, so that it is already listening when the next click opens
    // the chooser.
    const choosing = page.waitForEvent("filechooser");
    await user.button("Upload local audio").click();
    const file = { name: `sound-${no}.mp3`, mimeType: "audio/mpeg", buffer: Buffer.from(tone()) };
    await (await choosing).setFiles(file);
    await user.button(`Play sound-${no}.mp3`).waitFor();
  }
  await step("Preview & generate").click();
  for (const no of [1, 2]) {
    await confirmShot(no);
    await makeFilm(no);
  }
  await user.button("Regenerate videos").click();
  // Both shots have a film node already, so expanding must update these two and create none. The
  // anchors rule out a longer message.
  await notice(/^Updated 2 video nodes, created 0$/).waitFor();
});

test("a character keeps its picture when a new one is refused, and brings it along to another canvas", async () => {
  await beginProject();
  await description().click();
  await page.keyboard.type("@Tom");
  await page.keyboard.press("Enter");
  await makePicture("Tom");
  const picture = page.getByRole("dialog").locator("img");
  await picture.waitFor();
  const first = await picture.getAttribute("src");
  // Only the next request is refused. The later retry therefore goes through without resetting
  // anything.
  await control("/__next", { key: "mine", reply: { status: 400, body: { error: { message: "no such thing" } } } });
  await user.button("Replace").click();
  await page.getByRole("menuitem", { name: "Generate", exact: true }).click();
  await user.button("Start generation").click();
  await notice("no such thing").waitFor();
  // The refusal has been reported by now, and the character still shows the picture it had before.
  await expect.poll(() => picture.getAttribute("src")).toBe(first);
  await user.button("Done").click();
  await user.button("Back to canvas").first().click();
  await page.mouse.move(500, 700);
  await page.mouse.wheel(500, 0);
  // The refused picture left a node on the canvas, off to the right. Its retry still belongs to
  // the character, so the card must show another picture afterwards. The canvas is moved back so
  // that the script can be opened.
  await node("image").getByRole("button", { name: "Retry" }).click();
  await page.mouse.wheel(-500, 0);
  await openScript();
  const card = page.getByRole("button", { name: /^(?!Delete).*Tom/ });
  await expect.poll(() => card.locator("img").getAttribute("src")).not.toBe(first);

  await user.button("Back to canvas").first().click();
  await page.evaluate(() => {
    // Keeps the first part after "canvas" and drops the rest: "#/canvas/a/b" becomes
    // "#/projects/a". The new canvas is thus made in the same project, where Tom is known.
    location.hash = location.hash.replace(/^#\/canvas(\/[^/]+).*/, "#/projects$1");
  });
  await user.button("Create canvas").click();
  await beginScript();
  await description().click();
  await page.keyboard.type("@Tom");
  await page.keyboard.press("Enter");
  await notice('Referenced existing asset "Tom"').waitFor();
  await step("Preview & generate").click();
  await confirmShot(1);
  await makeFilm(1);
  // The character was only mentioned on this canvas, never drawn here, so the one picture must
  // have come along from the other.
  expect(filmRequests().at(-1)).toMatchObject({ pictures: 1 });
});
