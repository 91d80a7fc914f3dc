import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Page } from "playwright";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { makePicture } from "../stand-ins/media.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { planScenes } from "../stand-ins/text-model.ts";
import { Program } from "../support/program.ts";

const KEY = "home";
let standIns: StandIns;
let program: Program;
let page: Page;

beforeAll(async () => {
  standIns = await startStandIns();
  program = await Program.start();
  page = await program.page();
  page.setDefaultTimeout(20_000);
  await page.evaluate(() => localStorage.setItem("lumavane:locale", "en-US"));
  await page.reload();
});
afterAll(async () => {
  await program?.dispose();
  await standIns?.close();
});
beforeEach(() => page.getByRole("link", { name: "Start Creating" }).click());

const button = (name: string) => page.getByRole("button", { name, exact: true });
const box = () => page.getByRole("textbox", { name: /^What would you like to create/ });
const addPicture = () =>
  page
    .locator("main input[type=file]")
    .setInputFiles({ name: "cat.png", mimeType: "image/png", buffer: makePicture("cat", 64, 64) });
const said = (text: string) => page.locator("[data-slot=agent-dock]").getByText(text, { exact: true });
const canvases = async (projectId: string) => {
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/projects/${projectId}`);
  await page.getByRole("heading", { level: 1 }).waitFor();
  return page.getByRole("article").count();
};
const openProject = () => /canvas\/([^/]+)/.exec(page.url())?.[1] ?? "";

async function addModel(): Promise<void> {
  const models = [{ name: "one", capability: "text", supportsImageInput: true }];
  const config = {
    channels: [{ id: "own", name: "Own", baseUrl: standIns.url, apiKey: KEY, models }],
    agentModel: "own::one",
    agentApiMode: "chat_completions",
  };
  await page.evaluate(
    (state) => localStorage.setItem("lumavane:ai_config_store", JSON.stringify({ state, version: 0 })),
    { config, webdav: {} },
  );
  await page.reload();
}

test("without a model one line leads to the settings, and back to what was written", async () => {
  await box().click();
  await page.keyboard.type("A kite");
  await addPicture();
  await button("Open settings").click();
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect((await box().innerText()).trim()).toBe("A kite");
  await page.getByRole("img", { name: "cat.png" }).waitFor();
  await addModel();
  await box().waitFor();
  expect(await button("Open settings").count()).toBe(0);
});

test("a picture alone, sent twice, makes one canvas, and the model sees it", async () => {
  await addPicture();
  await page.getByRole("img", { name: "cat.png" }).waitFor();
  planScenes(KEY, [{ say: "A cat." }]);
  await box().click();
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  await said("A cat.").waitFor();
  const [asked, ...more] = standIns.requests.filter(({ body }) => "tools" in Object(body));
  expect(more).toEqual([]);
  const request = JSON.stringify(asked?.body);
  expect(request).toContain("Please process the uploaded image attachments.");
  expect(request).toContain("data:image/png;base64,");
  expect(await canvases(openProject())).toBe(1);
  await page.getByRole("article").getByText("cat.png", { exact: true }).waitFor();
});

test("a project made in the picker takes the prompt into its one canvas", async () => {
  await button("Select work project").click();
  await button("New project").click();
  await page.getByPlaceholder("Project name").fill("Summer");
  await page.keyboard.press("Enter");
  await button("Current project: Summer").waitFor();
  planScenes(KEY, [{ say: "On it." }]);
  await page.keyboard.type("Draw a lantern");
  await page.keyboard.press("Enter");
  await said("On it.").waitFor();
  // The next prompt is written without a click.
  await page.locator("[data-slot=agent-dock] [role=textbox]:focus").waitFor();
  expect(await canvases(openProject())).toBe(1);
  await page.getByRole("heading", { name: "Summer" }).waitFor();
});

test("an address that asks for a new canvas opens the agent beside it, once", async () => {
  const askForCanvas = () =>
    page.evaluate(() => {
      location.hash = "#/projects?mode=new";
    });
  const shown = page.getByRole("button", { name: "Close Agent", pressed: true });
  await askForCanvas();
  await shown.click();
  await askForCanvas();
  await shown.click();
  await page.getByRole("link", { name: "Start Creating" }).click();
  await page.goBack();
  await button("Open local lumavane panel").waitFor();
});

test("unsaved memory is lost neither with the page nor by Escape, and one that can't be read is left alone", async () => {
  const memory = page.getByRole("textbox", { name: "User memory" });
  const openMemory = async () => {
    await button("Settings").click();
    await page.getByRole("menuitem", { name: "Models & API" }).click();
    await button("Memory").click();
  };
  const file = join(program.home, ".lumavane/agent/memory/MEMORY.md");
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, "Likes blue\n");
  await openMemory();
  await expect.poll(() => memory.inputValue()).toBe("Likes blue\n");
  await memory.fill("Likes green\n");
  await page.reload();
  await openMemory();
  await expect.poll(() => memory.inputValue()).toBe("Likes green\n");
  await page.keyboard.press("Escape");
  const question = page.getByRole("dialog", { name: "Unsaved changes" });
  await question.getByRole("button", { name: "Cancel" }).click();
  await button("Memory").click();
  expect([await question.count(), await memory.inputValue()]).toEqual([0, "Likes green\n"]);
  await button("Preferences").click();
  await question.getByRole("button", { name: "Save & close" }).click();
  await page.getByRole("heading", { name: "Preferences", exact: true }).waitFor();
  expect(await readFile(file, "utf8")).toBe("Likes green\n");
  await button("Close").click();

  await rm(file);
  await mkdir(file);
  await openMemory();
  await page.getByText("Failed to load memory").waitFor();
  expect(await button("Save").isDisabled()).toBe(true);
});
