/*
 * Checks that results which cost money are ordered once and aren't lost: when their addresses are
 * closed to pages, when the connection breaks, and when the user quits too early. One server
 * answers and records, the other takes each order and then cuts the connection. Before each run
 * the settings are written straight into the page's storage to point at one of the two, and a new
 * canvas is made. The answering server's records are never emptied, so the last test counts on top
 * of the first.
 */
import { readdir, readFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import { film, makePicture } from "../stand-ins/media.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { Program, pressLast } from "../support/program.ts";

let standIns: StandIns;
let program: Program;
let user: FirstMinutes;
/** A service that takes a while over each request, then cuts the connection: a browser sends a plain POST again. */
let broken: Server;
const heard: string[] = [];

beforeAll(async () => {
  standIns = await startStandIns();
  broken = createServer(async (request, response) => {
    // Reads the body to its end, so that the order has arrived in full before the connection is
    // cut.
    for await (const _ of request);
    // The page is of another origin and needs these headers to send its order at all. An age of
    // zero keeps the browser from remembering the permission.
    const open = {
      "access-control-allow-origin": "*",
      "access-control-allow-headers": "*",
      "access-control-max-age": "0",
    };
    // Preflights are answered at once and not written down, so the list holds the orders alone.
    if (request.method === "OPTIONS") return void response.writeHead(204, open).end();
    // Written down before the wait, so that a test sees an order while it is still open.
    heard.push(`${request.method} ${request.url}`);
    // The page hears within 0.15 s that its order was sent, and up to then the browser can repeat it; a busy machine
    // needs several times as long.
    setTimeout(() => response.destroy(), 2_500);
  }).listen(0, "127.0.0.1");
  program = await Program.start();
  user = new FirstMinutes(await program.page());
});
afterAll(async () => {
  await program?.dispose();
  await standIns?.close();
  // Closing alone would wait for connections that are still open, so they are ended first.
  broken?.closeAllConnections();
  broken?.close();
});

const models = [
  { name: "gpt-5.5", capability: "text" },
  { name: "gpt-image-2", capability: "image" },
  { name: "sora-2", capability: "video" },
];

/** A user whose only provider is at that address, on an empty canvas. */
async function beginAt(baseUrl: string, page: Page) {
  const channels = [{ id: "own", apiKey: "mine", baseUrl, models }];
  const config = {
    ...{ channels, canvasImageCount: "1" },
    ...{ textModel: "own::gpt-5.5", imageModel: "own::gpt-image-2", videoModel: "own::sora-2" },
  };
  // Replaces the whole stored configuration, so nothing of an earlier test's provider stays. The
  // text is passed as an argument because the function runs in the page and can't see this scope.
  await page.evaluate(
    (stored) => localStorage.setItem("lumavane:ai_config_store", stored),
    JSON.stringify({ state: { config }, version: 0 }),
  );
  await user.speakEnglish();
  await user.createCanvas();
}

/**
 * Has to be sent before the request that it is meant for. Several replies are used up in the order
 * in which they were sent.
 */
const answerNext = (body: unknown) =>
  fetch(`${standIns.url}/__next`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ key: "mine", reply: { body } }),
  });
/**
 * Recorded paths have neither the query nor the "/closed" in front: a film fetched from
 * "/closed/media/film.mp4?of=bay" counts as "GET /media/film.mp4".
 */
const asked = (start: string) =>
  standIns.requests.map(({ method, path }) => `${method} ${path}`).filter((one) => one.startsWith(start));

async function filesIn(folder: string, ending: string): Promise<string[]> {
  // A folder that doesn't exist yet counts as empty, so polling goes on until the program makes
  // it.
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  return names.filter((name) => name.endsWith(ending)).map((name) => join(folder, name));
}

