import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import { linkBack, playCloud } from "../stand-ins/cloud.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { type KeyStore, startKeyStore } from "../support/key-store.ts";
import { Program } from "../support/program.ts";

/**
 * The tests change play while the cloud is running, and read it again whenever they need the
 * current secret.
 */
const { play, service } = playCloud();
/** The cloud with the plan's models, and the service of the user's own key. */
let cloud: StandIns;
let own: StandIns;
let keyStore: KeyStore;
let program: Program;
let user: FirstMinutes;
let page: Page;

const models = [
  { name: "gpt-5.5", capability: "text" },
  { name: "gpt-image-2", capability: "image" },
  { name: "sora-2", capability: "video" },
];
/**
 * A model is chosen as channel id, two colons and model name, so "own::gpt-5.5" holds only as long
 * as the channel's id is "own".
 */
const configAt = (baseUrl: string) => ({
  ...{ channels: [{ id: "own", apiKey: "mine", baseUrl, models }], canvasImageCount: "1" },
  ...{
    textModel: "own::gpt-5.5",
    imageModel: "own::gpt-image-2",
    videoModel: "own::sora-2",
    agentModel: "own::gpt-5.5",
  },
});
async function begin(opened: Page, config: object): Promise<FirstMinutes> {
  const stored = JSON.stringify({ state: { config }, version: 0 });
  // This replaces the whole stored config, so callers hand in a complete one.
  await opened.evaluate((text) => localStorage.setItem("lumavane:ai_config_store", text), stored);
  const person = new FirstMinutes(opened);
  await person.speakEnglish();
  return person;
}

beforeAll(async () => {
  [cloud, own, keyStore] = await Promise.all([startStandIns({ first: service }), startStandIns(), startKeyStore()]);
  const addresses = { LUMAVANE_CLOUD_URL: cloud.url, LUMAVANE_WEB_URL: cloud.url, LUMAVANE_GATEWAY_URL: cloud.url };
  program = await Program.start({ env: { ...keyStore.env, ...addresses } });
  page = await program.page();
  user = await begin(page, configAt(own.url));
});
afterAll(async () => {
  // The program goes first, while the services it talks to are still there.
  await program?.dispose();
  await keyStore?.stop();
  await Promise.all([cloud?.close(), own?.close()]);
});

const opened = () => program.opened();
/**
 * Signing in opens an address outside the program. The last one opened is turned into the link
 * that leads back, and the program is started again with it, until the account reports "ready".
 */
async function signIn(): Promise<void> {
  // Addresses from earlier sign-ins stay in the list. With one there already, the poll waits for
  // two, so that at(-1) can't pick the old one.
  const before = (await opened()).length;
  await page.evaluate(() => window.lumavane?.account?.signIn());
  await expect.poll(async () => (await opened()).length).toBe(before + 1);
  await program.startAgain(linkBack((await opened()).at(-1) ?? ""));
  await expect.poll(() => page.evaluate(async () => (await window.lumavane?.account?.getState())?.state)).toBe("ready");
}

async function openAccount(): Promise<void> {
  // The button has another name depending on whether somebody is signed in, and this is called in
  // both states.
  await page.getByRole("button", { name: /^(?:Account|Sign in)$/ }).click();
  await page.getByRole("dialog", { name: "Account" }).getByRole("button", { name: "Settings", exact: true }).click();
  await user.button("Account & subscriptions").click();
}

async function choose(source: "Lumavane plan" | "My API keys"): Promise<void> {
  await openAccount();
  const card = page.getByRole("button", { name: new RegExp(`^${source} Use`) });
  await card.click();
  // Closing waits until the card shows as pressed, that is, until the choice has been taken.
  await page.getByRole("button", { name: new RegExp(`^${source} Use`), pressed: true }).waitFor();
  await user.button("Close").click();
}

/** A node by itself, ready to be generated from. */
async function describe(kind: "Image" | "Video" | "Text", prompt: string, at = { x: 420, y: 330 }): Promise<void> {
  await page.mouse.dblclick(at.x, at.y);
  await page.getByRole("menuitem", { name: kind, exact: true }).click();
  // The keyboard types into whatever has the focus, so the first letters would be lost without
  // waiting for it.
  await page
    .locator(`[role=textbox][aria-label="Describe the ${kind.toLowerCase()} you want to generate"]:focus`)
    .waitFor();
  await page.keyboard.type(prompt);
}
const generate = () => user.button("Generate").click();

/** How far the tasks of a key have come, from now on. */
const setTasks = (key: string, state: "running" | "done") =>
  fetch(`${own.url}/__tasks`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ key, state }),
  });
