/*
 * Uses the canvas's picture tools as a user would and checks their results in the stored project,
 * in the files on disk and on the page. Apart from a large photograph that one test makes itself,
 * the pictures are drawn in the page and dropped onto a new canvas, so no test needs the nodes of
 * another. Edits reach the store after a while, which is why results are polled for before they
 * are read. The page is shared, and the last test replaces it by a restart.
 */
import { glob, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Canvas, CanvasNode } from "../../web/src/types/canvas.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { Program } from "../support/program.ts";
import { storedProjects } from "../support/stored.ts";

let program: Program;
let user: FirstMinutes;
let page: Page;

beforeAll(async () => {
  program = await Program.start();
  page = await program.page();
  user = new FirstMinutes(page);
  await user.speakEnglish();
});
afterAll(() => program?.dispose());

const button = (name: string) => user.button(name);

/**
 * The canvas is the one whose id ends the page's address. It throws while nothing is stored yet;
 * inside expect.poll that just leads to another try.
 */
async function storedCanvas(): Promise<Canvas> {
  const canvas = (await storedProjects(page))
    .flatMap(({ canvases }) => canvases)
    .find(({ id }) => page.url().endsWith(id));
  if (!canvas) throw new Error("The canvas isn't stored");
  return canvas;
}
const titled = async (title: string) => (await storedCanvas()).nodes.filter((node) => node.title === title);
/**
 * The picture's own pixels, not the size at which the node is drawn on the canvas.
 */
const sizeOf = ({ metadata }: CanvasNode) => [metadata.naturalWidth, metadata.naturalHeight];

/** The size that the node's file on disk has, and how opaque its upper left corner is. */
async function fileOf({ metadata }: CanvasNode): Promise<{ width: number; height: number; alpha: number }> {
  const ref = metadata.assetRef;
  if (ref?.backend !== "project-file") throw new Error("The picture is no file of the project");
  let bytes = "";
  // The reference tells the path within its project, so the project's folder is searched for below
  // the program's home. If no file is found the bytes stay empty, and decoding fails.
  for await (const path of glob(`**/${ref.relativePath}`, { cwd: program.home })) {
    bytes = (await readFile(join(program.home, path))).toString("base64");
  }
  // The browser decodes the file, so the sizes come from its content and not from what the store
  // says about it.
  return page.evaluate(async (base64) => {
    const bitmap = await createImageBitmap(await (await fetch(`data:image/png;base64,${base64}`)).blob());
    // Drawn unscaled onto a surface of one pixel, just the upper left pixel remains. Its fourth
    // value is the opacity, from 0 to 255; -1 means that there was no context to draw on.
    const context = new OffscreenCanvas(1, 1).getContext("2d");
    context?.drawImage(bitmap, 0, 0);
    return { width: bitmap.width, height: bitmap.height, alpha: context?.getImageData(0, 0, 1, 1).data[3] ?? -1 };
  }, bytes);
}

/** A new canvas with one drawn picture on it, selected; its upper left corner is transparent. */
async function openPicture(width: number, height: number): Promise<void> {
  await page.evaluate(() => {
    location.hash = "/projects";
  });
  await user.createCanvas();
  await page.evaluate(
    async ([w, h]) => {
      const surface = new OffscreenCanvas(w, h);
      const context = surface.getContext("2d");
      if (!context) throw new Error("no surface");
      context.fillStyle = "teal";
      context.fillRect(0, 0, w, h);
      // Clears an eighth of each side: 256 by 128 pixels of a picture of 2048 by 1024.
      context.clearRect(0, 0, w / 8, h / 8);
      // Imitates a file dropped from outside the browser. The event has to bubble, so that a
      // listener further up than the surface hears it too.
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([await surface.convertToBlob()], "photo.png", { type: "image/png" }));
      const at = { clientX: 400, clientY: 400, bubbles: true, cancelable: true };
      document.querySelector(".canvas-surface")?.dispatchEvent(new DragEvent("drop", { dataTransfer, ...at }));
    },
    [width, height] as const,
  );
  // The tools belong to a selected picture, so this button shows that the drop has arrived and is
  // selected.
  await button("Crop into a new node").waitFor();
}

/** Takes the lower right corner of the crop far beyond the picture. */
async function pullCropOverAll(): Promise<void> {
  const corner = await page.locator('[data-handle="se"]').boundingBox();
  if (!corner) throw new Error("The crop has no corner");
  // Grips the handle in its middle. The target lies beyond the picture's edge, and the tests then
  // expect the crop to end at that edge.
  await page.mouse.move(corner.x + corner.width / 2, corner.y + corner.height / 2);
  await page.mouse.down();
  await page.mouse.move(2000, 1500, { steps: 5 });
  await page.mouse.up();
}
const frames = () => page.locator("[data-node-type=image]");