test("a picture and a film at addresses that no page may read arrive with one request each, and can be saved", async () => {
  const { page } = user;
  await beginAt(standIns.url, page);
  const closed = `${standIns.url}/closed/media`;
  await answerNext({ data: [{ url: `${closed}/picture.png?of=bay` }] });
  await user.describePicture({ x: 420, y: 300 }, "A quiet bay");
  await user.button("Generate").click();
  const workspace = join(program.home, "lumavane-workspace");
  await expect.poll(() => filesIn(workspace, ".png")).toHaveLength(1);
  const [picture = ""] = await filesIn(workspace, ".png");
  expect(await readFile(picture)).toEqual(makePicture("bay"));

  await page.locator("[data-node-type=image]").click();
  // The wait begins before the click, as a download that starts at once could otherwise be missed.
  const saved = page.waitForEvent("download");
  await user.button("Download").click();
  expect(await readFile(await (await saved).path())).toEqual(makePicture("bay"));

  // Two replies for one film: the order gets an id, and the first question about its state already
  // gets the finished address.
  await answerNext({ id: "1" });
  await answerNext({ id: "1", status: "completed", video_url: `${closed}/film.mp4?of=bay` });
  await user.describeFilm({ x: 1050, y: 300 }, "The sun comes up");
  await user.button("Generate").click();
  await expect.poll(() => filesIn(workspace, ".mp4")).toHaveLength(1);
  const [made = ""] = await filesIn(workspace, ".mp4");
  expect(await readFile(made)).toEqual(film("bay"));
  expect(asked("POST")).toEqual(["POST /v1/images/generations", "POST /v1/videos"]);
  // One fetch each, although the picture was also downloaded above: the download takes the copy
  // that is already here.
  expect(asked("GET /media")).toEqual(["GET /media/picture.png", "GET /media/film.mp4"]);
});

test("a text, a picture and a film are asked for once, though the connection breaks", async () => {
  const { page } = user;
  // The server's handler holds this same array, so it is emptied and not replaced.
  heard.length = 0;
  // The system chose the port, so it can be read just once the server listens.
  await beginAt(`http://127.0.0.1:${(broken.address() as AddressInfo).port}`, page);
  await page.mouse.dblclick(640, 300);
  await page.getByRole("menuitem", { name: "Generation config", exact: true }).click();
  // Typing goes to the focused element, so the text box must have the focus first.
  await page.locator("[role=textbox]:focus").waitFor();
  await page.keyboard.type("a cat");
  for (const [mode, press, path] of [
    ["Text", "Generate text", "/v1/responses"],
    ["Image", "Generate 1 image", "/v1/images/generations"],
    ["Video", "Generate video", "/v1/videos"],
  ] as const) {
    await user.button(mode).click();
    await user.button(press).click();
    await expect.poll(() => heard).toContain(`POST ${path}`);
    // The button has its name back when the run is over, which here means that the cut connection
    // was noticed.
    await user.button(press).waitFor();
  }
  // Leaves time for a late repetition, which would then stand in the list twice.
  await page.waitForTimeout(1_500);
  expect(heard).toEqual(["POST /v1/responses", "POST /v1/images/generations", "POST /v1/videos"]);
});

test("who quits while a picture is awaited is asked first, and gets it when he stays", async () => {
  const { page } = user;
  await beginAt(standIns.url, page);
  // The pause keeps the order open while the question about quitting is shown and answered.
  await user.describePicture({ x: 420, y: 300 }, "A storm [pause 8000]");
  await user.button("Generate").click();
  // Two orders are from the first test, and this is the third. Those of the second test went to
  // the other server.
  await expect.poll(() => asked("POST")).toHaveLength(3);
  // Not awaited, because the question has to be answered while the program is still stopping.
  void program.stop();
  const question = await program.dialog("Still generating");
  expect(await question.innerText("p")).toContain("1 generation is still running");
  await pressLast(question.getByRole("button", { name: "Cancel" }));
  await page.locator("[data-node-type=image] img").first().waitFor({ timeout: 20_000 });
});
