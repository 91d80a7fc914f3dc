import { type Browser, chromium, type Frame } from "playwright";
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
  const options = { port: 0, host: "127.0.0.1", allowedHosts: ["studio.test"] };
  server = await preview({ build: { outDir: "dist" }, preview: options, logLevel: "error" });
  address = (server.resolvedUrls?.local[0] ?? "").replace("127.0.0.1", "studio.test");
  const args = [...(CHROMIUM.args ?? []), "--host-resolver-rules=MAP studio.test 127.0.0.1"];
  browser = await chromium.launch({ ...CHROMIUM, args });
});
afterAll(async () => {
  await browser?.close();
  await server?.close();
  await standIns?.close();
});

test("a site without HTTPS sends references and copies texts, and two tabs don't write over one another", async () => {
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
  await context.route("**/runtime-config.js", (route) =>
    route.fulfill({ body: `globalThis.__RUNTIME_CONFIG__ = { SERVICE_openai: ${JSON.stringify(standIns.url)} };` }),
  );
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

  await user.describeFilm({ x: 900, y: 250 }, "The sun comes up");
  await user.button("Generate").click();
  const orders = () => standIns.requests.filter(({ method, path }) => method === "POST" && path === "/v1/videos");
  await expect.poll(() => orders().length).toBe(1);
  const sent = (orders().at(0)?.body ?? []) as FormPart[];
  expect(sent.filter((part) => "filename" in part)).toHaveLength(1);

  const second = await context.newPage();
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
    frame.addEventListener("load", () => frame.contentWindow?.postMessage("<p>written</p>", "*"), { once: true });
    document.body.append(frame);
  });
  const isRefused = (frame: Frame | null) =>
    frame?.evaluate(() => {
      const save = { keyCode: 83, ctrlKey: true, bubbles: true, cancelable: true } as KeyboardEventInit;
      return !document.body.dispatchEvent(new KeyboardEvent("keydown", save));
    });
  for (const frame of [() => page.mainFrame(), () => page.frame("written")]) {
    await expect.poll(() => isRefused(frame())).toBe(true);
  }
});