const posted = ({ requests }: StandIns, path: string) =>
  requests.filter((request) => request.method === "POST" && request.path === path).map(({ body }) => body as object);
/**
 * Nothing empties this list. The first test can therefore count on exactly one order, and later
 * ones look at the last.
 */
const ordered = () => posted(cloud, "/v1/media/tasks");

test("films arrive from where they were ordered, whatever is chosen or signed out meanwhile", {
  timeout: 200_000,
}, async () => {
  await signIn();
  await user.createCanvas();
  // Held back, the film is still unfinished when the plan is chosen, the account signed out and
  // the program killed.
  await setTasks("mine", "running");
  await describe("Video", "mine");
  await generate();
  await expect.poll(() => posted(own, "/v1/videos")).toHaveLength(1);

  await choose("Lumavane plan");
  await user.createCanvas();
  // The canvas with the plan's film is the one opened again after both restarts.
  const address = page.url();
  await describe("Video", "a hill [long]");
  await user.button("768p · Landscape · 6s").waitFor();
  await generate();
  // The label and the order say the same in different words: landscape is 横, and 6s becomes 6000
  // milliseconds.
  await expect.poll(ordered).toMatchObject([{ resolution: "768p横", duration_milliseconds: 6000 }]);
  await setTasks(play.gatewaySecret, "running");

  await page.evaluate(() => window.lumavane?.account?.signOut());
  await choose("My API keys");
  await program.kill();
  page = await program.restart();
  user = new FirstMinutes(page);
  // The sign-out above has to be undone before the plan's film can be expected to arrive.
  await signIn();
  await setTasks("mine", "done");
  await setTasks(play.gatewaySecret, "done");
  await page.goto(address);
  const film = () => page.locator("[data-node-type=video] video");
  await film().waitFor({ timeout: 90_000 });
  const size = () => film().evaluate((video: HTMLVideoElement) => video.videoWidth);
  // videoWidth is 0 until the browser has read the film's metadata, so a larger number shows that
  // a real film came, not just its element.
  await expect.poll(size).toBeGreaterThan(0);
  // A folder that was never made counts as empty.
  expect(await readdir(join(program.home, ".config/lumavane/managed-media")).catch(() => [])).toEqual([]);
  // One order each, despite kill and restart: taking up a film again must not order it a second
  // time.
  expect([ordered().length, posted(own, "/v1/videos").length]).toEqual([1, 1]);
  await program.kill();
  page = await program.restart();
  user = new FirstMinutes(page);
  await page.goto(address);
  await expect.poll(size).toBeGreaterThan(0);
  // The film of the user's own key lies on the other canvas, which isn't opened again here, and
  // its content is fetched nonetheless.
  await expect.poll(() => own.requests.some(({ path }) => path.endsWith("/content"))).toBe(true);
});

test("four pictures whose credential is refused get one new one, in the words of their model", async () => {
  // The account is still signed in from the test before, and the plan stays chosen for the tests
  // that follow.
  await choose("Lumavane plan");
  await user.createCanvas();
  const renewals = () => cloud.requests.filter(({ path }) => path.endsWith("/rotate")).length;
  // Taken before the order, so the difference at the end counts only the renewals this one caused.
  const renewed = renewals();
  await describe("Image", "a red hill");
  await page.getByRole("button", { name: /^1K · 1:1/ }).click();
  const settings = page.getByRole("dialog", { name: "image settings panel" });
  await settings.getByRole("button", { name: "16:9" }).click();
  await settings.getByRole("button", { name: "4", exact: true }).click();
  await page.keyboard.press("Escape");
  // From here on the program holds a secret other than the one that is accepted, so its next
  // orders meet a refusal.
  play.gatewaySecret = "another";
  await generate();
  const accepted = () =>
    cloud.requests.filter(({ path, key }) => path === "/v1/media/tasks" && key === play.gatewaySecret);
  // Four pictures are four orders with a count of 1, and ratio and size travel as one word,
  // "16:9|1K".
  const order = { body: { resolution: "16:9|1K", count: 1 } };
  await expect.poll(accepted).toMatchObject([order, order, order, order]);
  await setTasks(play.gatewaySecret, "done");
  await page.getByText("4 images").first().waitFor({ timeout: 60_000 });
  await page.locator("[data-node-type=image] img").first().waitFor({ timeout: 60_000 });
  // Four refused orders have to share a single renewal; one for each would give 4.
  expect(renewals() - renewed).toBe(1);
});

