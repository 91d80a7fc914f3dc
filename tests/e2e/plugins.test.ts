/*
 * Plays a small web server that offers plug-ins and a registry, has the program install from it,
 * and watches what the plug-ins can and can't do to the page. The modules are strings of
 * JavaScript, built by two helpers and handed out by path. The first test goes through built-in
 * and foreign plug-ins, then cuts the network and restarts after one of them has hung the page.
 * The second uses the same program, with the key and language set before, for a panorama that has
 * to outlive a restart.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { makePicture } from "../stand-ins/media.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { Program } from "../support/program.ts";
import { storedText } from "../support/stored.ts";

const KEY = "plugins";
/**
 * Gives source text, not an object: it becomes part of a module that the program loads.
 */
const node = (type: string, more: string) =>
  `{ type: "${type}", title: "${type}", defaultSize: { width: 200, height: 120 }, ${more} }`;
/**
 * What is passed as more stands before nodes, so it must end with a comma, as the setup of "hangs"
 * does.
 */
const plugin = (id: string, nodes: string, more = "") =>
  `export default { id: "${id}", name: "${id}", ${more} nodes: [${nodes}] };`;

/** What strangers put on the web. */
const MODULES: Record<string, string> = {
  "/breaks.js": plugin(
    "breaks",
    node("breaks:node", `toolbar() { throw new Error("no tools"); }, Content: () => "still here"`),
  ),
  "/hangs.js": plugin(
    "hangs",
    node("hangs:node", `Content: () => "never"`),
    `setup() { if (globalThis.hang) for (;;); },`,
  ),
  "/asks.js": plugin(
    "asks",
    node(
      "asks:node",
      `Content: ({ ctx }) => LumavaneRuntime.jsx("button", { onClick: async () => {
        const dot = "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
        const { images } = await ctx.ai.generateImage("three boats", { count: 3, references: [dot, "", dot] });
        const noted = await ctx.storage.get("never written");
        const { nodes, receipts } = await ctx.applyOps([{ type: "select_nodes", ids: [ctx.node.id] }]);
        const answers = [noted, nodes.length > 0, receipts[0].status];
        ctx.updateMetadata({ content: [...images.map((one) => one.slice(0, 11)), ...answers.map(String)].join() });
      } }, ctx.node.metadata.content || "ask")`,
    ),
  ),
};

let standIns: StandIns;
let program: Program;
let web: Server;
let origin: string;
/**
 * Read at each request, so setting it makes the server answer everything with 503 from then on.
 */
let isOffline = false;

beforeAll(async () => {
  web = createServer((request, response) => {
    const version = request.url === "/registry.json" ? "1.10.0" : "";
    // The page has another origin than this server, and browsers import a module across origins
    // only with this header.
    response.setHeader("Access-Control-Allow-Origin", "*");
    response.setHeader("Access-Control-Allow-Headers", "*");
    if (isOffline) return response.writeHead(503).end();
    if (version) {
      // The second entry has nothing but an id, so the list must still be read when one of its
      // entries is incomplete.
      return response.end(JSON.stringify({ plugins: [{ id: "asks", entry: "asks.js", version }, { id: "nameless" }] }));
    }
    // A query is cut off before the lookup: "/asks.js?t=1" finds "/asks.js". An unknown path gets
    // an empty answer.
    response.end(MODULES[request.url?.split("?")[0] ?? ""] ?? "");
  }).listen(0, "127.0.0.1");
  // listen returns before the server listens, and address() is null until then, so the port can't
  // be read sooner.
  await vi.waitFor(() => expect(web.address()).toBeTruthy());
  origin = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;
  standIns = await startStandIns();
  program = await Program.start({
    env: { SERVICE_openai: standIns.url, PLUGIN_REGISTRY_URL: `${origin}/registry.json` },
  });
});
afterAll(async () => {
  await program?.dispose();
  await standIns?.close();
  web?.close();
});

const openManager = async (user: FirstMinutes) => {
  await user.button("Add node").click();
  await user.page.getByRole("menuitem", { name: "Node plugins" }).click();
};
const addExtension = async (user: FirstMinutes, name: string) => {
  await user.button("Extension nodes").click();
  await user.page.getByRole("menuitem", { name }).click();
};
/**
 * The type stands in quotes because it holds a colon, as in "html:render".
 */
