/*
 * Runs one scenario against two hosts, the desktop program and the built web site: a pasted
 * picture has to survive deletion, undo and a restart, and merely viewing it must leave the stored
 * projects unchanged. `startProgram` and `startSite` hide the differences behind `Host`, so the
 * test only navigates, restarts and disposes. After a restart it goes on with the page that
 * `restart` returns.
 */
import { chromium, type Page } from "playwright";
import { preview } from "vite";
import { expect, test } from "vitest";
import { CHROMIUM } from "../support/chromium.ts";
import { Program } from "../support/program.ts";
import { storedProjects, storedText } from "../support/stored.ts";

interface Host {
  /**
   * The page of the first start only.
   */
  page: Page;
  /** In the program the route lives in the fragment, on the web site in the path. */
  go(path: string): Promise<unknown>;
  /** Gives the page of the next start. */
  restart(): Promise<Page>;
  dispose(): Promise<unknown>;
}

async function startProgram(): Promise<Host> {
  const program = await Program.start();
  return {
    page: await program.page(),
    // Asks for the page each time, so that it also works after a restart.
    go: async (path) =>
      (await program.page()).evaluate((hash) => {
        location.hash = hash;
      }, path),
    restart: () => program.restart(),
    dispose: () => program.dispose(),
  };
}

async function startSite(): Promise<Host> {
  // Serves what was built into "dist", so the build has to come first. Port 0 lets the system
  // choose a free one.
  const server = await preview({
    build: { outDir: "dist" },
    preview: { port: 0, host: "127.0.0.1" },
    logLevel: "error",
  });
  const browser = await chromium.launch(CHROMIUM);
  const page = await browser.newPage();
  const address = server.resolvedUrls?.local[0] ?? "";
  await page.goto(address);
  return {
    page,
    go: (path) => page.goto(new URL(path, address).href),
    // Loads the site again in the same browser page, so its storage is kept.
    async restart() {
      await page.goto(address);
      return page;
    },
    async dispose() {
      await browser.close();
      await server.close();
    },
  };
}

/**
 * Dispatches a paste event with a 2000 × 1000 picture, so the system's clipboard isn't touched.
 */
const pastePicture = (page: Page) =>
  page.evaluate(async () => {
    const picture = new OffscreenCanvas(2000, 1000);
    picture.getContext("2d")?.fillRect(0, 0, 2000, 1000);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await picture.convertToBlob()], "image.png", { type: "image/png" }));
    document.body.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });

test.each([
  ["the program", startProgram],
  ["the web site", startSite],
])(
  "%s: a pasted picture outlives deleting, undo and a restart, and looking at it changes nothing",
  async (_, start) => {
    const host = await start();
    try {
      const { page, go } = host;
      // The language is read at the start, hence the reload. The names searched for below are
      // English.
      await page.evaluate(() => localStorage.setItem("lumavane:locale", "en-US"));
      await page.reload();
      await go("/projects?mode=new");
      await page.getByRole("button", { name: "Add node" }).waitFor();
      await pastePicture(page);
      await page.getByText("Added image from clipboard").waitFor();
      const frame = page.locator("[data-node-type=image]");
      const { width = 0, height = 0 } = (await frame.boundingBox()) ?? {};
      // 2000 × 1000 scaled down to a width of 640 gives a height of 320.
      expect([width, height].map(Math.round)).toEqual([640, 320]);
      // One number for each canvas, so [1] also means that there is just one canvas in all
      // projects.
      const nodes = async () =>
        (await storedProjects(page)).flatMap(({ canvases }) => canvases.map((one) => one.nodes.length));
      await expect.poll(nodes).toEqual([1]);

      await page.keyboard.press("Delete");
      await expect.poll(nodes).toEqual([0]);
      await page.keyboard.press("Control+z");
      await expect.poll(nodes).toEqual([1]);

      const again = await host.restart();
      const complaints: string[] = [];
      // Listens before the canvas is opened, so that errors while it loads are caught too.
      again.on("console", (message) => message.type() === "error" && complaints.push(message.text()));
      const before = await storedText(again);
      const [project] = await storedProjects(again);
      await host.go(`/canvas/${project?.id}/${project?.canvases[0]?.id}`);
      const shown = again.locator("[data-node-type=image] img");
      // A width above zero shows that the picture's data was loaded, not just that its element is
      // there.
      await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
      await host.go("/projects");
      await again.getByRole("heading", { name: "Projects" }).waitFor();
      // Longer than the store holds a write back.
      await again.waitForTimeout(1500);
      expect(await storedText(again)).toBe(before);
      expect(complaints).toEqual([]);
    } finally {
      await host.dispose();
    }
  },
);
