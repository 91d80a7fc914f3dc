import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { StandInReply } from "../stand-ins/contract.ts";
import { makePicture } from "../stand-ins/media.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { Program } from "../support/program.ts";

let standIns: StandIns;
let program: Program;
let page: Page;
/** Where a service tells what its models take. */
let catalogue: string;
/**
 * Exact names matter here: without them "Delete" would also match "Delete model", and "Text" would
 * match "Generate text". The page is looked up at each call, so this works although it is assigned
 * later.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const asked = (key: string) => standIns.requests.filter((request) => request.key === key);

beforeAll(async () => {
  standIns = await startStandIns();
  // The same server under another host name, which makes it another origin for the browser. The
  // last test needs this to tell an address named in the environment from one that isn't.
  catalogue = standIns.url.replace("127.0.0.1", "catalogue.localhost");
  program = await Program.start({
    env: {
      SERVICE_openai: standIns.url,
      "SERVICE_fal-catalog": "http://127.0.0.1:9",
      "SERVICE_hiapi-catalog": catalogue,
      // As on machines with little memory.
      BROWSER_FLAGS: "--disable-features=IsolateSandboxedIframes",
    },
  });
  page = await program.page();
  // The buttons are found by their English names, so the language is stored first and the page
  // then starts anew with it.
  await page.evaluate(() => localStorage.setItem("lumavane:locale", "en-US"));
  await page.reload();
});
// If the start fails halfway, these are still undefined in spite of their types; the question
// marks keep that first error from being followed by another.
afterAll(async () => {
  await program?.dispose();
  await standIns?.close();
});

/**
 * Returns once the dialog can be used. The timeout set here stays on the page for the steps that
 * follow, outside the settings too.
 */
async function openSettings() {
  page.setDefaultTimeout(15_000);
  await button("Settings").click();
  await page.getByRole("menuitem", { name: "Models & API" }).click();
  await button("Add provider").waitFor();
}

/** A configuration node that is given the text. */
async function openConfigurationOf(text: string) {
  // A change of the hash alone loads no new document, so what the page holds in memory, such as
  // settings just saved, stays in use.
  await page.evaluate(() => {
    location.hash = "#/projects";
  });
  await button("New project").first().click();
  await button("Create").click();
  await button("Add node").click();
  await page.getByRole("menuitem", { name: "Text", exact: true }).click();
  // The keyboard types into whatever has the focus, so the double-click has to open the text for
  // editing first.
  await page.getByText("Double-click to edit text").dblclick();
  await page.keyboard.type(text);
  await page.keyboard.press("Escape");
  await button("Generate image from text").click();
  await button("Compose prompt").waitFor();
}

test("a provider is added with its key, and answers from then on", async () => {
  await openSettings();
  await button("Add provider").click();
  await page.getByRole("menuitem", { name: "Custom provider" }).click();
  // The number is 2 because one provider is there from the start.
  expect(await page.getByLabel("Provider name").inputValue()).toBe("Provider 2");
  // The address of a new provider is the one that the environment names.
  expect(await page.getByLabel("API endpoint").inputValue()).toBe(standIns.url);
  await page.getByLabel("API Key").fill("mine");
  await button("Select models").click();
  await button("Fetch model list").click();
  await page.getByText("Fetched 4 models").waitFor();
  await button("Select all in this list").click();
  await button("Confirm").click();
  await button("Save").click();

  // With the first provider go the models that were the default ones.
  await button("Delete").first().click();
  await button("Close").click();
  await openConfigurationOf("Hi");
  await button("Text").click();
  await button("Generate text").click();
  await page.getByText("You asked: Hi").waitFor();
  // The whole list is compared: one request for the models and one for the text. A second fetch or
  // a repeated order with this key would fail here.
  expect(asked("mine").map(({ method, path }) => `${method} ${path}`)).toEqual([
    "GET /v1/models",
    "POST /v1/responses",
  ]);
  expect(asked("mine")[1]?.body).toEqual({
    model: "gpt-5.5",
    input: [{ role: "user", content: "Hi" }],
    stream: true,
  });
});

