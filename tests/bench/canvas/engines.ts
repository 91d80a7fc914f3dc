import type { Browser, CDPSession, Page } from "playwright";
import type { BenchPage } from "./scene.ts";

declare const window: { bench?: BenchPage; seed(count: number, zoom: number): Promise<string> };
export type Engine = "board" | "yardstick";

export interface OpenBoard {
  page: Page;
  session: CDPSession;
  /** Milliseconds until it could be worked on. */
  load: number;
  close(): Promise<void>;
}

/** Opens a board of that many nodes in one of the engines, as after a new start of the browser's page. */
export async function openBoard(
  browser: Browser,
  site: string,
  engine: Engine,
  count: number,
  zoom: number,
): Promise<OpenBoard> {
  const context = await browser.newContext({ viewport: { width: 1280, height: 800 } });
  let address = `/yardstick.html?n=${count}&zoom=${zoom}`;
  if (engine === "board") {
    const preparing = await context.newPage();
    await preparing.goto(`${site}/projects`);
    await preparing.waitForFunction(() => typeof window.seed === "function");
    address = await preparing.evaluate(([n, k]) => window.seed(n, k), [count, zoom] as const);
    await preparing.close();
  }
  const page = await context.newPage();
  const started = Date.now();
  await page.goto(`${site}${address}`);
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
  const session = await context.newCDPSession(page);
  // Counts the work of the page's thread alone: busy neighbours don't change it much.
  await session.send("Performance.setTimeDomain", { timeDomain: "threadTicks" });
  await session.send("Performance.enable");
  return { page, session, load, close: () => context.close() };
}
