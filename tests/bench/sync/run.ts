/*
 * Builds and serves the sync page, then takes it through a fixed series of steps for each number
 * of canvases. measure wraps each step in traced, which records a browser trace around it, and
 * passes the events to report. That finds the page's main thread in the trace, ranks its tasks by
 * length and prints one line with a verdict on the longest, so a step passes only if no single
 * task reaches the goal, whatever their sum.
 */
import { type CDPSession, chromium, type Page } from "playwright";
import { build, preview } from "vite";
import { CHROMIUM } from "../../support/chromium.ts";

/**
 * Prints for how long a sync of 20,000 nodes holds the page, in milliseconds of its thread: on a busy machine the
 * clock would also count what others do.
 *   npm run bench:sync -- 1 50    (into how many canvases the nodes are put)
 */
declare const window: {
  /** Those of `scene.ts`. */
  steps: Record<"sync" | "editElsewhere" | "syncWhilePanning" | "forget", () => Promise<void>> & {
    isReady(): boolean;
    prepare(canvases: number): Promise<void>;
  };
};

const GOAL = 50;

interface TraceEvent {
  name: string;
  cat: string;
  ts: number;
  tid: number;
  pid: number;
  dur?: number;
  tdur?: number;
  args: { name?: string; data?: { functionName?: string } };
}

/**
 * The listener is in place before the trace starts and is taken off at the end, so that the next
 * trace doesn't add to this array too.
 */
async function traced(session: CDPSession, work: () => Promise<void>): Promise<TraceEvent[]> {
  const events: TraceEvent[] = [];
  const collect = ({ value }: { value: object[] }) => void events.push(...(value as TraceEvent[]));
  session.on("Tracing.dataCollected", collect);
  const includedCategories = ["disabled-by-default-devtools.timeline", "devtools.timeline", "v8", "blink.user_timing"];
  await session.send("Tracing.start", { traceConfig: { includedCategories }, transferMode: "ReportEvents" });
  await work();
  // Listens before the end is requested, so the event can't slip by. The collected data arrives
  // before it, so the array is complete only after this wait.
  const complete = new Promise((resolve) => session.once("Tracing.tracingComplete", resolve));
  await session.send("Tracing.end");
  await complete;
  session.off("Tracing.dataCollected", collect);
  return events;
}

function report(name: string, events: readonly TraceEvent[]): void {
  const marks = events.filter(({ cat }) => cat === "blink.user_timing").toSorted((a, b) => a.ts - b.ts);
  // A trace holds events of several processes. The one that set the user timing marks is the
  // page's, and its main thread is then found by name.
  const pid = marks.at(-1)?.pid;
  const main = events.find(
    (one) => one.pid === pid && one.name === "thread_name" && one.args.name === "CrRendererMain",
  );
  const tasks = events
    .filter((event) => event.name === "RunTask" && event.pid === pid && event.tid === main?.tid)
    .map((event) => ({ ms: (event.tdur ?? event.dur ?? 0) / 1000, event }))
    .toSorted((a, b) => b.ms - a.ms);
  // Says what a long task was: the last mark set before its end, the longest other event that
  // began within it on the same thread, and the milliseconds spent collecting garbage.
  const describe = ({ ts, dur = 0, tid }: TraceEvent) => {
    const within = events.filter((one) => one.pid === pid && one.tid === tid && one.ts >= ts && one.ts < ts + dur);
    const [work] = within.filter((one) => one.name !== "RunTask").toSorted((a, b) => (b.dur ?? 0) - (a.dur ?? 0));
    const stage = marks.findLast((mark) => mark.ts < ts + dur)?.name ?? "-";
    const collecting = within.filter((one) => /^M(?:aj|in)orGC$/.test(one.name));
    const garbage = collecting.reduce((total, one) => total + (one.tdur ?? one.dur ?? 0), 0) / 1000;
    return `${stage} (${work?.args.data?.functionName || work?.name}, garbage ${garbage.toFixed(0)})`;
  };
  // With no tasks found the time counts as Infinity, so an empty trace is never reported as ok.
  const verdict = (tasks[0]?.ms ?? Infinity) < GOAL ? "ok" : "TOO LONG";
  const list = tasks.slice(0, 5).map(({ ms, event }) => `${ms.toFixed(0)} ${describe(event)}`);
  const sum = tasks.reduce((total, { ms }) => total + ms, 0);
  console.log(`${verdict.padEnd(9)}${name.padEnd(40)}${sum.toFixed(0).padStart(6)} in all; ${list.join(" | ")}`);
}

async function measure(page: Page, session: CDPSession, canvases: number): Promise<void> {
  // With 50 canvases the label begins "50 × 400", as the 20,000 nodes are divided among them.
  const run = async (what: string, work: () => Promise<void>) =>
    report(`${canvases} × ${20_000 / canvases}: ${what}`, await traced(session, work));
  // The order matters, as each step starts from what the one before left: the second sync has
  // nothing new only because the first has just run. editElsewhere and forget are called outside
  // run, so their own work isn't in any trace.
  await run("storing alone", () => page.evaluate((count) => window.steps.prepare(count), canvases));
  await run("everything goes out", () => page.evaluate(() => window.steps.sync()));
  await run("nothing has changed", () => page.evaluate(() => window.steps.sync()));
  await page.evaluate(() => window.steps.editElsewhere());
  await run("an edit comes while panning", () => page.evaluate(() => window.steps.syncWhilePanning()));
  await page.evaluate(() => window.steps.forget());
  await run("everything comes in", () => page.evaluate(() => window.steps.sync()));
}

const configFile = new URL("vite.config.ts", import.meta.url).pathname;
await build({ configFile, logLevel: "error" });
const server = await preview({ configFile });
const browser = await chromium.launch(CHROMIUM);
try {
  const page = await browser.newPage();
  page.on("pageerror", (error) => console.error(error));
  const session = await page.context().newCDPSession(page);
  for (const canvases of process.argv.length > 2 ? process.argv.slice(2).map(Number) : [1, 50]) {
    // Loads the page anew for each number of canvases, so its script state starts fresh.
    await page.goto("http://127.0.0.1:5198/");
    await page.waitForFunction(() => "steps" in window && window.steps.isReady());
    await measure(page, session, canvases);
  }
} finally {
  await browser.close();
  await server.close();
}
