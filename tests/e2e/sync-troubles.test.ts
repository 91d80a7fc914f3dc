/*
 * Disturbs the sync between two machines and checks that both still end with the same projects and
 * pictures: a download hangs, a film is unfinished, the program is killed. Both machines reach the
 * WebDAV server through a relay, whose watcher can hold a request back or refuse it, and whose
 * list shows what was asked for. The machines, the server and the relay serve the whole run, so
 * projects pile up from test to test, and the kill test starts from whatever it finds.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { chromium } from "playwright";
import { preview } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { makePicture } from "../stand-ins/media.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { CHROMIUM } from "../support/chromium.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { type Relay, type RelayedRequest, startRelay } from "../support/relay.ts";
import { type Machine, startTwoMachines, type TwoMachines } from "../support/two-machines.ts";
import { WEBDAV_USER } from "../support/webdav-server.ts";

let standIns: StandIns;
let machines: TwoMachines;
let relay: Relay;
let a: Machine;
let b: Machine;

beforeAll(async () => {
  standIns = await startStandIns();
  machines = await startTwoMachines();
  ({ a, b } = machines);
  relay = await startRelay(machines.server.url);
  const models = [{ name: "sora-2", capability: "video" }];
  const channels = [{ id: "own", apiKey: "mine", baseUrl: standIns.url, models }];
  // Only A is given the channel and its key here. The page reads the stored settings when it
  // loads, hence the reload.
  await a.page.evaluate(
    (stored) => localStorage.setItem("lumavane:ai_config_store", stored),
    JSON.stringify({ state: { config: { channels, videoModel: "own::sora-2" } }, version: 0 }),
  );
  await a.page.reload();
  await Promise.all([a, b].map((machine) => machine.enterServer(relay.url)));
});
// This runs even when the setup failed halfway, so some of the three may not be there.
afterAll(async () => {
  relay?.stop();
  await machines?.dispose();
  await standIns?.close();
});

/** Starts a sync and goes on working. */
async function beginSync(machine: Machine): Promise<void> {
  await machine.openSync();
  await machine.user.button("Sync now").click();
  await machine.user.button("Close").click();
}

/**
 * Takes the return of the "Sync now" button as the end of the sync.
 */
async function endOfSync(machine: Machine): Promise<void> {
  await machine.openSync();
  await machine.user.button("Sync now").waitFor();
  await machine.user.button("Close").click();
}

const isPicture = ({ path }: RelayedRequest) => path.endsWith(".png");

async function addPicture(machine: Machine, name: string): Promise<void> {
  const content = makePicture(name, 300, 200);
  await machine.upload(machine.page.locator("#tool-upload"), `${name}.png`, "image/png", content);
  // The upload may return before the project holds the picture, and a sync begun too early would
  // leave it out.
  await expect.poll(async () => (await machine.holds()).join()).toContain(`${name}.png`);
}

test("what a user does while a download hangs stays, and reaches the other machine", async () => {
  await a.createProject("Bay");
  await a.write("plan");
  await a.sync();
  await b.sync();
  await b.openCanvas("Bay");
  await addPicture(a, "Boat");
  await a.sync();

  // Two gates: "hanging" opens when B asks for the picture, "end" when the test lets the download
  // go on.
  const { promise: end, resolve: release } = Promise.withResolvers<void>();
  const { promise: hanging, resolve: hangs } = Promise.withResolvers<void>();
  // The promise returned here holds the picture's request back, while others pass. Once "end" is
  // settled, later pictures pass at once too.
  relay.watch((request) => {
    if (!isPicture(request)) return;
    hangs();
    return end;
  });
  await beginSync(b);
  // Without this wait, B's edits could come before the download, and the test would show nothing
  // about working during one.
  await hanging;
  await b.write("meanwhile");
  await b.createProject("New");
  release();
  await endOfSync(b);
  await a.sync();
  // B wrote "meanwhile" while A's Boat was on its way, so both versions of Bay stay, A's as the
  // other one. New has no nodes, so nothing follows its colon.
  const all = ["Bay / Bay (other version): Boat.png, plan", "Bay / Bay: meanwhile, plan", "New / New: "];
  expect(await b.holds()).toEqual(all);
  expect(await a.holds()).toEqual(all);
});

