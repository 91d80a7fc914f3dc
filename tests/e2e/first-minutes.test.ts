import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { FormPart } from "../stand-ins/contract.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { Program } from "../support/program.ts";

const KEY = "newcomer";
/** A busy machine takes its time with six requests and two starts. */
const PATIENCE = { timeout: 30_000 };
let standIns: StandIns;
let program: Program;

beforeAll(async () => {
  standIns = await startStandIns();
  program = await Program.start({ env: { SERVICE_openai: standIns.url } });
});
afterAll(async () => {
  await program?.dispose();
  await standIns?.close();
});

const setTasks = (state: "running" | "done") =>
  fetch(`${standIns.url}/__tasks`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ key: KEY, state }),
  });
const sent = (path: string) => standIns.requests.filter((one) => one.method === "POST" && one.path === path);

/** What the canvas shows: its pictures and films, and the lines between them. */
const seen = (page: Page) =>
  page.evaluate(() => ({
    pictures: [...document.querySelectorAll<HTMLImageElement>("[data-node-type=image] .node-content img")].map(
      ({ naturalWidth }) => naturalWidth > 0,
    ),
    films: [...document.querySelectorAll("video")].map(({ duration }) => Math.round(duration)),
    lines: document.querySelectorAll("[data-connection-id]").length,
  }));

test("from the first start to a picture and a film of it, which arrives although the program is killed meanwhile", {
  timeout: 150_000,
}, async () => {
  const user = new FirstMinutes(await program.page());
  await user.speakEnglish();
  await user.enterKey(KEY);
  await user.saveKey();
  await user.button("Settings").click();
  await user.page.getByRole("menuitem", { name: "Models & API" }).click();
  // Its name was put into words before English was there.
  await user.page.getByText("Default provider", { exact: true }).waitFor();
  await user.button("Close").click();
  await user.createCanvas();

  await user.describePicture({ x: 420, y: 300 }, "A quiet bay at dawn");
  await user.button("Generate").click();
  await expect.poll(() => seen(user.page), PATIENCE).toEqual({ pictures: [true], films: [], lines: 0 });
  // All three are there when the button offers another run.
  await user.button("Generate").waitFor();
  expect(sent("/v1/images/generations").map(({ key, body }) => [key, body])).toEqual(
    Array(3).fill([KEY, expect.objectContaining({ prompt: "A quiet bay at dawn", n: 1 })]),
  );

  await setTasks("running");
  await user.describeFilm({ x: 1050, y: 300 }, "The sun comes up");
  await user.button("Generate").click();
  await user.page
    .locator("[data-node-type=video]")
    .getByText(/^(Queued|Generating)$/)
    .waitFor();
  await program.kill();
  const [film, ...others] = sent("/v1/videos");
  expect(others).toEqual([]);
  const parts = film?.body as FormPart[];
  expect(parts).toContainEqual({ name: "prompt", value: "The sun comes up" });
  expect(parts.filter(({ name }) => name === "input_reference[]")).toHaveLength(1);

  await setTasks("done");
  const page = await program.restart();
  await new FirstMinutes(page).openSidebar();
  await page.getByRole("link", { name: "Untitled canvas" }).click();
  await expect.poll(() => seen(page), PATIENCE).toEqual({ pictures: [true], films: [3], lines: 1 });
  expect([sent("/v1/images/generations").length, sent("/v1/videos").length]).toEqual([3, 1]);
});
