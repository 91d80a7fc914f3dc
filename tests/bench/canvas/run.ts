import { type Browser, type CDPSession, chromium, type Page } from "playwright";
import { build, preview } from "vite";
import { CHROMIUM } from "../../support/chromium.ts";
import type { BenchPage } from "./scene.ts";
import { HAS_YARDSTICK } from "./vite.config.ts";

/**
 * Drives the same gestures through the real page, and through the yardstick when it is installed, at 60 input
 * events a second in one Chromium, and prints frame times.
 *   npm run bench:canvas -- counts=1000,10000 only=pan,zoom runs=3 shot=1
 */
declare const window: { bench?: BenchPage; frames: number[]; seed(count: number, zoom: number): Promise<string> };
type Engine = "board" | "yardstick";
interface Mouse {
  wheel(dx: number, dy: number, ctrl?: boolean): Promise<unknown>;
  move(dx: number, dy: number): Promise<unknown>;
}
interface GestureSpec {
  zoom: number;
  press?: boolean;
  select?: number;
  step(i: number, mouse: Mouse, engine: Engine): Promise<unknown>;
}

const options: Record<string, string | undefined> = Object.fromEntries(
  process.argv.slice(2).map((arg) => arg.split("=")),
);
const counts = (options.counts ?? "1000,5000,10000").split(",").map(Number);
const runs = Number(options.runs ?? 3);
const only = options.only?.split(",");
const EVENTS = 120;
const URL_BASE = "http://127.0.0.1:5199";
/** 5 % a step: each engine reads the wheel in its own way. */
const ZOOM_STEP: Record<Engine, number> = { board: 8.3, yardstick: 37 };

const GESTURES: Record<string, GestureSpec> = {
  pan: { zoom: 0.5, step: (i, mouse) => mouse.wheel(i < 60 ? 24 : -24, i < 60 ? 18 : -18) },
  zoom: { zoom: 0.5, step: (i, mouse, engine) => mouse.wheel(0, (i % 60 < 30 ? 1 : -1) * ZOOM_STEP[engine], true) },
  "drag one": { zoom: 0.5, press: true, step: (i, mouse) => mouse.move(i * 5, i * 3) },
  "drag 200": { zoom: 0.5, press: true, select: 200, step: (i, mouse) => mouse.move(i * 3, i * 2) },
  overview: { zoom: 0.05, step: (i, mouse) => mouse.wheel(i < 60 ? 6 : -6, i < 60 ? 4 : -4) },
};

const settle = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<void>((done) => {
        let last = "";
        let calm = 0;
        const look = () => {
          const now = String(window.bench?.state());
          calm = now === last ? calm + 1 : 0;
          last = now;
          if (calm > 5) done();
          else requestAnimationFrame(look);
        };
        look();
      }),
  );

function mouseOf(session: CDPSession, [x, y]: [number, number]): Mouse {
  const base = { button: "none", pointerType: "mouse" } as const;
  return {
    wheel: (deltaX, deltaY, ctrl = false) =>
      session.send("Input.dispatchMouseEvent", {
        ...base,
        type: "mouseWheel",
        x: 700,
        y: 420,
        deltaX,
        deltaY,
        modifiers: ctrl ? 2 : 0,
      }),
    move: (dx, dy) =>
      session.send("Input.dispatchMouseEvent", {
        ...base,
        type: "mouseMoved",
        x: x + dx,
        y: y + dy,
        button: "left",
        buttons: 1,
      }),
  };
}

interface Result {
  load: number;
  fps: number;
  p50: number;
  p95: number;
  max: number;
  late: number;
  whole: number;
  all: number;
  /** Milliseconds of the page's thread for each input event, and what of them was script. */
  main: number;
  script: number;
  /** Milliseconds of all processors for each frame. */
  cpu: number;
  moved: string;
}

/** Milliseconds that all processes of the browser have worked, drawing included. */
async function cpuOf(session: CDPSession): Promise<number> {
  const { processInfo } = await session.send("SystemInfo.getProcessInfo");
  return 1000 * processInfo.reduce((sum, one) => sum + one.cpuTime, 0);
}

async function workOf(session: CDPSession) {
  const { metrics } = await session.send("Performance.getMetrics");
  const value = (name: string) => 1000 * (metrics.find((metric) => metric.name === name)?.value ?? 0);
  return { TaskDuration: value("TaskDuration"), ScriptDuration: value("ScriptDuration") };
}

