/*
 * Builds the bench pages, serves them from a preview server and opens them in one browser. For
 * each node count, start zoom and engine, measureBoard opens one board and plays on it, one after
 * another, the gestures that start at that zoom. Each run goes through measure, which reads
 * counters before and after the input and takes the difference. measureBoard reduces the runs to a
 * median per column, prints them as one line and returns rows, which are judged together at the
 * very end.
 */
import { type Browser, type CDPSession, chromium, type Page } from "playwright";
import { build, preview } from "vite";
import { CHROMIUM } from "../../support/chromium.ts";
import { type Engine, type OpenBoard, openBoard } from "./engines.ts";
import { EVENTS, GESTURES, type Gesture, mouseOf } from "./gestures.ts";
import type { BenchPage } from "./scene.ts";
import { printVerdict, type Row } from "./verdict.ts";
import { HAS_YARDSTICK } from "./vite.config.ts";

/**
 * Drives the same gestures through the real page, and through the yardstick when it is installed, at 60 input
 * events a second in one Chromium, and prints frame times and what is missing to be excellent.
 *   npm run bench:canvas -- counts=1000,10000 only=pan,zoom runs=3 engines=board shot=1
 */
declare const window: { bench?: BenchPage; frames: number[] };

/**
 * `counts=1000,10000` becomes the entry counts: "1000,10000". An argument without "=" gets the
 * value undefined, so it is treated as not given.
 */
const options: Record<string, string | undefined> = Object.fromEntries(
  process.argv.slice(2).map((arg) => arg.split("=")),
);
const counts = (options.counts ?? "1000,5000,10000").split(",").map(Number);
const runs = Number(options.runs ?? 3);
const only = options.only?.split(",");
/**
 * Only the exact value "board" leaves the yardstick out; any other value of engines keeps both.
 */
const engines: Engine[] = HAS_YARDSTICK && options.engines !== "board" ? ["board", "yardstick"] : ["board"];

/**
 * Resolves once state() has read the same in six comparisons in a row, one per frame, or after 5
 * seconds if the view never rests. The arrays are compared as strings, since two arrays are never
 * equal by ===.
 */
const settle = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<void>((done) => {
        let last = "";
        let calm = 0;
        const end = performance.now() + 5000;
        const look = () => {
          const now = String(window.bench?.state());
          calm = now === last ? calm + 1 : 0;
          last = now;
          if (calm > 5 || performance.now() > end) done();
          else requestAnimationFrame(look);
        };
        look();
      }),
  );
/**
 * Starts a frame loop in the page and returns at once; the intervals gather in window.frames while
 * the gesture runs.
 */
const countFrames = (page: Page) =>
  page.evaluate(() => {
    const frames: number[] = [];
    window.frames = frames;
    let last = performance.now();
    const tick = (now: number) => {
      // A later call puts a new array in window.frames, and that ends the loop of the run before.
      // Without this check old loops would go on beside the new one.
      if (window.frames !== frames) return;
      frames.push(now - last);
      last = now;
      requestAnimationFrame(tick);
    };
    // The first frame only sets the starting time, so the gap between this call and that frame
    // isn't counted as a frame.
    requestAnimationFrame((now) => {
      last = now;
      requestAnimationFrame(tick);
    });
  });

interface Run {
  fps: number;
  p50: number;
  p95: number;
  max: number;
  /** Milliseconds of the page's thread for each input event, and what of them was script. */
  main: number;
  script: number;
  /** Milliseconds of all processors for each input event, drawing included. */
  cpu: number;
  whole: number;
  all: number;
}

/**
 * The counters only grow, so a single reading says little and measure subtracts two. Both sources
 * report seconds, hence the factor 1000. Page metrics come from the page's session, process times
 * from the browser's; a metric that isn't found counts as 0.
 */
async function workOf(session: CDPSession, whole: CDPSession) {
  const { metrics } = await session.send("Performance.getMetrics");
  const value = (name: string) => 1000 * (metrics.find((metric) => metric.name === name)?.value ?? 0);
  const { processInfo } = await whole.send("SystemInfo.getProcessInfo");
  return {
    main: value("TaskDuration"),
    script: value("ScriptDuration"),
    cpu: 1000 * processInfo.reduce((sum, one) => sum + one.cpuTime, 0),
  };
}

