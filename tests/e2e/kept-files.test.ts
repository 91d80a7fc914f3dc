/*
 * Runs one program through kills, damaged data and moved folders, and checks after each that
 * projects, pictures and texts are still there. The tests share that program and its home folder
 * and must run in order: the second takes a project the first has stored, and the third needs the
 * picture that the second put on the canvas. The page's store is read and written directly through
 * storedProjects and storedText, while files are checked on disk with node's own functions. After
 * each restart the old page is dead, so a test goes on with the page that restart returns.
 */
import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Project } from "../../web/src/types/canvas.ts";
import { Program } from "../support/program.ts";
import { CANVAS_STORE, storedProjects, storedText } from "../support/stored.ts";

let program: Program;
beforeAll(async () => {
  program = await Program.start();
});
afterAll(() => program.dispose());

/**
 * Changing the hash loads no new document, so the page keeps its state in memory. A test that
 * wants the store read afresh has to reload as well.
 */
const goTo = (page: Page, path: string) =>
  page.evaluate((hash) => {
    location.hash = hash;
  }, path);
/**
 * Opens the project's first canvas. The evaluate call returns before the view has changed, so the
 * wait for the button tells that the canvas is there.
 */
const openCanvas = async (page: Page, project: Project) => {
  await goTo(page, `/canvas/${project.id}/${project.canvases[0]?.id}`);
  await page.getByRole("button", { name: "添加节点" }).waitFor();
};

/**
 * Ends on the canvas of the new project, where addText can go on at once. With last() the click
 * also works when several buttons carry that name, which Playwright would otherwise refuse.
 */
async function createProject(page: Page, title: string): Promise<void> {
  await goTo(page, "/projects");
  await page.getByRole("button", { name: "新建项目" }).last().click();
  await page.getByPlaceholder("项目名称").fill(title);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "添加节点" }).waitFor();
}

/**
 * Returns only when there is exactly one text node more than before, so two calls in a row can't
 * count the same node twice.
 */
async function addText(page: Page): Promise<void> {
  const frames = page.locator("[data-node-type=text]");
  const count = await frames.count();
  const text = page.getByRole("menuitem", { name: "文本" });
  // The menu can close again while the canvas is still busy with the node before.
  await vi.waitFor(async () => {
    if (!(await text.isVisible())) await page.getByRole("button", { name: "添加节点" }).click();
    // Playwright's default limit of 30 seconds would use up the whole time of waitFor in one
    // attempt. Three seconds leave room to open the menu again and retry.
    await text.click({ timeout: 3000 });
  }, 30_000);
  await expect.poll(() => frames.count()).toBe(count + 1);
}

test("a canvas is as it was after a kill, and a damaged store costs nothing that is made after it", async () => {
  let page = await program.page();
  await createProject(page, "Film");
  await addText(page);
  await addText(page);
  const count = async () => (await storedProjects(page))[0]?.canvases[0]?.nodes.length;
  // The nodes are counted in the store and not on the screen: a kill before they are written would
  // lose them, and the comparison below would have no fixed state to start from.
  await expect.poll(count).toBe(2);
  const [kept] = await storedProjects(page);
  await program.kill();
  page = await program.restart();
  expect((await storedProjects(page))[0]).toEqual(kept);
  await goTo(page, "/projects");
  await page.getByText("Film").first().waitFor();

  // A lone brace is not valid JSON, so the page fails to parse its projects. It reads them when it
  // loads, hence the reload.
  await storedText(page, CANVAS_STORE, "{");
  await page.reload();
  await page.getByText("部分项目数据已损坏").waitFor();
  await createProject(page, "Second film");
  // Creating a project returns before its text is stored. Without this wait the reload below could
  // come ahead of the write.
  await expect.poll(async () => (await storedText(page))?.includes("Second film")).toBe(true);
  await goTo(page, "/projects");
  await page.reload();
  await page.getByText("Second film").first().waitFor();
  // The text that couldn't be parsed has moved to a key of its own, so storing the second project
  // didn't overwrite it.
  expect(await storedText(page, `${CANVAS_STORE}:unreadable`)).toBe("{");
});