async function measure(browser: Browser, engine: Engine, count: number, name: string): Promise<Result> {
  const gesture = GESTURES[name] as GestureSpec;
  const context = await browser.newContext({ viewport: { width: 1280, height: 800 } });
  let address = `/yardstick.html?n=${count}&zoom=${gesture.zoom}`;
  if (engine === "board") {
    const preparing = await context.newPage();
    await preparing.goto(`${URL_BASE}/projects`);
    await preparing.waitForFunction(() => typeof window.seed === "function");
    address = await preparing.evaluate(([n, zoom]) => window.seed(n, zoom), [count, gesture.zoom] as const);
    await preparing.close();
  }
  const page = await context.newPage();
  const started = Date.now();
  await page.goto(`${URL_BASE}${address}`);
  await page.waitForFunction(() => {
    try {
      return (window.bench?.mounted()[1] ?? 0) > 0 && window.bench?.state() !== undefined;
    } catch {
      return false;
    }
  });
  await page.evaluate(() => new Promise((done) => requestIdleCallback(() => requestAnimationFrame(done))));
  const load = Date.now() - started;
  await page.waitForTimeout(1500);

  if (gesture.select) await page.evaluate((n) => window.bench?.select(n), gesture.select);
  const grip = await page.evaluate(() => window.bench?.grip() ?? [0, 0]);
  const session = await context.newCDPSession(page);
  const mouse = mouseOf(session, grip as [number, number]);
  // Counts the work of the page's thread alone: busy neighbours don't change it much.
  await session.send("Performance.setTimeDomain", { timeDomain: "threadTicks" });
  await session.send("Performance.enable");
  await page.waitForTimeout(300);
  const before = await page.evaluate(() => window.bench?.state() ?? []);
  if (gesture.press) {
    await page.mouse.move(...(grip as [number, number]));
    await page.mouse.down();
  }
  await page.evaluate(() => {
    window.frames = [];
    let last = performance.now();
    const tick = (now: number) => {
      window.frames.push(now - last);
      last = now;
      requestAnimationFrame(tick);
    };
    requestAnimationFrame((now) => {
      last = now;
      requestAnimationFrame(tick);
    });
  });
  const whole = await browser.newBrowserCDPSession();
  const cpu = await cpuOf(whole);
  const work = await workOf(session);
  const sent: Promise<unknown>[] = [];
  const start = performance.now();
  for (let i = 0; i < EVENTS; i++) {
    const wait = start + (i * 1000) / 60 - performance.now();
    if (wait > 0) await new Promise((resume) => setTimeout(resume, wait));
    sent.push(gesture.step(i, mouse, engine));
  }
  await Promise.all(sent);
  await settle(page);
  const duration = performance.now() - start;
  const worked = await workOf(session);
  const cpuWorked = await cpuOf(whole);
  const [frames, after, mounted] = await page.evaluate(
    () => [window.frames, window.bench?.state() ?? [], window.bench?.mounted() ?? [0, 0]] as const,
  );
  if (options.shot) await page.screenshot({ path: `/tmp/bench-${engine}-${name.replace(" ", "-")}-${count}.png` });
  if (gesture.press) await page.mouse.up();
  await context.close();
  const sorted = frames.toSorted((a, b) => a - b);
  const quantile = (q: number) => sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * q))] ?? 0;
  return {
    load,
    fps: (frames.length / duration) * 1000,
    p50: quantile(0.5),
    p95: quantile(0.95),
    max: quantile(1),
    late: (100 * frames.filter((frame) => frame > 25).length) / frames.length,
    whole: mounted[0] ?? 0,
    all: mounted[1] ?? 0,
    main: (worked.TaskDuration - work.TaskDuration) / EVENTS,
    script: (worked.ScriptDuration - work.ScriptDuration) / EVENTS,
    cpu: (cpuWorked - cpu) / frames.length,
    moved: after.map((value, i) => Math.round((value - (before[i] ?? 0)) * 100) / 100).join(" "),
  };
}

const middle = (results: Result[], key: Exclude<keyof Result, "moved">): number =>
  results.map((result) => result[key]).toSorted((a, b) => a - b)[Math.floor(results.length / 2)] ?? 0;

const configFile = new URL("vite.config.ts", import.meta.url).pathname;
await build({ configFile, logLevel: "error" });
const server = await preview({ configFile, logLevel: "error" });
const browser = await chromium.launch(CHROMIUM);
const engines: Engine[] = HAS_YARDSTICK && options.engines !== "board" ? ["board", "yardstick"] : ["board"];
const columns = [
  "gesture",
  "nodes",
  "engine",
  "load",
  "fps",
  "p50",
  "p95",
  "max",
  "late%",
  "main",
  "script",
  "cpu",
  "whole",
  "all",
];
const print = (cells: unknown[]) => console.log(cells.map((cell) => String(cell).padEnd(10)).join(""));
print(columns);
for (const count of counts) {
  for (const name of Object.keys(GESTURES).filter((one) => !only || only.includes(one))) {
    for (const engine of engines) {
      const results: Result[] = [];
      for (let run = 0; run < runs; run++) results.push(await measure(browser, engine, count, name));
      const value = (key: Exclude<keyof Result, "moved">, digits = 0) => middle(results, key).toFixed(digits);
      const times = [
        value("load"),
        value("fps"),
        value("p50", 1),
        value("p95", 1),
        value("max"),
        value("late"),
        value("main", 1),
        value("script", 1),
        value("cpu", 1),
      ];
      print([name, count, engine, ...times, value("whole"), value("all"), results[0]?.moved]);
    }
  }
}
await browser.close();
await server.close();
process.exit(0);
