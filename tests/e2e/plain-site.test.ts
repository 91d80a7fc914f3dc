import { type Browser, chromium, type Frame, type Page } from "playwright";
import { type PreviewServer, preview } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { FormPart } from "../stand-ins/contract.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { CHROMIUM } from "../support/chromium.ts";
import { FirstMinutes } from "../support/first-minutes.ts";

let standIns: StandIns;
let server: PreviewServer;
let browser: Browser;
let address: string;

beforeAll(async () => {
  standIns = await startStandIns();
  // Port 0 lets the system pick a free port. Vite refuses a Host header it doesn't know, so the
  // made-up name has to be allowed here.
  const options = { port: 0, host: "127.0.0.1", allowedHosts: ["studio.test"] };
  server = await preview({ build: { outDir: "dist" }, preview: options, logLevel: "error" });
  address = (server.resolvedUrls?.local[0] ?? "").replace("127.0.0.1", "studio.test");
  const args = [...(CHROMIUM.args ?? []), "--host-resolver-rules=MAP studio.test 127.0.0.1"];
  browser = await chromium.launch({ ...CHROMIUM, args });
});
afterAll(async () => {
  // If beforeAll failed halfway, the later handles are still undefined, and the ones that did
  // start must be closed all the same.
  await browser?.close();
  await server?.close();
  await standIns?.close();
});

/** Which part of a mask's width was painted over. */
const paintedWidth = (page: Page, base64: string) =>
  page.evaluate(async (data) => {
    const mask = await createImageBitmap(await (await fetch(`data:image/png;base64,${data}`)).blob());
    // The canvas is one pixel high. Drawing the mask shifted up by half its height puts its middle
    // row there: for a height of 800, row 400.
    const context = new OffscreenCanvas(mask.width, 1).getContext("2d");
    context?.drawImage(mask, 0, -mask.height / 2);
    const row = context?.getImageData(0, 0, mask.width, 1).data ?? [];
    // Pixels are four bytes, RGBA, so index % 4 === 3 picks the alphas, and 0 means painted. 600
    // such pixels in a width of 1200 give 0.5.
    return row.filter((value, index) => index % 4 === 3 && value === 0).length / mask.width;
  }, base64);

test("a site without HTTPS that was updated meanwhile sends references and masks, and two tabs don't write over one another", async () => {
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
  await context.route("**/runtime-config.js", (route) =>
    route.fulfill({ body: `globalThis.__RUNTIME_CONFIG__ = { SERVICE_openai: ${JSON.stringify(standIns.url)} };` }),
  );
  // The route below reads this at each request, so setting it takes effect at once. While it is
  // true, whatever the page hasn't loaded yet from its assets can't be loaded.
  let isUpdated = false;
  await context.route("**/assets/**", (route) => (isUpdated ? route.abort() : route.continue()));
  const page = await context.newPage();
  await page.goto(address);
  expect(await page.evaluate(() => isSecureContext)).toBe(false);
  const user = new FirstMinutes(page);
  await user.speakEnglish();
  await user.enterKey("plain");
  await user.saveKey();
  await page.getByRole("link", { name: "Start Creating" }).click();
  await user.button("Start with Canvas").click();
  await user.button("Add node").waitFor();

  await user.describePicture({ x: 350, y: 250 }, "A quiet bay");
  await user.button("Generate").click();
  await page.locator("[data-node-type=image] img").first().waitFor();
  await page.getByRole("button", { name: "Copy the prompt used to generate this image" }).click();
  await page.getByText("Prompt copied").waitFor();

  const filesOf = async (path: string) => {
    const order = () => standIns.requests.find((request) => request.method === "POST" && request.path === path);
    await expect.poll(order).toBeDefined();
    const sent = (order()?.body ?? []) as FormPart[];
    // Text parts become an empty array and vanish, which leaves the files and narrows the type to
    // them.
    return sent.flatMap((part) => ("filename" in part ? part : []));
  };
  isUpdated = true;
  await user.describeFilm({ x: 900, y: 250 }, "The sun comes up");
  await user.button("Generate").click();
  expect(await filesOf("/v1/videos")).toHaveLength(1);

  isUpdated = false;
  await page.locator("[data-node-type=image]").click();
  await user.button("Paint a mask and edit the selected area").click();
  const editor = page.getByRole("dialog");
  const { x, y, width, height } = (await editor.locator("img").boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
  isUpdated = true;
  // From one quarter to three quarters of the width is exactly half of it. The brush's own width
  // adds to both ends, hence more than 0.5 below.
  await page.mouse.move(x + width / 4, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + (width * 3) / 4, y + height / 2, { steps: 9 });
  await page.mouse.up();
  await editor.getByRole("textbox").fill("A boat");
  await user.button("Edit with AI").click();
  const mask = (await filesOf("/v1/images/edits")).find(({ name }) => name === "mask");
  expect(await paintedWidth(page, mask?.base64 ?? "")).toBeGreaterThan(0.5);
  isUpdated = false;

  const second = await context.newPage();
  // The first one can't answer in time.
  void page.evaluate(() => {
    for (const end = Date.now() + 2000; Date.now() < end; );
  });
  // The evaluation above isn't awaited: by the time it returned, the first tab would be free to
  // answer again.
  await second.goto(page.url());
  await second.getByText("Lumavane is open in another tab").waitFor();
});

test("the browser doesn't save the site as a file, which would end what is being made, whoever has the keyboard", async () => {
  const page = await browser.newPage();
  await page.goto(address);
  await page.getByRole("navigation").waitFor();
  await page.evaluate(() => {
    const frame = Object.assign(document.createElement("iframe"), { name: "written", src: "/plugins/frame.html" });
    frame.setAttribute("sandbox", "allow-scripts");
    // A sandbox without allow-same-origin gives the frame an opaque origin, which no target but
    // "*" can reach.
    frame.addEventListener("load", () => frame.contentWindow?.postMessage("<p>written</p>", "*"), { once: true });
    document.body.append(frame);
  });
  const isRefused = (frame: Frame | null) =>
    frame?.evaluate(() => {
      const save = { keyCode: 83, ctrlKey: true, bubbles: true, cancelable: true } as KeyboardEventInit;
      // dispatchEvent returns false when a listener called preventDefault, so the negation is true
      // when saving was refused.
      return !document.body.dispatchEvent(new KeyboardEvent("keydown", save));
    });
  for (const frame of [() => page.mainFrame(), () => page.frame("written")]) {
    // The frame is looked up anew at each poll. While it is missing the answer is undefined, which
    // isn't true, and the poll goes on.
    await expect.poll(() => isRefused(frame())).toBe(true);
  }
});
