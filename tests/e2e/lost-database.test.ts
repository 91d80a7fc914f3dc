/*
 * Damages or deletes what the browser has stored and checks that the program brings back projects,
 * settings and ordered films from copies outside the browser. Each test runs a program of its own
 * and disposes of it in a finally block, so the damage stays within one test. The order is the
 * same throughout: create something, end the program, change files of its profile, start again and
 * look at the page. The program has to be ended before the files are touched, as a running browser
 * would still write to them.
 */
import { readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startStandIns } from "../stand-ins/server.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { Program, pressLast } from "../support/program.ts";

const PROFILE = ".config/lumavane/browser/Default";
const DATABASE = "http_app.lumavane.localhost_0.indexeddb.leveldb";

/**
 * The wait for the canvas at the end lets the next project be created right after this one.
 */
async function createProject(user: FirstMinutes, title: string): Promise<void> {
  await user.page.getByRole("link", { name: "All projects" }).click();
  await user.button("New project").first().click();
  await user.page.getByRole("dialog").getByRole("textbox").first().fill(title);
  await user.button("Create").click();
  await user.button("Add node").waitFor();
}

/** The browser finds out at its next start, and then deletes the whole database. */
async function damageDatabase(home: string): Promise<void> {
  const folder = join(home, PROFILE, "IndexedDB", DATABASE);
  const log = (await readdir(folder)).find((name) => name.endsWith(".log"));
  if (!log) throw new Error("The database has no log");
  const bytes = await readFile(join(folder, log));
  // XOR with 1 flips the lowest bit, so the byte is sure to change, 64 to 65 for example. LevelDB
  // keeps a checksum with each record of its log, so one wrong bit is enough to make a record
  // invalid.
  bytes[20] = (bytes[20] ?? 0) ^ 1;
  await writeFile(join(folder, log), bytes);
}

test("one damaged byte in the browser's database costs no project, not even of the last seconds", async () => {
  const program = await Program.start();
  try {
    const user = new FirstMinutes(await program.page());
    await user.speakEnglish();
    for (const title of ["First film", "Second film"]) await createProject(user, title);
    // The copy of 30 MB starts only as the page closes, and the handler can't wait for it. The
    // size checked below shows whether the program finished the write before it ended.
    await user.page.evaluate(() => {
      addEventListener(
        "beforeunload",
        () => void window.lumavane?.textCopies.keep("large", new Uint8Array(30_000_000)),
      );
    });
    await user.page.close({ runBeforeUnload: true });
    expect(await program.ended()).toBe(0);
    expect((await stat(join(program.home, ".config/lumavane/copies/large.json"))).size).toBe(30_000_000);

    await damageDatabase(program.home);
    const page = await program.restart();
    const notice = page.locator("[data-sonner-toast]", { hasText: "restored from a backup" });
    await notice.first().waitFor();
    // Two projects were restored, but the user is to be told once and not once for each.
    expect(await notice.count()).toBe(1);
    await page.getByRole("link", { name: "All projects" }).click();
    for (const title of ["First film", "Second film"]) await page.getByRole("link", { name: title }).waitFor();
  } finally {
    await program.dispose();
  }
});

test("who loses all that the browser kept still has his key, his language and the film that he ordered", async () => {
  const standIns = await startStandIns();
  const program = await Program.start();
  const setTasks = (state: string) =>
    fetch(`${standIns.url}/__tasks`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ key: "mine", state }),
    });
  // Filters anew at each call, so the poll sees requests that arrive later.
  const orders = () => standIns.requests.filter(({ method, path }) => method === "POST" && path === "/v1/videos");
  try {
    let page = await program.page();
    const models = [{ name: "sora-2", capability: "video" }];
    const channels = [{ id: "own", apiKey: "mine", baseUrl: standIns.url, models }];
    await page.evaluate(
      (config) => localStorage.setItem("lumavane:ai_config_store", JSON.stringify({ state: { config }, version: 0 })),
      { channels, videoModel: "own::sora-2" },
    );
    const user = new FirstMinutes(page);
    await user.speakEnglish();
    await user.createCanvas();
    // The address is remembered outside the browser, as the test deletes everything that is stored
    // inside it.
    const canvas = page.url();
    await setTasks("running");
    await user.button("Add node").click();
    await page.getByRole("menuitem", { name: "Video", exact: true }).click();
    await page.locator("[role=textbox]:focus").waitFor();
    await page.keyboard.type("a cat on a boat");
    await user.button("Generate").click();
    await expect.poll(orders).toHaveLength(1);

    // stop() waits for the answer to the dialog, so it is awaited only after the button has been
    // pressed.
    const ended = program.stop();
    const question = await program.dialog("Still generating");
    await pressLast(question.getByRole("button", { name: "Quit anyway" }));
    await ended;
    // These two folders hold what the page keeps in IndexedDB and localStorage, so the projects as
    // well as the key and the language are gone from the browser.
    for (const name of ["IndexedDB", "Local Storage"]) {
      await rm(join(program.home, ".config/lumavane/browser/Default", name), { recursive: true });
    }
    // The film is finished only after the loss, so it can arrive only if the program still knows
    // of the order and has the key to ask for it.
    await setTasks("done");

    page = await program.restart();
    // The link has an English name, so finding it shows that the language came back. Only then
    // does the test go to the canvas.
    await page.getByRole("link", { name: "All projects" }).waitFor();
    await page.goto(canvas);
    await page.locator("video").waitFor({ timeout: 30_000 });
    // Still one order: the film was fetched, not made a second time.
    expect(orders()).toHaveLength(1);
  } finally {
    await program.dispose();
    await standIns.close();
  }
});

test("a database that the browser can't open is put aside, and the projects come from their copies", async () => {
  const program = await Program.start();
  try {
    const user = new FirstMinutes(await program.page());
    await user.speakEnglish();
    await createProject(user, "Film");
    await program.stop();
    const database = join(program.home, PROFILE, "IndexedDB", DATABASE);
    // LevelDB's manifest lists the files that make up the database. Without it the database can't
    // be opened, although its data is still there.
    const [list = ""] = (await readdir(database)).filter((name) => name.startsWith("MANIFEST"));
    await rm(join(database, list));

    const page = await program.restart();
    await page.getByText("Your projects can't be read right now").waitFor();
    // Being unreadable is reported first; this second notice follows when the database has been
    // put aside. That can take longer, hence the limit of a minute.
    const notice = page.locator("[data-sonner-toast]", { hasText: "The old database is kept in" });
    await notice.waitFor({ timeout: 60_000 });
    // Takes the path from the notice, up to the next space. If there were no match, aside would be
    // empty and reading the folder below would fail.
    const [, aside = ""] = /kept in (\S+)/.exec((await notice.textContent()) ?? "") ?? [];
    // CURRENT is a file that belongs to a LevelDB folder. Finding it shows that the old database
    // was kept with its content and not just replaced by an empty folder.
    expect(await readdir(join(aside, DATABASE))).toContain("CURRENT");
    await page.getByRole("link", { name: "All projects" }).click();
    await page.getByRole("link", { name: "Film" }).waitFor();
  } finally {
    await program.dispose();
  }
});
