import { afterAll, beforeAll, expect, test } from "vitest";
import type { FormPart } from "../stand-ins/contract.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { Program } from "../support/program.ts";

const KEY = "by-hand";
let standIns: StandIns;
let program: Program;
let user: FirstMinutes;

beforeAll(async () => {
  standIns = await startStandIns();
  program = await Program.start({ env: { SERVICE_openai: standIns.url } });
  user = new FirstMinutes(await program.page());
  await user.speakEnglish();
  await user.enterKey(KEY);
  await user.saveKey();
  await user.createCanvas();
});
afterAll(async () => {
  await program?.dispose();
  await standIns?.close();
});

const sent = (path: string) => standIns.requests.filter((one) => one.method === "POST" && one.path === path);
const node = (type: string) => user.page.locator(`[data-node-type=${type}]`);
const prompt = (name: string) => user.page.getByRole("textbox", { name, exact: true });

test("a picture is made and changed by a click on it, and speech is made, all with the tool that is there", async () => {
  const { page } = user;
  await user.describePicture({ x: 400, y: 260 }, "A quiet bay");
  await user.button("Generate").click();
  await node("image").locator(".node-content img").first().waitFor();
  await user.button("Generate").waitFor();
  await page.mouse.click(1100, 150);
  await expect.poll(() => user.button("Generate").count()).toBe(0);

  await node("image").first().click();
  await prompt("Describe how you want to change this image").fill("At night");
  await user.button("Generate").click();
  await expect.poll(() => sent("/v1/images/edits").length).toBeGreaterThan(0);
  const parts = sent("/v1/images/edits")[0]?.body as FormPart[];
  expect(parts).toContainEqual({ name: "prompt", value: expect.stringContaining("At night") });
  await user.button("Generate").waitFor();

  await page.mouse.click(1100, 150);
  await page.mouse.dblclick(1100, 150);
  await page.getByRole("menuitem", { name: "Audio", exact: true }).click();
  await node("audio").click();
  await prompt("Describe the audio you want to generate").fill("Good morning");
  await user.button("Generate").click();
  await node("audio").locator("audio").first().waitFor();
  expect(sent("/v1/audio/speech").map(({ body }) => body)).toEqual([
    expect.objectContaining({ input: "Good morning" }),
  ]);
});

test("a long prompt, typed slowly, leaves the way back to a picture that was deleted before", async () => {
  const { page } = user;
  const pictures = await node("image").count();
  await page.mouse.click(1100, 600);
  await node("image").first().click();
  await page.keyboard.press("Delete");
  await expect.poll(() => node("image").count()).toBe(pictures - 1);
  await node("audio").locator("p").first().click();
  await prompt("Describe the audio you want to generate").click();
  // More letters than there are steps, each long enough after the other to be one.
  await page.keyboard.type("So it goes on and on until the last step of undo is used up.", { delay: 190 });
  await page.mouse.click(1100, 600);
  await page.keyboard.press("Control+z");
  await page.keyboard.press("Control+z");
  await expect.poll(() => node("image").count()).toBe(pictures);
});

test("what was copied last is pasted: nodes, or a text that was copied elsewhere since", async () => {
  const { page } = user;
  const notes = node("text");
  const paste = async (count: number) => {
    await page.keyboard.press("Escape");
    await page.keyboard.press("Control+v");
    await expect.poll(() => notes.count()).toBe(count);
    return (await notes.allInnerTexts()).at(-1);
  };
  const copyElsewhere = async (text: string) => {
    await page.evaluate((value) => {
      const field = Object.assign(document.createElement("textarea"), { value });
      document.body.append(field);
      field.select();
    }, text);
    await page.keyboard.press("Control+c");
    await page.evaluate(() => document.querySelector("body > textarea")?.remove());
  };
  await page.mouse.click(1100, 600);
  await copyElsewhere("From a letter");
  expect(await paste(1)).toContain("From a letter");
  await page.keyboard.press("Control+c");
  expect(await paste(2)).toContain("From a letter Copy");
  await copyElsewhere("From another letter");
  expect(await paste(3)).toContain("From another letter");
});