const bodyOf = (page: Page, type: string) => page.locator(`[data-node-type="${type}"] .node-content`);

test("plug-ins bring nodes, cost at most their own, and start without a network", { timeout: 180_000 }, async () => {
  const user = new FirstMinutes(await program.page());
  const { page } = user;
  await user.speakEnglish();
  await user.enterKey(KEY);
  await user.saveKey();
  await user.createCanvas();

  await openManager(user);
  await page.getByRole("tab", { name: "Local" }).click();
  await page.getByRole("switch", { name: "HTML 节点" }).click();
  await page.getByRole("switch", { name: "Markdown 节点" }).click();
  await page.getByRole("tab", { name: "Third-party" }).click();
  await page.getByRole("searchbox").fill(origin);
  await page.keyboard.press("Escape");
  await openManager(user);
  await page.getByRole("tab", { name: "Third-party" }).click();
  // What was typed has to be there still after the manager was closed and opened again.
  expect(await page.getByRole("searchbox").inputValue()).toBe(origin);
  for (const name of ["breaks", "hangs", "asks"]) {
    await page.getByRole("searchbox").fill(`${origin}/${name}.js`);
    await user.button("Install").click();
    await page.getByRole("switch", { name }).waitFor();
  }
  await page.keyboard.press("Escape");

  await addExtension(user, "HTML");
  await page.getByRole("button", { name: "编辑 HTML 源码" }).click();
  // The script in the preview tries to take the keyboard from the page.
  const grab = `const field = document.body.appendChild(document.createElement("input")); focus(); field.focus()`;
  await page.keyboard.insertText(`read:{{ input }}<script>document.body.append(typeof lumavane); ${grab}</script>`);
  await page.getByRole("button", { name: "预览渲染结果" }).click();
  const frame = page.frameLocator("iframe[title=html-preview]");
  // Nothing is connected, so the input leaves no text after "read:". The word "undefined" is the
  // type of lumavane within the frame: the program's own object can't be reached from there.
  await expect.poll(() => frame.locator("body").innerText()).toBe("read:undefined");
  // When a frame has the focus, the page around it names the IFRAME as its active element.
  expect(await page.evaluate(() => document.activeElement?.tagName)).not.toBe("IFRAME");

  await addExtension(user, "Markdown");
  await page.getByRole("button", { name: "编辑 Markdown 源码" }).click();
  // Whichever of the two ran would leave "ran" on window, which is looked for once the title is
  // drawn.
  await page.keyboard.insertText('# Title\n<img src=x onerror="window.ran = 1"><script>window.ran = 2</script>');
  // It would hide all that is pressed below.
  await page.keyboard.insertText("\n\n<p><style>button { display: none !important }</style></p>");
  await page.getByRole("button", { name: "预览渲染结果" }).click();
  await expect.poll(() => bodyOf(page, "markdown:doc").locator("h1").innerText()).toBe("Title");
  expect(await page.evaluate(() => "ran" in window)).toBe(false);

  // Its toolbar fails while the canvas draws.
  await addExtension(user, "breaks:node");
  await expect.poll(() => bodyOf(page, "breaks:node").innerText()).toBe("still here");

  await addExtension(user, "asks:node");
  // The event goes straight to the button, even if another node lies over it.
  await bodyOf(page, "asks:node").getByRole("button").dispatchEvent("click");
  // Three pictures cut to 11 characters each, then null for a key never written, true for a canvas
  // with nodes, and the receipt of the selection.
  await expect
    .poll(() => bodyOf(page, "asks:node").innerText())
    .toBe("data:image/,data:image/,data:image/,null,true,applied");
  const edits = standIns.requests.filter(({ path }) => path === "/v1/images/edits");
  // Three pictures were asked for in one call, and one request has to do for them.
  expect(edits).toHaveLength(1);
  // Of the three references the empty one is dropped, and the others are numbered without a gap, 0
  // and 1.
  expect(JSON.stringify(edits[0]?.body)).toMatch(/"ref-0\.jpg".*"ref-1\.jpg"/);

  await openManager(user);
  // The installed module names no version, which shows as 0.0.0, while the registry offers 1.10.0.
  await page.getByText("v0.0.0 → 1.10.0").waitFor();
  await page.getByRole("tab", { name: "Local" }).click();
  await page.getByRole("switch", { name: "HTML 节点" }).click();
  // Switching a plug-in off leaves its node in place with its text, so switching it on again below
  // brings back the same content.
  await expect.poll(() => bodyOf(page, "html:render").innerText()).toContain("Plugin missing");
  await page.getByRole("switch", { name: "HTML 节点" }).click();
  await expect.poll(() => frame.locator("body").innerText()).toBe("read:undefined");
  await page.keyboard.press("Escape");

  // The next start meets a plug-in that never ends, and no network.
  isOffline = true;
  const canvas = page.url();
  // Init scripts run before the page's own at each load. "hangs" could be installed because the
  // flag was unset then; from now on its setup loops forever.
  await page.addInitScript(() => Object.assign(globalThis, { hang: true }));
  // This reload can't finish, so it isn't awaited, and its failure when the program is killed is
  // swallowed.
  void page.reload().catch(() => undefined);
  // A page that still answers gives 1. A stuck one lets the timer win after two seconds, which
  // hands over its third argument, 0.
  await expect
    .poll(async () => Promise.race([page.evaluate(() => 1), new Promise((late) => setTimeout(late, 2_000, 0))]))
    .toBe(0);
  await program.kill();
  const again = await program.restart();
  await again.getByText("The program stopped while “hangs” was starting", { exact: false }).waitFor();
  await again.goto(canvas);
  // The server still answers 503, so the plug-in's code must come from what the program kept.
  await expect.poll(() => bodyOf(again, "breaks:node").innerText()).toBe("still here");
});