test("crops stand one below the other beside their picture, and each goes with one undo", async () => {
  await openPicture(1000, 500);
  await button("Crop into a new node").click();
  await button("1:1").click();
  // Sizes are told in the picture's own pixels, however large it is drawn on the screen.
  await page.getByText("Crop size 380 x 380").waitFor();
  await button("Free").click();
  await button("Reset").click();
  await pullCropOverAll();
  await page.getByText("Crop size 1000 x 500").waitFor();
  await button("Crop").click();
  await expect.poll(() => titled("Cropped Image")).toHaveLength(1);

  // Goes back to the photograph, so that the second crop is taken from it and not from the first
  // crop. The connections below confirm this.
  await page.locator("[data-node-type=image]").first().click();
  await button("Crop into a new node").click();
  await button("Crop").click();
  await expect.poll(() => titled("Cropped Image")).toHaveLength(2);
  const { nodes, connections } = await storedCanvas();
  const [photo, first, second] = nodes;
  if (!photo || !first || !second) throw new Error("Pictures are missing");
  expect(await fileOf(first)).toMatchObject({ width: 1000, height: 500 });
  // The first crop stands 96 to the right of the photograph, level with its top. The second keeps
  // that column and starts no higher than where the first one ends.
  expect(first.position).toEqual({ x: photo.position.x + photo.width + 96, y: photo.position.y });
  expect(second.position.x).toBe(first.position.x);
  expect(second.position.y).toBeGreaterThanOrEqual(first.position.y + first.height);
  expect(connections.map((line) => [line.fromNodeId, line.toNodeId])).toEqual([
    [photo.id, first.id],
    [photo.id, second.id],
  ]);
  await page.keyboard.press("Control+z");
  // Of the photograph and two crops, two pictures remain: one undo takes one crop.
  await expect.poll(() => frames().count()).toBe(2);
});

test("a picture is cut into a grid that stands as before, and one undo takes it away", async () => {
  // 1001 doesn't divide evenly by three, so the test sees how leftover pixels are shared out.
  await openPicture(1001, 600);
  await button("Split the image by rows and columns").click();
  await page.getByLabel("Columns", { exact: true }).fill("4");
  const lines = page.locator(".cut-line");
  // Four columns take three lines and two rows take one. Without one of the column lines, three
  // columns by two rows are left, hence the six nodes.
  await expect.poll(() => lines.count()).toBe(4);
  await lines.nth(1).click();
  await page.keyboard.press("Delete");
  await expect.poll(() => lines.count()).toBe(3);
  await button("Reset lines").click();
  await button("Create child nodes").click();
  await page.getByText("Split into 6 child nodes").waitFor();
  await expect.poll(async () => (await storedCanvas()).nodes.length).toBe(7);
  // The photograph is the first node; the tiles follow row by row.
  const tiles = (await storedCanvas()).nodes.slice(1);
  // A third of 1001 is 333.67, so the cuts fall at 334 and 667 and the widths are 334, 333 and
  // 334. No pixel is lost or doubled. Each height is half of 600.
  expect(tiles.map(sizeOf)).toEqual([334, 333, 334, 334, 333, 334].map((width) => [width, 300]));
  expect(await fileOf(tiles[1] as CanvasNode)).toMatchObject({ width: 333, height: 300 });
  const [a, b, c, d] = tiles.map(({ position }) => position);
  // Compares pairs: a, b and c are level, and d begins the second row right below a.
  expect([a?.y, b?.y, d?.x]).toEqual([b?.y, c?.y, a?.x]);
  expect([(b?.x ?? 0) > (a?.x ?? 0), (c?.x ?? 0) > (b?.x ?? 0), (d?.y ?? 0) > (a?.y ?? 0)]).toEqual([true, true, true]);
  // All are selected: one key takes them all, and comes back with one undo.
  await page.keyboard.press("Delete");
  await expect.poll(() => frames().count()).toBe(1);
  await page.keyboard.press("Control+z");
  await expect.poll(async () => (await storedCanvas()).nodes.length).toBe(7);
  // The first undo brought the deleted tiles back; this one takes the whole split away and leaves
  // the photograph.
  await page.keyboard.press("Control+z");
  await expect.poll(async () => (await storedCanvas()).nodes.length).toBe(1);
});

test("an enlarged picture stays transparent where it was", async () => {
  await openPicture(2048, 1024);
  await button("Increase image resolution").click();
  await button("4K · 4096px").waitFor();
  // The picture is already 2048 wide, so these two sizes wouldn't enlarge it.
  expect([await button("1K · 1024px").isDisabled(), await button("2K · 2048px").isDisabled()]).toEqual([true, true]);
  await button("Generate upscaled image").click();
  await expect.poll(() => titled("Upscaled Image")).toHaveLength(1);
  const [large] = await titled("Upscaled Image");
  // Both sides are doubled. The corner must still have opacity 0; a format without transparency or
  // a filled background would give 255.
  expect(await fileOf(large as CanvasNode)).toEqual({ width: 4096, height: 2048, alpha: 0 });
});

