import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { Program, pressLast } from "../support/program.ts";

let standIns: StandIns;
let program: Program;
let page: Page;
let canvas = "";

beforeAll(async () => {
  standIns = await startStandIns();
  // As the real one, it lets no page read its answers.
  program = await Program.start({ env: { SERVICE_fal: `${standIns.url}/closed` } });
  page = await program.page();
  await choose("own::sora-2");
  await new FirstMinutes(page).createCanvas();
  canvas = page.url();
});
// Either may be undefined if the setup failed halfway, and cleaning up must not hide that first
// error.
afterAll(async () => {
  await program?.dispose();
  await standIns?.close();
});

const control = (path: string, body: object) =>
  fetch(standIns.url + path, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  });
/**
 * The two keys are the ones that choose() gives the page, so this sets the tasks of both services
 * together.
 */
const setTasks = (state: string) => Promise.all(["mine", "fal"].map((key) => control("/__tasks", { key, state })));
const asked = (method: string) =>
  standIns.requests.filter((request) => request.method === method && request.key !== "").map(({ path }) => path);

/** Gives the page both services and the model that new films are made with. */
async function choose(videoModel: string) {
  const channels = [
    { id: "own", apiKey: "mine", baseUrl: standIns.url, models: [{ name: "sora-2", capability: "video" }] },
    { id: "fal", provider: "fal", apiKey: "fal", models: [{ name: "fal-ai/veo3.1", capability: "video" }] },
  ];
  await page.evaluate(
    (config) => {
      localStorage.setItem("lumavane:locale", "en-US");
      localStorage.setItem("lumavane:ai_config_store", JSON.stringify({ state: { config }, version: 0 }));
    },
    { channels, videoModel },
  );
  // The page reads its settings as it loads, so the new ones count only from here on.
  await page.reload();
}

async function startFilm(x: number) {
  const before = asked("POST").length;
  await new FirstMinutes(page).putAgentAway();
  await page.mouse.dblclick(x, 250);
  await page.getByRole("menuitem", { name: "Video", exact: true }).click();
  await page.locator("[role=textbox]:focus").waitFor();
  await page.keyboard.type("a cat on a boat");
  await page.getByRole("button", { name: "Generate", exact: true }).click();
  await expect.poll(() => asked("POST").length).toBe(before + 1);
}

async function openAgain() {
  page = await program.restart();
  await page.goto(canvas);
}

test("films that run when the program quits arrive after the next start, and are paid once", async () => {
  await setTasks("running");
  await startFilm(400);
  await choose("fal::fal-ai/veo3.1");
  await startFilm(1000);
  await page.getByText("Generating").nth(1).waitFor();

  // Not awaited yet: stop() can't finish before the question below has been answered.
  const ended = program.stop();
  const question = await program.dialog("Still generating");
  await pressLast(question.getByRole("button", { name: "Quit anyway" }));
  expect(await ended).toBe(0);
  // The films become ready while the program is not running, so only the next start can fetch
  // them.
  await setTasks("done");
  await openAgain();
  // The duration is NaN until the film's metadata is loaded, and NaN > 0 is false, so true means
  // that the film can really be read.
  const films = () => page.evaluate(() => [...document.querySelectorAll("video")].map(({ duration }) => duration > 0));
  await expect.poll(films, { timeout: 30_000 }).toEqual([true, true]);
  expect(asked("POST")).toEqual(["/v1/videos", "/fal-ai/veo3.1"]);
});

test("a program killed while it submits doesn't submit again", async () => {
  await choose("own::sora-2");
  // Has to be set before the film is ordered, as it concerns the next request. startFilm returns
  // once that request has arrived, so the kill comes after the order and before any task is known.
  await control("/__next", { key: "mine", reply: { lost: "silent" } });
  await startFilm(700);
  await program.kill();
  await openAgain();
  await page.getByText("Submission result unknown; check with the provider.").waitFor();
  // Two orders from the test before and one from this make three. A fourth would be a film paid
  // twice.
  expect(asked("POST")).toHaveLength(3);
});