// Goes on from the test before, which left one provider with four models. One "Edit" button is
// therefore on the page, and three models remain after the deletion.
test("a deleted model stays deleted when the settings are read again", async () => {
  await openSettings();
  await button("Edit").click();
  await button("Delete model").first().click();
  await button("Save").click();
  // Gives null when nothing is stored, which the comparison below then refuses.
  const stored = () => page.evaluate(() => JSON.parse(localStorage.getItem("lumavane:ai_config_store") ?? "null"));
  const before = await stored();
  expect(before).toEqual({ state: { config: expect.anything(), webdav: expect.anything() }, version: 0 });
  await page.reload();
  await openSettings();
  await page.getByText("OpenAI · 3 models").waitFor();
  // Compares the names and details, not just the number: a start that put the deleted model back
  // and dropped another would still show three.
  expect((await stored()).state.config.models).toEqual(before.state.config.models);
  await button("Close").click();
});

test("without fal's catalogue its built-in endpoints are offered", async () => {
  await openSettings();
  await button("Add provider").click();
  await page.getByRole("menuitem", { name: "fal" }).click();
  await button("Select models").click();
  await button("Search").click();
  await page.getByText("Showing 36 reviewed built-in endpoints").waitFor();
  // The boxes are counted on the whole page, so a checkbox elsewhere would break this as surely as
  // an endpoint too few.
  expect(await page.getByRole("checkbox").count()).toBe(36);
  await button("Confirm").click();
  await button("Save").click();
  await button("Close").click();
});

test("a script out of a settings file makes the picture, in place of a request", async () => {
  await openSettings();
  const picture = makePicture("script");
  // Base64 has no quotes or backslashes, so the picture can stand inside the script's string as it
  // is.
  const script = `const prompt2 = prompt; return [{ b64_json: "${picture.toString("base64")}" }]`;
  // The channel has no address. Its id and the model's name together give "own::own", by which the
  // file chooses the image model.
  const channels = [{ id: "own", apiKey: "script", models: [{ name: "own", capability: "image", script }] }];
  const file = {
    app: "lumavane",
    version: 1,
    config: { channels, imageModel: "own::own", canvasImageCount: "1" },
    webdav: {},
  };
  const buffer = Buffer.from(JSON.stringify(file));
  // The file is handed straight to the input, so no file chooser of the system opens.
  await page
    .getByRole("dialog")
    .locator("input[type=file]")
    .setInputFiles({ name: "a.json", mimeType: "application/json", buffer });
  // The key that was entered before isn't in the file.
  await page.getByRole("alertdialog").getByRole("button", { name: "Import settings" }).click();
  await page.getByText("Settings and preferences imported").waitFor();
  await button("Close").click();

  // Counted after the import, so that just the making of the picture is measured. The count takes
  // in requests with whatever key, or none.
  const before = standIns.requests.length;
  await openConfigurationOf("a cat");
  await page.getByRole("button", { name: /^Generate \d/ }).click();
  const folder = join(program.home, "lumavane-workspace");
  const pictures = async () =>
    (await readdir(folder, { recursive: true }))
      .filter((name) => name.endsWith(".png"))
      .map((name) => join(folder, name));
  // The tests before this one made no picture, so the single file in the workspace is the
  // script's.
  await expect.poll(pictures).toHaveLength(1);
  expect(await readFile((await pictures())[0] ?? "")).toEqual(picture);
  expect(standIns.requests.length).toBe(before);
});

/** Shown as the HTML plug-in shows what a user, or a model, has written; gives the first message that it sends. */
const hearFromFrame = (html: string) =>
  new Promise<string>((resolve) => {
    // Playwright sends this function to the page as text. It can use its argument and the page's
    // globals, but nothing else from this module.
    const frame = document.createElement("iframe");
    frame.src = "/plugins/frame.html";
    // Scripts may run, but without "allow-same-origin" the frame has an origin of its own that
    // equals no other.
    frame.setAttribute("sandbox", "allow-scripts");
    // Sent after loading, when the frame's own script can be listening. An opaque origin can't be
    // named as a target, hence the star.
    frame.addEventListener("load", () => frame.contentWindow?.postMessage(html, "*"), { once: true });
    addEventListener("message", ({ source, data }) => {
      // Messages from other windows are passed over. The comparison must come before the removal,
      // since a removed frame has no content window.
      if (source !== frame.contentWindow) return;
      frame.remove();
      resolve(String(data));
    });
    document.body.append(frame);
  });