/** Null when nothing moved by it. */
async function measure(
  { page, session }: OpenBoard,
  whole: CDPSession,
  engine: Engine,
  gesture: Gesture,
): Promise<Run | null> {
  const grip = await page.evaluate(() => window.bench?.grip() ?? ([0, 0] as const));
  const mouse = mouseOf(session, [grip[0] ?? 0, grip[1] ?? 0]);
  // The press comes before the first reading of the counters and the release after the last, so
  // neither is part of the result. The moves of the gesture are offsets from this same grip.
  if (gesture.press) {
    await page.mouse.move(grip[0] ?? 0, grip[1] ?? 0);
    await page.mouse.down();
  }
  const state = () => page.evaluate(() => String(window.bench?.state()));
  const before = await state();
  await countFrames(page);
  const work = await workOf(session, whole);
  const sent: Promise<unknown>[] = [];
  let middle: Promise<string> | undefined;
  const start = performance.now();
  for (let i = 0; i < EVENTS; i++) {
    // Each event has its due time from the start, not from the event before, so delays don't add
    // up: event 60 is due at 1000 ms. A late event goes out at once.
    const wait = start + (i * 1000) / 60 - performance.now();
    if (wait > 0) await new Promise((resume) => setTimeout(resume, wait));
    // Not awaited here: a slow page must not slow down the input it is given.
    sent.push(gesture.step(i, mouse, engine));
    // Gestures end where they began, so the state at the end would look unchanged. It is asked for
    // after event 30 of 120, when the view or card should be away from its start.
    if (i === EVENTS / 4) middle = state();
  }
  await Promise.all(sent);
  // Work that is still going on after the last event belongs to the gesture: both the duration and
  // the counters are read only when the view is at rest.
  await settle(page);
  const duration = performance.now() - start;
  const worked = await workOf(session, whole);
  const [frames, [nodes, all]] = await page.evaluate(
    () => [window.frames, window.bench?.mounted() ?? ([0, 0] as const)] as const,
  );
  if (gesture.press) await page.mouse.up();
  if ((await middle) === before) return null;
  const sorted = frames.toSorted((a, b) => a - b);
  // With 200 frames, 0.95 picks index 190. For 1 the index would be 200, one past the end, so it
  // is held to 199, the longest frame. Without frames the result is 0.
  const quantile = (q: number) => sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * q))] ?? 0;
  return {
    fps: (frames.length / duration) * 1000,
    p50: quantile(0.5),
    p95: quantile(0.95),
    max: quantile(1),
    main: (worked.main - work.main) / EVENTS,
    script: (worked.script - work.script) / EVENTS,
    cpu: (worked.cpu - work.cpu) / EVENTS,
    whole: nodes,
    all,
  };
}

/**
 * For three runs this is index 1 of the sorted copy; for an even number it is the upper of the two
 * in the middle.
 */
const middleOf = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

/**
 * The order here sets both the header and the cells of each line, so the two can't drift apart.
 */
const COLUMNS = ["fps", "p50", "p95", "max", "main", "script", "cpu", "whole", "all"] as const satisfies (keyof Run)[];
const print = (cells: readonly unknown[]) => console.log(cells.map((cell) => String(cell).padEnd(10)).join(""));

/** All gestures that begin at one zoom, on one opened board. */
async function measureBoard(browser: Browser, site: string, engine: Engine, count: number, zoom: number) {
  const gestures = Object.entries(GESTURES).filter(
    ([name, one]) => one.zoom === zoom && (only?.includes(name) ?? true) && !(one.panel && engine !== "board"),
  );
  // Returns before a board is opened, as opening one is slow and `only` may leave no gesture at
  // this zoom.
  if (gestures.length === 0) return [];
  const board = await openBoard(browser, site, engine, count, zoom);
  const whole = await browser.newBrowserCDPSession();
  const rows: Row[] = [];
  for (const [name, gesture] of gestures) {
    // The selection isn't undone afterwards, so gestures that follow on the same board run with
    // it.
    if (gesture.select) await board.page.evaluate((n) => window.bench?.select(n), gesture.select);
    if (gesture.panel) {
      await board.page.evaluate(() => window.bench?.openPanel?.());
      // The view moves until the panel is seen whole.
      await board.page.waitForTimeout(1500);
    }
    const results: Run[] = [];
    const once = () => measure(board, whole, engine, gesture);
    for (let run = 0; run < runs; run++) {
      // An input may fall between two frames and be lost; a gesture that moves nothing twice is broken.
      const result = (await once()) ?? (await once());
      if (!result) throw new Error(`${engine}: nothing moved by ${name}`);
      results.push(result);
    }
    // Each column gets its own median, so one printed line may combine figures from different
    // runs.
    const value = (column: keyof Run) => middleOf(results.map((result) => result[column]));
    print([
      name,
      count,
      engine,
      board.load,
      ...COLUMNS.map((column) => value(column).toFixed(column === "all" ? 0 : 1)),
    ]);
    if (options.shot) await board.page.screenshot({ path: `/tmp/bench-${engine}-${name}-${count}.png` });
    const { load } = board;
    const [fps, p95, max] = [value("fps"), value("p95"), value("max")];
    rows.push({ gesture: name, count, engine, load, fps, p95, max, whole: value("whole") });
  }
  await board.close();
  return rows;
}

const configFile = new URL("vite.config.ts", import.meta.url).pathname;
await build({ configFile, logLevel: "error" });
const server = await preview({ configFile, logLevel: "error" });
/**
 * The paths put behind it begin with a slash, so the one at the end is taken off.
 */
const site = (server.resolvedUrls?.local[0] ?? "").replace(/\/$/, "");
const browser = await chromium.launch(CHROMIUM);
print(["gesture", "nodes", "engine", "load", ...COLUMNS]);
const rows: Row[] = [];
for (const count of counts)
  for (const zoom of new Set(Object.values(GESTURES).map((gesture) => gesture.zoom)))
    for (const engine of engines) rows.push(...(await measureBoard(browser, site, engine, count, zoom)));
printVerdict(rows);
await browser.close();
await server.close();
process.exit(0);