/** Runs something and tells how many milliseconds it took, and the longest time in which the page drew no frame. */
async function timed(run: () => Promise<unknown>): Promise<{ took: number; stop: number }> {
  await page.evaluate(() => {
    // The page measures its own gaps: a frame that comes late shows how long its thread was held.
    const watch = { last: performance.now(), longest: 0, frame: 0 };
    const look = (now: number) => {
      watch.longest = Math.max(watch.longest, now - watch.last);
      watch.last = now;
      // The number changes with each frame, so the newest one is kept for stopping the loop later.
      watch.frame = requestAnimationFrame(look);
    };
    watch.frame = requestAnimationFrame(look);
    // Put on the window, because the later call that reads it is a separate function without
    // access to this scope.
    Object.assign(window, { watch });
  });
  // This clock runs in the test and the other one in the page. Their readings are never mixed,
  // just their differences are given.
  const begin = performance.now();
  await run();
  const took = Math.round(performance.now() - begin);
  const stop = await page.evaluate(() => {
    const { watch } = window as unknown as { watch: { longest: number; frame: number } };
    cancelAnimationFrame(watch.frame);
    return Math.round(watch.longest);
  });
  return { took, stop };
}

/** Waits without asking the page so often that the asking itself would hold it. */
const shown = (title: string) =>
  page.waitForFunction((alt) => document.querySelector(`[data-node-type=image] img[alt="${alt}"]`), title, {
    polling: 100,
  });

test("a photograph of 24 megapixels arrives and is cropped while the page goes on", async () => {
  await openPicture(300, 200);
  await page.evaluate(async () => {
    const grain = new OffscreenCanvas(512, 512);
    const pixels = new ImageData(512, 512);
    // Every fourth byte is the opacity and stays full; the others are random from 90 to below 140.
    // Such noise compresses badly, so the file is heavy like that of a real photograph.
    for (let i = 0; i < pixels.data.length; i += 1) pixels.data[i] = i % 4 === 3 ? 255 : 90 + Math.random() * 50;
    grain.getContext("2d")?.putImageData(pixels, 0, 0);
    const surface = new OffscreenCanvas(6000, 4000);
    const context = surface.getContext("2d");
    if (!context) throw new Error("no surface");
    context.fillStyle = context.createPattern(grain, "repeat") ?? "";
    context.fillRect(0, 0, 6000, 4000);
    const photo = await surface.convertToBlob({ type: "image/jpeg", quality: 0.92 });
    // Made and kept before the timing starts, so that drawing and encoding don't count as arrival.
    Object.assign(window, { photo: new File([photo], "large.jpg", { type: "image/jpeg" }) });
  });
  const arrival = await timed(async () => {
    await page.evaluate(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add((window as unknown as { photo: File }).photo);
      const at = { clientX: 400, clientY: 400, bubbles: true, cancelable: true };
      document.querySelector(".canvas-surface")?.dispatchEvent(new DragEvent("drop", { dataTransfer, ...at }));
    });
    await shown("large.jpg");
  });
  await button("Crop into a new node").click();
  await pullCropOverAll();
  // The full size shows that the large photograph is being cropped, not the small picture that
  // opened the canvas.
  await page.getByText("Crop size 6000 x 4000").waitFor();
  const crop = await timed(async () => {
    await button("Crop").click();
    await shown("Cropped Image");
  });
  console.log("24 megapixels, in milliseconds:", { arrival, crop });
  // An idle machine needs a small part of this, a busy one several times that. Done in the page's own thread, the same
  // work holds it for seconds even on an idle one.
  for (const { took, stop } of [arrival, crop]) {
    expect(took).toBeLessThan(30_000);
    expect(stop).toBeLessThan(1500);
  }
});

test("the toolbar shows the chosen tools, also none, and after a restart too", async () => {
  await openPicture(300, 200);
  await button("Configure quick tools").click();
  // Twelve of fifteen tools are chosen at first, so there is something to take away.
  await page.getByText("12/15", { exact: true }).waitFor();
  const chosen = await page.getByRole("dialog").getByRole("checkbox", { checked: true }).all();
  // From the last on: each is found as the n-th of those that are left.
  for (const box of chosen.reverse()) await box.click();
  await button("Save").click();
  const tools = () =>
    page
      .getByRole("toolbar", { name: "photo.png" })
      .getByRole("button")
      .evaluateAll((all) => all.map((one) => one.ariaLabel));
  // The button that opens the choice stays even when no tool is chosen, or there would be no way
  // back from here.
  await expect.poll(tools).toEqual(["Configure quick tools"]);
  const stored = () => page.evaluate(() => localStorage.getItem("canvas-image-quick-tools-v7"));
  // An empty list is stored as such. That differs from nothing being stored, which would read as
  // null.
  expect(await stored()).toBe('{"ids":[],"showLabels":false}');
  // Noted before the restart, since the new page has to be led back to this canvas.
  const place = new URL(page.url()).hash;
  // The helpers that read this variable follow to the new page. The user object still holds the
  // one it was given, so its buttons aren't used from here on.
  page = await program.restart();
  await page.evaluate((hash) => {
    location.hash = hash;
  }, place);
  // The toolbar belongs to a selected picture, so the picture is clicked again after the restart.
  await frames().first().click();
  await expect.poll(tools).toEqual(["Configure quick tools"]);
});
