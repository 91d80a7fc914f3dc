import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { FormPart } from "../stand-ins/contract.ts";
import { makePicture } from "../stand-ins/media.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { Program } from "../support/program.ts";

let standIns: StandIns;
let program: Program;
let user: FirstMinutes;
let page: Page;
let library: string;

beforeAll(async () => {
  standIns = await startStandIns();
  program = await Program.start({ env: { SERVICE_openai: standIns.url } });
  library = join(program.home, "lumavane-workspace/library");
  page = await program.page();
  user = new FirstMinutes(page);
  await user.speakEnglish();
  await user.enterKey("resources");
  await user.saveKey();
  await user.createCanvas();
  // With a second canvas, the archive test can tell an export of one canvas from an export of
  // several.
  await user.createCanvas();
});
afterAll(async () => {
  // Start-up may have failed halfway and left either variable unset. The optional calls keep a
  // second error from covering the first.
  await program?.dispose();
  await standIns?.close();
});

const tab = (name: string) => page.getByRole("tab", { name, exact: true });
const tile = (title: string) => page.getByRole("tabpanel", { name: "Assets" }).locator("li").filter({ hasText: title });

/** Puts values into the page's database, each under its store and key. */
const store = (values: [store: string, key: string, value: string | number][]) =>
  page.evaluate(async (all) => {
    const database = await new Promise<IDBDatabase>((resolve) => {
      // No version is given, so the database opens as the page made it. The stores must exist by
      // then, since a transaction on an unknown store throws.
      const opening = indexedDB.open("lumavane");
      opening.onsuccess = () => resolve(opening.result);
    });
    // Arguments reach the page as serialized data, so a picture travels as its size and the blob
    // is built here.
    for (const [name, key, value] of all) {
      const transaction = database.transaction(name, "readwrite", { durability: "strict" });
      // A number stands for a picture of that many bytes.
      const kept = typeof value === "number" ? new Blob([new Uint8Array(value)], { type: "image/png" }) : value;
      transaction.objectStore(name).put(kept, key);
      // put() only queues the write. Waiting for the transaction to complete makes sure that a
      // reload right afterwards finds the value.
      await new Promise((resolve) => {
        transaction.oncomplete = resolve;
      });
    }
    // A connection left open could block a later upgrade of the same database.
    database.close();
  }, values);

async function choose(open: () => Promise<void>, files: [name: string, buffer: Buffer][]): Promise<void> {
  // Listening starts before open() clicks, or the event could pass unheard. The other order would
  // wait for a chooser that has already come.
  const [chooser] = await Promise.all([page.waitForEvent("filechooser"), open()]);
  await chooser.setFiles(files.map(([name, buffer]) => ({ name, mimeType: "image/png", buffer })));
}

test("a saved picture outlives a restart, is mentioned by its name, sent, and follows its file", async () => {
  await user.button("Canvas resources").click();
  await tab("Assets").click();
  await choose(() => user.button("Add").click(), [["Logo.png", makePicture("a logo", 300, 200)]]);
  await tile("Logo.png").locator("img").waitFor();

  // The hash tells which canvas is open. The restarted program comes with another page, so the
  // place is carried over by hand.
  const place = await page.evaluate(() => location.hash);
  page = await program.restart();
  user = new FirstMinutes(page);
  await page.evaluate((hash) => {
    location.hash = hash;
  }, place);
  await tab("Assets").click();
  const picture = tile("Logo.png").locator("img");
  await picture.waitFor();

  // Only the start of the name is typed. Enter has to wait for the suggestion, because that is
  // what the key accepts.
  await user.describePicture({ x: 300, y: 260 }, "A flag with @Log");
  await page.getByRole("button", { name: "Logo.png" }).first().waitFor();
  await page.keyboard.press("Enter");
  await page.locator("[data-asset-id]").filter({ hasText: "Logo.png" }).waitFor();
  await user.button("Generate").click();
  const edits = () => standIns.requests.filter(({ path }) => path === "/v1/images/edits");
  await expect.poll(() => edits().length).toBeGreaterThan(0);
  const parts = edits()[0]?.body as FormPart[];
  // Each file part yields whether it is larger than 1000 bytes, and plain fields yield nothing. So
  // [true] means exactly one file with content: two would give [true, true], a tiny one [false].
  expect(parts.flatMap((part) => ("size" in part ? part.size > 1000 : []))).toEqual([true]);

  const before = await picture.getAttribute("src");
  const [file = ""] = await readdir(join(library, "images"));
  // The file is overwritten behind the program's back. A new src on the tile shows that the page
  // took notice without a reload.
  await writeFile(join(library, "images", file), makePicture("another logo", 300, 200));
  await expect.poll(() => picture.getAttribute("src")).not.toBe(before);
});