test("a film that is being made while both sync comes into its node on both, and is paid once", async () => {
  // Sets how far the film with the key "mine" has come on the local model server, so it stays
  // unfinished until the test says "done".
  const setTask = (state: string) =>
    fetch(`${standIns.url}/__tasks`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ key: "mine", state }),
    });
  // A video that hasn't loaded has NaN as its duration, and NaN > 0 is false, so true means that
  // the film can really be read.
  const films = ({ page }: Machine) =>
    page.evaluate(() => [...document.querySelectorAll("video")].map(({ duration }) => duration > 0));

  await setTask("running");
  await a.createProject("Film");
  await a.page.mouse.dblclick(500, 250);
  await a.page.getByRole("menuitem", { name: "Video", exact: true }).click();
  await a.page.locator("[role=textbox]:focus").waitFor();
  await a.page.keyboard.type("a cat on a boat");
  await a.user.button("Generate").click();
  await a.page.getByText("Generating").first().waitFor();
  await a.sync();
  await b.sync();
  await b.openCanvas("Film");
  await b.write("by B");
  await b.sync();
  await a.sync();
  // B's text has to show on A while the film is still being made.
  await a.page.getByText("by B").waitFor();

  await setTask("done");
  await expect.poll(() => films(a)).toEqual([true]);
  // Scrolling changes B's view just before it syncs, so B has a change of its own while the
  // finished film is known to A alone.
  await b.page.mouse.move(900, 700);
  await b.page.mouse.wheel(0, 50);
  // B sends what it has, A then brings the film to the server, and B's second turn fetches it.
  for (const machine of [b, a, b]) await machine.sync();
  await expect.poll(() => films(b)).toEqual([true]);
  expect(await films(a)).toEqual([true]);
  const canvases = async (machine: Machine) => (await machine.holds()).filter((line) => line.startsWith("Film"));
  // A kept second version would begin with "Film" too, so one line means that no conflict arose.
  expect(await canvases(a)).toHaveLength(1);
  expect(await canvases(b)).toEqual(await canvases(a));
  // A second POST would mean that the film had been ordered again.
  expect(standIns.requests.filter(({ method, key }) => method === "POST" && key === "mine")).toHaveLength(1);
});

/**
 * Gets the method and path as one text, such as "GET /x/Boat.png", and the number of answered
 * requests before it in this sync.
 */
type Moment = (request: string, index: number) => boolean;

/** Syncs A and kills it when the server has just done what that request asks for; false when it came to its end. */
async function killInSync(isMoment: Moment): Promise<boolean> {
  const { promise: killed, resolve: dies } = Promise.withResolvers<boolean>();
  let index = 0;
  let killing: Promise<void> | undefined;
  // The index grows with answered requests only, starting at 0. "killing" is set without a wait in
  // between, so a second request can't start another kill. From then on every request that comes
  // here waits for the kill and then fails.
  relay.watch(async ({ method, path, isAnswered }) => {
    if (isAnswered && !killing && isMoment(`${method} ${path}`, index++)) {
      killing = a.program.kill().then(() => dies(true));
    }
    if (!killing) return;
    await killing;
    throw new Error("Nobody waits for the answer");
  });
  await a.openSync();
  await a.user.button("Sync now").click();
  // Timeout 0 sets no limit. If the button returns and no kill has begun, the sync ended by itself
  // and the result is false. If a kill has begun, or the wait fails because the page is gone, the
  // kill decides.
  const outlives = a.user.button("Sync now").waitFor({ timeout: 0 });
  // The page may outlive the host for a moment, and sees the sync fail.
  const isKilled = await Promise.race([
    killed,
    outlives.then(() => (killing === undefined ? false : killed)).catch(() => killed),
  ]);
  // The old watcher would go on refusing requests after the kill, and the next sync with them.
  relay.watch(() => undefined);
  return isKilled;
}

/** A long run sets how many requests it goes through, one after another, in place of these two. */
const KILLS = Number(process.env.KILLS ?? 0);
/**
 * First a picture that was served but may not be stored on A, then a canvas manifest that the
 * server has while A doesn't know it yet.
 */
const MOMENTS: Moment[] = [
  (request) => /^GET .*\.png$/.test(request),
  (request) => request.startsWith("PUT") && request.endsWith("/canvas/manifest.json"),
];
/**
 * With KILLS=3, the rounds stop at requests 0, 1 and 2; without it, they go through MOMENTS.
 */
