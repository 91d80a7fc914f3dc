/*
 * Checks what two machines hold after syncing through one WebDAV server: all kinds of content,
 * conflicting edits, deletions, an emptied server and a refused password. The tests compare the
 * lists that both machines give of their projects, and look into the server's folder for what was
 * stored. They build on each other and need their order: the first makes Voyage, the second splits
 * it into two versions, and the third deletes one of them.
 */
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { film, makePicture } from "../stand-ins/media.ts";
import { type Machine, startTwoMachines, type TwoMachines } from "../support/two-machines.ts";
import { WEBDAV_USER } from "../support/webdav-server.ts";

const HOUR = 3_600_000;
let machines: TwoMachines;
let a: Machine;
let b: Machine;

beforeAll(async () => {
  machines = await startTwoMachines();
  ({ a, b } = machines);
});
afterAll(() => machines?.dispose());

const node = (machine: Machine, type: string) => machine.page.locator(`[data-node-type=${type}]`);
const assets = (machine: Machine) => machine.page.getByRole("tabpanel", { name: "Assets" }).locator("li");

/**
 * Works whether the panel is open or closed: the button is clicked only while the tab can't be
 * seen.
 */
async function openAssets({ page, user }: Machine): Promise<void> {
  const tab = page.getByRole("tab", { name: "Assets", exact: true });
  if (!(await tab.isVisible())) await user.button("Canvas resources").click();
  await tab.click();
}

/**
 * Looks the id up by title. A title that isn't there leads to /projects/undefined and shows up as
 * a failure later in the test.
 */
async function openProject(machine: Machine, title: string): Promise<void> {
  const project = (await machine.projects()).find((one) => one.title === title);
  await machine.goTo(`/projects/${project?.id}`);
}

/** The files on the server, each with the moment at which it came. */
async function onServer(): Promise<Record<string, number>> {
  // The recursive listing names folders too. An ending tells files apart: "a/b.png" stays, "a/b"
  // and "a.d/b" go.
  const paths = (await readdir(machines.server.files, { recursive: true })).filter((path) => /\.[^/]+$/.test(path));
  const times = paths.map(async (path) => [path, (await stat(join(machines.server.files, path))).mtimeMs] as const);
  return Object.fromEntries(await Promise.all(times));
}
/**
 * Manifests are left out, so that writing one again doesn't look like media being sent again.
 */
const mediaOnServer = async () => Object.entries(await onServer()).filter(([path]) => !path.endsWith("/manifest.json"));

test("after a round both have pictures, films, scripts with their characters, saved assets and home canvases", async () => {
  const { page, user } = a;
  await Promise.all([a, b].map((machine) => machine.user.createCanvas()));
  await Promise.all([a.write("home of A"), b.write("home of B")]);

  await a.createProject("Voyage");
  const add = page.locator("#tool-upload");
  await a.upload(add, "Bay.png", "image/png", makePicture("bay", 300, 200));
  // The picture has to be shown before the next upload starts, and the film below likewise.
  await node(a, "image").locator("img").waitFor();
  await a.upload(add, "Dawn.mp4", "video/mp4", film("dawn"));
  await node(a, "video").locator("video").waitFor();
  await page.mouse.dblclick(1200, 700);
  await page.getByRole("menuitem", { name: "Script", exact: true }).click();
  await node(a, "script").dblclick({ position: { x: 60, y: 60 } });
  await user.button("Add shot").click();
  await page.getByRole("textbox", { name: "Description" }).click();
  await page.keyboard.type("@Tom");
  await page.keyboard.press("Enter");
  await page.getByText('Created and referenced asset "Tom"').waitFor();
  await page.keyboard.type("waits");
  await user.button("Back to canvas").first().click();
  await openAssets(a);
  await a.upload(user.button("Add"), "Logo.png", "image/png", makePicture("logo", 300, 200));
  await assets(a).filter({ hasText: "Logo.png" }).locator("img").waitFor();

  await machines.round();
  // After a restart, the machines can show only what they stored, not what their pages still had
  // in memory.
  await Promise.all([a.restart(), b.restart()]);
  const all = [
    "Untitled canvas / Untitled canvas: home of A",
    "Untitled canvas / Untitled canvas: home of B",
    "Voyage / Voyage: Bay.png, Dawn.mp4, Script",
  ];
  expect(await a.holds()).toEqual(all);
  expect(await b.holds()).toEqual(all);
  await b.openCanvas("Voyage");
  // 300 is the width of the picture uploaded on A. An element whose file never came would stay at
  // 0.
  const width = () =>
    node(b, "image")
      .locator(".node-content img")
      .evaluate((img: HTMLImageElement) => img.naturalWidth);
  await expect.poll(width).toBe(300);
  // Until the film's data is there, the duration is NaN, which never equals 3, so the poll goes
  // on.
  await expect
    .poll(() =>
      node(b, "video")
        .locator("video")
        .evaluate((video: HTMLVideoElement) => Math.round(video.duration)),
    )
    .toBe(3);
  await openAssets(b);
  await assets(b).filter({ hasText: "Logo.png" }).locator("img").waitFor();
  await node(b, "script").dblclick({ position: { x: 60, y: 60 } });
  // The reference and the text typed after it come back as "Tom", some space and "waits".
  await expect.poll(() => b.page.getByRole("textbox", { name: "Description" }).innerText()).toMatch(/^Tom\s+waits/);
  await b.user.button("Back to canvas").first().click();

  const manifests = Object.keys(await onServer()).filter((path) => path.endsWith("/manifest.json"));
  expect(manifests).toHaveLength(4);
  for (const path of manifests) {
    const text = await readFile(join(machines.server.files, path), "utf8");
    // A blob address works only in the page that made it, so it would be useless on the other
    // machine. The password must not be stored with the projects either.
    expect(text).not.toMatch(/workspacePath|blob:/);
    expect(text).not.toContain(WEBDAV_USER.password);
  }
});