test("the list that older versions kept in the page becomes files, once", async () => {
  const manifest = join(library, ".lumavane/assets.json");
  const { legacyMigratedAt: _, ...fresh } = JSON.parse(await readFile(manifest, "utf8"));
  // Nothing is stored under image:lost, so one picture and one text can be moved and one picture
  // can't. That makes the migrated 2 and missing 1 expected below.
  const assets = [
    { id: "old-picture", kind: "image", title: "Old", data: { storageKey: "image:old" } },
    { id: "old-text", kind: "text", title: "Notes", data: { content: "# Hello" } },
    { id: "old-lost", kind: "image", title: "Lost", data: { storageKey: "image:lost" } },
  ];
  await store([
    ["image_files", "image:old", 100],
    ["app_state", "lumavane:asset_store", JSON.stringify({ state: { assets }, version: 0 })],
  ]);
  // Without legacyMigratedAt the manifest looks as if the move had never happened. It must be
  // written before the reload that is to start the move.
  await writeFile(manifest, JSON.stringify(fresh));
  const told: Promise<unknown>[] = [];
  page.on("console", (message) => {
    // The second argument is a handle into the page and dies with the next navigation, so its
    // value is fetched as soon as the message arrives.
    if (message.text().includes("legacy migration")) told.push(message.args()[1]?.jsonValue() ?? Promise.resolve());
  });
  await page.reload();
  await tab("Assets").click();
  await tile("Notes").getByText("# Hello").waitFor();
  await expect.poll(() => told.length).toBe(1);
  expect(await told[0]).toMatchObject({ migrated: 2, missing: 1 });
  expect(await readdir(join(library, "texts"))).toEqual([expect.stringMatching(/^Notes--.*\.md$/)]);

  // The mark may reach the disk later than the tiles reach the page. The modification time is
  // taken only once it is there.
  await expect.poll(async () => JSON.parse(await readFile(manifest, "utf8")).legacyMigratedAt).toBeDefined();
  const { mtimeMs } = await stat(manifest);
  await page.reload();
  await tab("Assets").click();
  await tile("Notes").waitFor();
  // An unchanged time means that the second load didn't write the manifest, so the move wasn't
  // repeated.
  expect((await stat(manifest)).mtimeMs).toBe(mtimeMs);
});

/** What an archive holds, packed but not compressed. */
async function download(begin: () => Promise<void>): Promise<string> {
  const [file] = await Promise.all([page.waitForEvent("download"), begin()]);
  const path = join(program.home, "archive.zip");
  await file.saveAs(path);
  // Latin-1 turns each byte into one character, so names and JSON between binary data can be
  // searched as text.
  return readFile(path, "latin1");
}

test("picked pictures and the whole project go out as archives", async () => {
  // Both pictures are called Shot, without an ending, and differ in content. The archive has to
  // add the ending and keep the names apart: Shot.png and Shot-1.png.
  const shot = (text: string) => ["Shot", makePicture(text, 60, 40)] as [string, Buffer];
  await choose(() => page.locator("#tool-upload").click(), [shot("one"), shot("two")]);
  await tab("Canvas").click();
  await page.getByRole("searchbox", { name: "Search nodes" }).fill("shot");
  await expect.poll(() => page.getByRole("tabpanel", { name: "Canvas" }).locator("li").count()).toBe(2);
  await user.button("Select").click();
  await user.button("Select all").click();
  const nodes = await download(() => user.button("Export selected").click());
  expect(nodes).toContain("Shot.png");
  expect(nodes).toContain("Shot-1.png");
  const project = await download(() => user.button("Export current canvas").click());
  expect(project).toContain("projects.json");
  expect(project).toContain("/files/assets/imported/Shot--");
  expect(project).not.toContain("workspacePath");
  // The other one isn't in the same project: neither is in any.
  expect(project.match(/"viewport"/g)).toHaveLength(1);
});

test("the settings tell what the browser stores", async () => {
  // 1,048,576 bytes are 1024 × 1024, hence "1.0 MB". The 100 bytes that an earlier test put into
  // this store would vanish in the rounding.
  await store([["image_files", "image:large", 1_048_576]]);
  await user.button("Settings").click();
  await page.getByRole("menuitem", { name: "Models & API" }).click();
  await user.button("Local storage").click();
  await page.getByRole("listitem").filter({ hasText: "Image files" }).getByText("1.0 MB").waitFor();
});