test("a text about a large picture goes to the plan alone", async () => {
  await user.createCanvas();
  // Nothing may be added to this number: neither the picture nor the question may reach the
  // service of the user's own key.
  const asked = own.requests.length;
  const size = await page.evaluate(async () => {
    const picture = new OffscreenCanvas(1000, 1000);
    const pixels = new Uint8ClampedArray(4_000_000);
    // getRandomValues refuses more than 65,536 bytes at once, so 1000 × 1000 pixels of 4 bytes are
    // filled in 80 pieces of 50,000.
    for (let start = 0; start < pixels.length; start += 50_000)
      crypto.getRandomValues(pixels.subarray(start, start + 50_000));
    // With full opacity, three random bytes remain in each pixel. Noise can't be compressed, so
    // the PNG comes to about 3,000,000 bytes, above the 2.9e6 expected below.
    for (let alpha = 3; alpha < pixels.length; alpha += 4) pixels[alpha] = 255;
    picture.getContext("2d")?.putImageData(new ImageData(pixels, 1000), 0, 0);
    const file = new File([await picture.convertToBlob()], "noise.png", { type: "image/png" });
    const clipboardData = new DataTransfer();
    clipboardData.items.add(file);
    document.body.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    return file.size;
  });
  expect(size).toBeGreaterThan(2.9e6);
  await page.locator("[data-node-type=image] img").waitFor();
  await user.pullFromPicture({ x: 1150, y: 200 }, "Generate text");
  await page.locator("[data-node-type=text]").click({ position: { x: 60, y: 60 } });
  await page.getByRole("textbox", { name: "Describe the text you want to generate" }).click();
  await page.keyboard.type("What is it?");
  await generate();
  await expect.poll(() => posted(cloud, "/v1/chat/completions")).toMatchObject([{ model: "plan-text", stream: false }]);
  await page.getByText("You asked").first().waitFor();
  expect(own.requests).toHaveLength(asked);
});

test("a film has what was chosen for it, among the choices of its own model", async () => {
  const generateWith = async (settings: string, choice: string) => {
    // The button is found by its current label, so this also checks which settings the model
    // starts with.
    await user.button(settings).click();
    await user.button(choice).click();
    await page.keyboard.press("Escape");
    await generate();
  };
  await user.createCanvas();
  await describe("Video", "a tall hill");
  await generateWith("768p · Landscape · 6s", "Portrait");
  await expect.poll(() => ordered().at(-1)).toMatchObject({ model: "plan-film", resolution: "768p竖" });
  await user.createCanvas();
  await describe("Video", "a short one");
  await user.button("Plan Film").click();
  await page.getByRole("dialog").getByText("Plan Clip").click();
  // Another model brings its own start values and choices: after Plan Clip is picked, the label
  // must read 480p and 3s.
  await generateWith("480p · Landscape · 3s", "1080p");
  await expect.poll(() => ordered().at(-1)).toMatchObject({ model: "plan-clip", resolution: "1080p横" });
});

test("credits that are spent are told in words", async () => {
  await user.createCanvas();
  await describe("Image", "a hill [credits]");
  await generate();
  await page.getByText("Not enough credits on your plan").first().waitFor();
});

test("the invite link can be copied", async () => {
  await user.createCanvas();
  await describe("Image", "");
  await openAccount();
  await user.button("Copy invite link").click();
  await user.button("Close").click();
  // The empty prompt above made a node just for its text field, where a paste shows what the
  // clipboard holds.
  const box = page.getByRole("textbox", { name: "Describe the image you want to generate" });
  await box.click();
  await page.keyboard.press("Control+v");
  await expect.poll(() => box.textContent()).toBe(`${cloud.url}/i/mia-1`);
});

test("without a cloud the user's own keys hold, whatever was chosen before", async () => {
  // Started without the three cloud addresses, and with a config that still asks for the plan
  // everywhere.
  const plain = await Program.start();
  try {
    const modes = { agent: "lumavane", text: "lumavane", image: "lumavane", video: "lumavane", audio: "lumavane" };
    const config = { ...configAt(own.url), credentialMode: "lumavane", credentialModes: modes };
    const person = await begin(await plain.page(), config);
    await person.createCanvas();
    await person.describePicture({ x: 420, y: 330 }, "a hill");
    await person.button("Generate").click();
    await person.page.locator("[data-node-type=image] img").first().waitFor();
    // The list has to match as a whole, so this is also the first and only picture ordered with
    // the user's key in this file.
    expect(posted(own, "/v1/images/generations")).toMatchObject([{ model: "gpt-image-2" }]);
    // Counting doesn't wait, but the picture is already there, so the page had time to draw such a
    // button.
    expect(await person.page.getByRole("button", { name: /Sign in|Account/ }).count()).toBe(0);
  } finally {
    // afterAll doesn't know this program, so it has to end here even when an expectation fails.
    await plain.dispose();
  }
});