test("a panorama is made in its own node and is there after a restart", { timeout: 120_000 }, async () => {
  const user = new FirstMinutes(await program.page());
  const { page } = user;
  await page.getByRole("link", { name: "Projects" }).click();
  await user.createCanvas();
  await openManager(user);
  await page.getByRole("tab", { name: "Local" }).click();
  await page.getByRole("switch", { name: "3D 全景节点" }).click();
  await page.keyboard.press("Escape");
  await addExtension(user, "3D 全景");
  await page.getByRole("textbox", { name: "Describe the image you want to generate" }).fill("a bay at dawn");
  await user.button("Generate").click();

  // Takes the page as an argument, since it is asked before and after the restart. Its
  // expectations throw, and vi.waitFor tries again until they hold. A single request both times
  // means that nothing was ordered anew.
  const isMade = async (shown: Page) => {
    const requests = standIns.requests.filter(({ path }) => path === "/v1/images/generations");
    expect(requests).toHaveLength(1);
    expect(JSON.stringify(requests[0]?.body)).toMatch(/A seamless 360-degree .* Scene: a bay at dawn/);
    // The picture belongs into the panorama's node; a second node beside it would be a failure.
    expect(await shown.locator("[data-node-type]").count()).toBe(1);
    // Without a graphics card the viewer has the picture, but nothing to draw it with.
    expect(await bodyOf(shown, "panorama:viewer").innerText()).toMatch(/^(|全景图读取失败.*)$/);
  };
  await vi.waitFor(() => isMade(page), 30_000);
  const canvas = page.url();
  const again = await program.restart();
  await again.goto(canvas);
  await vi.waitFor(() => isMade(again), 30_000);

  // A picture of the user's own lies beside the canvas, not in its text.
  await again.locator("[data-node-type]").click();
  await again.getByRole("button", { name: "清空当前全景图,重新上传" }).click();
  // Waiting starts before the click, or the event could pass unnoticed.
  const choosing = again.waitForEvent("filechooser");
  await again.getByRole("button", { name: "上传全景图" }).click();
  await (await choosing).setFiles({ name: "Bay.png", mimeType: "image/png", buffer: makePicture("a bay", 200, 100) });
  // The stored text names a file after the uploaded one, "Bay.png", and refers to it by path.
  await expect.poll(() => storedText(again)).toMatch(/"relativePath":"[^"]*Bay--/);
});