const momentOf = (kill: number): Moment => (KILLS ? (_, index) => index === kill : (MOMENTS[kill] as Moment));

const picturesIn = async (folder: string) => {
  // A folder that isn't there counts as one without pictures.
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  return names.filter((name) => name.endsWith(".png")).sort();
};
const picturesOf = ({ program }: Machine) => picturesIn(join(program.home, "lumavane-workspace"));

// Each kill of a long run adds a minute: KILLS=10 allows 300,000 + 600,000 ms, which is 15
// minutes.
test("a sync during which the program is killed leaves nothing missing or double", {
  timeout: 300_000 + KILLS * 60_000,
}, async () => {
  const lines = await a.holds();
  const { length } = await picturesOf(a);
  for (let kill = 0; kill < (KILLS || MOMENTS.length); kill++) {
    // B goes first and syncs, so that A's sync has a picture to fetch as well as one to send when
    // it is killed.
    for (const [machine, name] of [
      [b, `Yours ${kill}`],
      [a, `Mine ${kill}`],
    ] as const) {
      await machine.createProject(name);
      await addPicture(machine, name);
      lines.push(`${name} / ${name}: ${name}.png`);
      if (machine === b) await b.sync();
    }
    // The sync had fewer requests than this round's number, so a long run is through. The check
    // accepts this from kill 3 on; in the short run, a sync that wasn't interrupted fails the
    // test.
    if (!(await killInSync(momentOf(kill)))) {
      expect(kill).toBeGreaterThan(MOMENTS.length);
      break;
    }
    await a.restart();
    await machines.round();
    const all = lines.toSorted();
    expect([await a.holds(), await b.holds()]).toEqual([all, all]);
    const pictures = await picturesOf(a);
    // Two pictures are added per round: 2 more than at the start after kill 0, 4 more after kill
    // 1. A lost or doubled file changes the count.
    expect(pictures).toHaveLength(length + 2 * (kill + 1));
    expect(await picturesOf(b)).toEqual(pictures);
    expect(await picturesIn(machines.server.files)).toHaveLength(pictures.length);
  }
});

test("the web site shows a machine's pictures, and fetches them once", async () => {
  await a.createProject("Lake");
  await addPicture(a, "Shore");
  await a.sync();
  // Serves what is already in dist and builds nothing, so a build has to exist. Port 0 takes any
  // free port.
  const site = await preview({ build: { outDir: "dist" }, preview: { port: 0, host: "127.0.0.1" }, logLevel: "error" });
  const browser = await chromium.launch(CHROMIUM);
  try {
    const page = await browser.newPage();
    const address = site.resolvedUrls?.local[0] ?? "";
    await page.goto(address);
    const user = new FirstMinutes(page);
    await user.speakEnglish();
    await user.button("Settings").click();
    await page.getByRole("menuitem", { name: "Models & API" }).click();
    await user.button("WebDAV").click();
    await page.getByLabel("WebDAV URL").fill(relay.url);
    await page.getByLabel("Username").fill(WEBDAV_USER.username);
    await page.getByLabel("Password / app password").fill(WEBDAV_USER.password);
    // Empties the relay's list, syncs once and returns the media requests that this sync made.
    const transfers = async () => {
      relay.asked.length = 0;
      await user.button("Sync now").click();
      await user.button("Sync now").waitFor();
      await page.getByText("Sync complete", { exact: true }).waitFor();
      return relay.asked.filter((request) => /^(GET|PUT) .*\/files\//.test(request));
    };
    // The first sync has to move something, or the empty list of the second would prove nothing
    // about fetching once.
    expect(await transfers()).not.toEqual([]);
    expect(await transfers()).toEqual([]);

    const project = (await a.projects()).find(({ title }) => title === "Lake");
    // A's ids are used in the site's address, so this also needs the sync to have kept them.
    await page.goto(new URL(`/canvas/${project?.id}/${project?.canvases[0]?.id}`, address).href);
    const shown = page.locator("[data-node-type=image] .node-content img");
    // An image that hasn't loaded is 0 wide; 300 is the width that addPicture gave it.
    await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(300);
  } finally {
    await browser.close();
    await site.close();
  }
});