test("F5 loads nothing anew from a frame that shares the page's process, though what it shows keeps all keys", async () => {
  // Key code 116 is F5. dispatchEvent gives false when a listener has cancelled the event, so
  // "refused" is sent just in that case.
  const press = `dispatchEvent(new KeyboardEvent("keydown", { keyCode: 116, cancelable: true }))`;
  // Listens on the window in the capture phase and stops listeners that were added there later. A
  // refusal can still come from one that was there earlier.
  const greedy = `addEventListener("keydown", (event) => event.stopImmediatePropagation(), true)`;
  const html = `<script>${greedy}; setInterval(() => ${press} || parent.postMessage("refused", "*"), 50)</script>`;
  expect(await page.evaluate(hearFromFrame, html)).toBe("refused");
});

test("a provider that lets in no pages answers the page alone, from its address on until the page is loaded anew", async () => {
  const address = `${standIns.url.replace("127.0.0.1", "localhost")}/closed`;
  // Gives the status as a number, or the error as text when the browser lets nothing through. The
  // authorization header makes the browser ask the other origin for leave with a preflight first.
  const read = (url = `${address}/v1/models`) => {
    const ask = (where: string) => fetch(where, { headers: { authorization: "Bearer closed" } });
    return page.evaluate(`(${ask})("${url}").then(({ status }) => status, String)`);
  };
  // Sent from the test, not from the page, so the browser's rules for other origins don't touch
  // it. It sets the reply to one request with the key "closed"; the ones after it are answered as
  // usual.
  const answerNext = (reply: StandInReply) =>
    fetch(`${standIns.url}/__next`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ key: "closed", reply }),
    });
  // Before the provider is entered its address is closed to the page, while the catalogue's
  // address, named in the environment, is open with the same path.
  expect(await read()).toContain("Failed to fetch");
  expect(await read(`${catalogue}/closed/v1/models`)).toBe(200);

  await openSettings();
  await button("Add provider").click();
  await page.getByRole("menuitem", { name: "Custom provider" }).click();
  await page.getByLabel("API endpoint").fill(address);
  await page.getByLabel("API Key").fill("closed");
  await button("Select models").click();
  await button("Fetch model list").click();
  // The provider isn't saved yet at this point: its address has to work as soon as it is entered,
  // or no models could be chosen.
  await page.getByText("Fetched 4 models").waitFor();
  await button("Confirm").click();
  await button("Save").click();
  await expect.poll(() => read()).toBe(200);

  // Gateways have codes of their own, and lead to where a film lies.
  await answerNext({ status: 524 });
  expect(await read()).toBe(524);
  const elsewhere = `${address.replace("localhost", "films.localhost")}/media/film.mp4`;
  await answerNext({ status: 302, headers: { location: elsewhere } });
  expect(await read()).toBe(200);
  // The page gets the film when the provider leads it there, yet not when it asks that host by
  // itself. Leave belongs to the redirect and not to the host.
  expect(await read(elsewhere)).toContain("Failed to fetch");

  // Frames show what strangers have written, and ask from the page's own process here.
  const ask = `fetch("${address}/v1/models", { headers: { authorization: "Bearer closed" } })`;
  const tell = `.then(({ status }) => status, String).then((answer) => parent.postMessage(answer, "*"))`;
  const readInFrame = () => page.evaluate(hearFromFrame, `<script>${ask}${tell}</script>`);
  expect(await readInFrame()).toContain("Failed to fetch");
  await answerNext({ status: 302, headers: { location: elsewhere } });
  expect(await readInFrame()).toContain("Failed to fetch");
  expect(await read()).toBe(200);

  // A picture that it is just making has been paid for.
  await button("Delete").nth(1).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await page.getByText("/closed").waitFor({ state: "detached" });
  expect(await read()).toBe(200);
  // Loading anew ends the leave, as the deleted provider is no longer among the stored ones.
  await page.reload();
  await expect.poll(() => read()).toContain("Failed to fetch");
});