test("a look loses nothing to an edit, and where both have edited, both versions are kept", async () => {
  await a.openCanvas("Voyage");
  await a.write("edited");
  await a.sync();
  // Later than the edit, and without knowing of it.
  await b.page.mouse.move(700, 700);
  await b.page.mouse.wheel(0, 100);
  // Waits until the scroll is in the stored project; a sync before that would find B unchanged and
  // test nothing.
  const view = async () => (await b.projects()).find(({ title }) => title === "Voyage")?.canvases[0]?.viewport.y;
  await expect.poll(view).not.toBe(0);
  await b.sync();
  // B changed its view after A's edit, yet the edit has to arrive: a newer look must not win over
  // older content.
  await b.page.getByText("edited", { exact: true }).waitFor();

  // B writes after A, but its clock says an hour earlier. Both edits have to survive although the
  // times contradict the real order.
  await b.setClockBack(HOUR);
  await b.user.putAgentAway();
  await a.write("by A");
  await b.write("by B");
  const told = b.page.getByText("Edited on two machines, so both versions were kept: Voyage (other version)");
  // The wait for the message runs beside the round, so it is caught even if it appears before the
  // round is over.
  await Promise.all([told.waitFor(), machines.round()]);
  // Gives "Bay.png, Dawn.mp4, Script, by A, edited" for the version that keeps its name, and the
  // same with "by B" for the one beside it.
  const [kept, beside] = ["by A", "by B"].map((text) => `Bay.png, Dawn.mp4, Script, ${text}, edited`);
  const versions = [`Voyage / Voyage (other version): ${beside}`, `Voyage / Voyage: ${kept}`];
  expect(await a.holds()).toEqual(expect.arrayContaining(versions));
  expect(await b.holds()).toEqual(await a.holds());

  // The media are taken with their times, so a file sent again shows even when its content is the
  // same. With nothing edited, one more sync on each machine must change neither the projects nor
  // the media.
  const [before, media] = [await a.holds(), await mediaOnServer()];
  for (const machine of [b, a]) await machine.sync();
  expect([await a.holds(), await b.holds()]).toEqual([before, before]);
  expect(await mediaOnServer()).toEqual(media);
});

test("a deleted canvas goes on both, a deleted project comes back, and an emptied server is filled again", async () => {
  await a.createProject("Draft");
  await a.upload(a.page.locator("#tool-upload"), "Sketch.png", "image/png", makePicture("sketch", 300, 200));
  await node(a, "image").locator("img").waitFor();
  for (const machine of [a, b]) await machine.sync();
  const before = await a.holds();
  expect(await b.holds()).toEqual(before);

  await openProject(a, "Voyage");
  // Two canvases bear the name Voyage; the filter makes sure that the copy is deleted and not the
  // one that kept its name.
  const other = a.page.getByRole("article").filter({ hasText: "(other version)" });
  await other.hover();
  await other.getByRole("button", { name: "Delete" }).click();
  await a.page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await openProject(a, "Draft");
  // Draft is on the server and on B by now, so the sync after its deletion on A brings it back.
  await a.user.button("More project actions").click();
  await a.page.getByRole("menuitem", { name: "Delete project" }).click();
  await a.page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await a.page.getByRole("heading", { name: "Projects" }).waitFor();
  for (const machine of [a, b]) await machine.sync();
  const left = before.filter((line) => !line.includes("(other version)"));
  // One line less: the other version is gone for both, while Draft still counts.
  expect(left).toHaveLength(before.length - 1);
  expect([await a.holds(), await b.holds()]).toEqual([left, left]);
  await a.openCanvas("Draft");
  // The returned project has to bring its picture along, not just its name.
  await node(a, "image").locator("img").waitFor();

  const files = Object.keys(await onServer()).sort();
  // With the whole folder gone, the round has to send everything again and mustn't take the empty
  // server for a deletion. Only the names are compared, as new files have new times.
  await rm(join(machines.server.files, "lumavane"), { recursive: true });
  await machines.round();
  expect(Object.keys(await onServer()).sort()).toEqual(files);
  expect([await a.holds(), await b.holds()]).toEqual([left, left]);
});

test("a wrong password is told as such, and the last sync stays the last", async () => {
  // A keeps the wrong password after this, so a test added below has to enter the right one first.
  await a.enterServer(machines.server.url, { ...WEBDAV_USER, password: "wrong" });
  await a.openSync();
  // Read before the failing try, as the text to compare with: a refused sync must not count as the
  // last one.
  const last = await a.page.getByText(/^Last synced /).innerText();
  await a.user.button("Close").click();
  expect(await a.trySync()).toBe("WebDAV authentication failed. Check the username, password, or app password.");
  expect(await a.page.getByText(/^Last synced /).innerText()).toBe(last);
});
