/*
 * Kills a browser while a page is saving its project store, starts it again on the same profile
 * and compares what the store has read back. The folder holds that profile for the whole run, so
 * the second test starts with the canvas that the first one left. open() starts the browser and
 * loads the page, readStore waits for the store to be read, and a kill has to come before the next
 * open(), since one profile serves one browser at a time.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { CanvasPatch } from "../../web/src/project/store/project-store.ts";
import type { CanvasNode } from "../../web/src/types/canvas.ts";
import { type KillableBrowser, startKillableBrowser } from "../support/killable-browser.ts";
import { serveStorePage } from "../support/store-page.ts";

/** How often the browser is killed; a long run sets more. */
const KILLS = Number(process.env.KILLS ?? 5);

let folder: string;
let site: Awaited<ReturnType<typeof serveStorePage>>;
let browser: KillableBrowser;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "lumavane-kept-"));
  site = await serveStorePage(folder);
});
// The next one needs the profile.
afterEach(() => browser?.kill());
// The site is closed before its folder goes. Files of a browser just killed may still be in use
// for a moment, so the removal is tried again up to 20 times.
afterAll(async () => {
  await site.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
});

/**
 * Replaces the shared browser, so afterEach kills the latest one. An earlier browser must be dead
 * by then.
 */
async function open(): Promise<Page> {
  browser = await startKillableBrowser(join(folder, "profile"));
  return site.open(browser.page);
}

/**
 * Before hydration the store may look empty although the disk holds projects, so nothing is read
 * until then. With no project yet, canvas is undefined.
 */
const readStore = async (page: Page) => {
  await page.waitForFunction(() => window.projectStore?.hydrated);
  return page.evaluate(() => {
    const { hydrationStatus: status, projects } = window.projectStore;
    return { status, canvas: projects[0]?.canvases[0] };
  });
};

/**
 * The content makes each node large: 200,000 characters of three bytes are 600 kB in UTF-8, so
 * saving three nodes moves about 1.8 MB.
 */
const nodeAt = (id: string, x: number) => ({
  id,
  type: "text",
  title: id,
  position: { x, y: 0 },
  width: 100,
  height: 100,
  metadata: { content: "文".repeat(200_000) },
});

test("nodes, connections and view are there after a kill and after a reload within the write delay", async () => {
  let page = await open();
  await readStore(page);
  const nodes = ["a", "b", "c"].map((id, index) => nodeAt(id, index * 200));
  const connections = [
    { id: "ab", fromNodeId: "a", toNodeId: "b" },
    { id: "bc", fromNodeId: "b", toNodeId: "c" },
  ];
  // As text: the type of a canvas is too deep for the one of an argument.
  const change = (patch: CanvasPatch) =>
    page.evaluate((text) => {
      const store = window.projectStore;
      const [project] = store.projects;
      const place = { projectId: project?.id ?? "", canvasId: project?.canvases[0]?.id ?? "" };
      // The first call finds no project and uses the ids of the one it creates. Later calls change
      // that same canvas.
      const { projectId, canvasId } = project ? place : store.createProject("Film");
      store.updateCanvas(projectId, canvasId, JSON.parse(text));
    }, JSON.stringify(patch));
  await change({ nodes, connections, viewport: { x: 5, y: 6, k: 0.5 } });
  // Runs in the page and looks for the zoom in the stored text. Waiting for it puts the kill after
  // the write, not before it.
  const isWritten = async () => (await window.appState.get("lumavane:canvas_store"))?.includes('"k":0.5');
  await expect.poll(() => page.evaluate(isWritten)).toBe(true);
  await browser.kill();
  page = await open();
  const kept = { nodes, connections, viewport: { x: 5, y: 6, k: 0.5 } };
  expect(await readStore(page)).toMatchObject({ status: "success", canvas: kept });

  // Here nothing waits for the write: the reload follows at once, so the change to two nodes has
  // to survive the page's own unloading.
  await change({ nodes: nodes.slice(1) });
  await page.reload();
  expect(await readStore(page)).toMatchObject({ status: "success", canvas: { nodes: nodes.slice(1) } });
}, 180_000);

test(
  `killed ${KILLS} times while saving, it always opens with all that was reported as kept`,
  async () => {
    let kept = 0;
    // The last round only opens and checks. With 5 kills the browser is opened six times, and the
    // return comes before a sixth kill.
    for (let kills = 0; ; kills += 1) {
      const page = await open();
      const { status, canvas } = await readStore(page);
      expect(status).toBe("success");
      // More nodes than reported are fine, as a kill can fall between the write and its report.
      // After a report of 12, finding 13 passes and finding 11 fails.
      expect(canvas?.nodes.length ?? 0).toBeGreaterThanOrEqual(kept);
      if (kills === KILLS) return;
      page.on("console", (message) => {
        // Messages that are no number give NaN and count as 0. The maximum keeps a late or smaller
        // number from lowering the mark.
        kept = Math.max(kept, Number(message.text()) || 0);
      });
      // Saves as fast as it can: edits of the user and results of tasks in turn.
      await page.evaluate(() => {
        const [project] = window.projectStore.projects;
        if (!project) window.projectStore.createProject("Film");
        const { id: projectId = "", canvases = [] } = window.projectStore.projects[0] ?? {};
        const canvasId = canvases[0]?.id ?? "";
        const add = (nodes: CanvasNode[]): CanvasNode[] => {
          const frame = { title: "", position: { x: 0, y: 0 }, width: 1, height: 1, metadata: {} };
          return [...nodes, { id: `n${nodes.length}`, type: "text", ...frame }];
        };
        // The count is logged only after flush has resolved, so each number stands for nodes that
        // the store has declared kept. Logging earlier would make the test demand too much.
        const save = async () => {
          for (;;) {
            await window.projectStore.transactCanvasNodes(projectId, canvasId, add);
            window.projectStore.updateCanvasNodes(projectId, canvasId, add);
            await window.projectStore.flush();
            console.log(window.projectStore.findCanvas(canvasId)?.canvas.nodes.length);
          }
        };
        // The loop has no end, so it isn't awaited: evaluate has to return for the test to reach
        // the kill.
        void save();
      });
      // A random wait of 50 to 450 ms lets the kills hit different moments of a save.
      await pause(50 + Math.random() * 400);
      await browser.kill();
    }
  },
  KILLS * 20_000,
);