test("pictures are files of the project's folder, which moves without losing one", async () => {
  const page = await program.page();
  const [known] = await storedProjects(page);
  if (!known) throw new Error("No project");
  // Without a stored path the program has to choose the project's folder itself, which the test
  // then compares with the name it expects.
  const { workspacePath: _, ...rest } = known;
  const project: Project = { ...rest, id: "1234567890123Hi6B-myT", title: "My Film: Part 2" };
  await storedText(page, CANVAS_STORE, JSON.stringify({ state: { projects: [project] }, version: 0 }));
  await page.reload();
  await openCanvas(page, project);

  const buffer = await page.screenshot();
  const upload = async (name: string) => {
    // The listener has to exist before the click, or the event could pass before anyone waits for
    // it.
    const choosing = page.waitForEvent("filechooser");
    await page.getByRole("button", { name: "上传素材" }).click();
    await (await choosing).setFiles({ name, mimeType: "image/png", buffer });
  };
  await upload("My photo.PNG");
  const picture = page.locator("[data-node-type=image] img");
  await picture.waitFor();

  // The folder's name comes from the title and the end of the id: "My Film: Part 2" becomes
  // "My-Film-Part-2", followed by the last eight characters, "Hi6B-myT".
  const workspacePath = join(program.home, "lumavane-workspace/My-Film-Part-2-Hi6B-myT");
  const files = async () => (await readdir(workspacePath, { recursive: true })).sort();
  // Writes the screenshot a second time, past the user interface. The bytes travel to the page as
  // a plain array of numbers and become a Uint8Array again there. The result is returned because a
  // later step expects a refusal.
  const write = () =>
    page.evaluate(
      async ([projectId, folder, bytes]) =>
        window.lumavane?.projectAssets.write({
          projectId,
          workspacePath: folder,
          name: "A cat.png",
          mimeType: "image/png",
          bytes: Uint8Array.from(bytes),
          source: { type: "generated" },
        }),
      [project.id, workspacePath, [...buffer]] as const,
    );
  await write();
  // "A cat.png" is stored as "A-cat--", eight hex digits and ".png". The m flag lets the pattern
  // match one whole line of the joined list, whatever other files there are.
  expect((await files()).join("\n")).toMatch(/^assets\/generated\/images\/A-cat--[0-9a-f]{8}\.png$/m);
  const manifestPath = join(workspacePath, ".lumavane/assets.json");
  const manifest = await readFile(manifestPath, "utf8");
  const sha256 = createHash("sha256").update(buffer).digest("hex");
  // The upload and the direct write used the same bytes, so both entries have the same hash.
  // toMatchObject compares the length of arrays too: a third entry would fail.
  expect(JSON.parse(manifest)).toMatchObject({
    app: "lumavane",
    version: 1,
    assets: [
      { revision: 1, sha256 },
      { revision: 1, sha256 },
    ],
  });

  // Replacing text leaves the rest of the index byte for byte as it was. It depends on the space
  // after the colon; if nothing were replaced, the next write would not be refused and the test
  // would fail there.
  const newer = manifest.replace('"version": 1', '"version": 2');
  await writeFile(manifestPath, newer);
  const before = await files();
  expect(await write()).toEqual({ ok: false, error: `资产索引版本不受支持，拒绝覆盖：${manifestPath}` });
  // A refused write may leave nothing behind: neither a new picture beside the index nor a changed
  // index.
  expect([await files(), await readFile(manifestPath, "utf8")]).toEqual([before, newer]);
  await writeFile(manifestPath, manifest);

  const moveTo = (targetPath: string) =>
    page.evaluate((input) => window.lumavane?.projectAssets.relocateWorkspace(input), {
      projectId: project.id,
      sourcePath: workspacePath,
      targetPath,
    });
  // One file, even an empty one, makes the folder count as not empty. Nothing in it names the
  // project, so the move has to be refused.
  const taken = join(program.home, "taken");
  await mkdir(taken);
  await writeFile(join(taken, "letter.txt"), "");
  expect(await moveTo(taken)).toEqual({ ok: false, error: `目标目录非空且未声明所属项目，拒绝覆盖：${taken}` });
  const path = join(program.home, "moved");
  expect(await moveTo(path)).toEqual({ ok: true, path });
  // files() still lists the old path, so the move leaves the source with the same names. The list
  // holds names only, so putting the index back in between makes no difference.
  expect(await files()).toEqual(before);

  await expect.poll(async () => (await storedProjects(page))[0]?.canvases[0]?.nodes.length).toBeGreaterThan(0);
  const [moved] = await storedProjects(page);
  // The call above moved files but was made past the page's own controls, so the test enters the
  // new path in the store itself. The spread keeps the nodes, which the wait above made sure are
  // stored.
  await storedText(
    page,
    CANVAS_STORE,
    JSON.stringify({ state: { projects: [{ ...moved, workspacePath: path }] }, version: 0 }),
  );
  const shown = page.locator("[data-node-type=image] img");
  // An image that failed to load has a naturalWidth of 0, so a value above 0 shows that the file
  // was really found and decoded, not just that the element exists.
  const isShown = async () => {
    await page.reload();
    await openCanvas(page, project);
    await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
  };
  await isShown();
  // Cloud drives and backups leave hidden folders out.
  await rm(join(path, ".lumavane"), { recursive: true });
  await isShown();
});

// The test before stored an absolute workspacePath inside the old home. That path no longer exists
// after the rename, so the picture has to be found some other way.
test("they are there after the home folder was renamed", async () => {
  const [project] = await storedProjects(await program.page());
  if (!project) throw new Error("No project");
  await program.stop();
  const renamed = `${program.home}-renamed`;
  await rename(program.home, renamed);
  // Restart and the paths of the next test both read program.home, so it has to follow the rename
  // before either is used.
  program.home = renamed;
  const page = await program.restart();
  await openCanvas(page, project);
  const picture = page.locator("[data-node-type=image] img");
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
});

test("a text saved from the canvas is a file of the library", async () => {
  const page = await program.page();
  await page.mouse.click(1300, 800);
  await addText(page);
  await page.locator("[data-node-type=text]").last().dblclick();
  await page.keyboard.type("Once upon a time");
  // A click beside the node takes the focus out of the text. The single click that follows then
  // selects the node instead of placing the cursor.
  await page.mouse.click(1300, 800);
  await page.locator("[data-node-type=text]").last().click();
  await page.getByRole("button", { name: /加入素材|加入我的素材/ }).click();
  const texts = join(program.home, "lumavane-workspace/library/texts");
  // The folder may not exist before the first text is saved. The catch turns that into an empty
  // list, so the poll goes on instead of failing.
  const saved = async () => (await readdir(texts).catch(() => [])).find((name) => name.endsWith(".md"));
  await expect.poll(saved).toBeDefined();
  const name = (await saved()) ?? "";
  expect(await readFile(join(texts, name), "utf8")).toBe("Once upon a time");
  // After a restart nothing is left in memory, so the list has to come from what was kept on disk.
  const again = await program.restart();
  const listed = await again.evaluate(() => window.lumavane?.libraryAssets.list());
  expect(listed).toMatchObject({ ok: true, value: { assets: [{ kind: "text", relativePath: `texts/${name}` }] } });
});
