import { chmod, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { CanvasNode, Project } from "../../web/src/types/canvas.ts";
import type { FormPart } from "../stand-ins/contract.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { CHROMIUM } from "../support/chromium.ts";
import { FirstMinutes } from "../support/first-minutes.ts";
import { cubeGlb } from "../support/glb.ts";
import { Program } from "../support/program.ts";

const MODELS = 20;
/** Without a graphics card the browser draws with the processor, slowly on a busy machine. */
const SLOW = { timeout: 120_000 };
let folder: string;
let standIns: StandIns;
let program: Program;
let page: Page;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "lumavane-models-"));
  // Where there is no graphics card, this lets the browser draw without one.
  const browser = join(folder, "browser");
  // A script can add a flag where the program takes only the path of a browser. With exec the
  // browser takes the place of the shell, so signals to the process reach it, and "$@" passes on
  // each argument unchanged.
  await writeFile(browser, `#!/bin/sh\nexec '${CHROMIUM.executablePath}' --ignore-gpu-blocklist "$@"\n`);
  // A written file isn't executable by default, and the program has to start this one.
  await chmod(browser, 0o755);
  standIns = await startStandIns();
  program = await Program.start({ env: { SERVICE_openai: standIns.url, LUMAVANE_BROWSER: browser } });
  page = await program.page();
});
afterAll(async () => {
  await program?.dispose();
  await standIns?.close();
  await rm(folder, { recursive: true, force: true });
});

/** The nodes as they are kept, and how many pictures are. */
async function kept(): Promise<{ nodes: CanvasNode[]; pictures: number }> {
  // Opening without a version takes the database as it is. Both requests are made in the same
  // turn, since an IndexedDB transaction ends once it has nothing left to do. The connection is
  // closed so that it can't hold up a later upgrade or deletion.
  const [text, pictures] = await page.evaluate(async () => {
    const result = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve) => {
        request.onsuccess = () => resolve(request.result);
      });
    const database = await result(indexedDB.open("lumavane"));
    const stores = database.transaction(["app_state", "image_files"]);
    const found = await Promise.all([
      result(stores.objectStore("app_state").get("lumavane:canvas_store")),
      result(stores.objectStore("image_files").count()),
    ]);
    database.close();
    return found;
  });
  const projects: Project[] = JSON.parse(String(text)).state.projects;
  return { nodes: projects.flatMap(({ canvases }) => canvases).flatMap(({ nodes }) => nodes), pictures };
}
/**
 * A model that was never turned has no camera and gives undefined. The canvas may hold only 3D
 * nodes here, as reading the camera of any other would throw.
 */
const cameras = async () =>
  (await kept()).nodes.map(({ metadata }) => (metadata.model3d as { camera?: object }).camera);

/** The colour in the middle of each model. */
const middles = () =>
  page.locator("[data-node-type='3d'] canvas").evaluateAll((drawings) =>
    (drawings as HTMLCanvasElement[]).map((drawing) => {
      // Gives one pixel as text such as "255,0,0,255". Without a 2D context it gives an empty
      // text, which doesn't match the expected colour, so the poll goes on.
      const pixel = drawing.getContext("2d")?.getImageData(drawing.width / 2, drawing.height / 2, 1, 1).data;
      return [...(pixel ?? [])].join();
    }),
  );
/**
 * Opaque red is what the middle of each cube shows until it is turned.
 */
const RED = "255,0,0,255";

test("twenty models are drawn, one is turned and stays so, and what is made of it gets its four views", async () => {
  const user = new FirstMinutes(page);
  await user.speakEnglish();
  await user.enterKey("models");
  await user.saveKey();
  await user.createCanvas();
  // Small enough for all of them to be in view.
  await page.mouse.move(400, 400);
  // With Control held, the wheel zooms the canvas instead of scrolling it.
  await page.keyboard.down("Control");
  await page.mouse.wheel(0, 200);
  await page.keyboard.up("Control");
  await page.evaluate(
    ([bytes, count]) => {
      // A real drag from outside the browser can't be made here, so the files are put into a
      // DataTransfer by hand and both events carry it. The event goes to the element that lies
      // under the given point, as with a real drop.
      const dataTransfer = new DataTransfer();
      for (let i = 0; i < count; i++) {
        dataTransfer.items.add(new File([new Uint8Array(bytes)], `Cube ${i}.glb`, { type: "model/gltf-binary" }));
      }
      const place = { clientX: 500, clientY: 250, bubbles: true, cancelable: true };
      const target = document.elementFromPoint(place.clientX, place.clientY);
      for (const type of ["dragover", "drop"]) target?.dispatchEvent(new DragEvent(type, { ...place, dataTransfer }));
    },
    [[...cubeGlb()], MODELS] as const,
  );
  await expect.poll(middles, SLOW).toEqual(Array(MODELS).fill(RED));
  // Four views are stored for each model, 80 pictures for the twenty.
  await expect.poll(async () => (await kept()).pictures, SLOW).toBe(4 * MODELS);

  await page.locator("[data-node-type='3d']").last().click();
  await page.getByRole("button", { name: /^Move mode is active/ }).click();
  const model = await page.locator("[data-node-type='3d'] canvas").last().boundingBox();
  if (!model) throw new Error("The model isn't shown");
  // The drag starts a third of the way across and goes 60 pixels to the right. The ten steps give
  // the page moves in between, as a hand would.
  const [x, y] = [model.x + model.width / 3, model.y + model.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 60, y, { steps: 10 });
  await page.mouse.up();
  await expect.poll(async () => (await cameras()).filter(Boolean).length).toBe(1);
  // The turned model gets four new pictures and the old ones stay: 84 in all.
  await expect.poll(async () => (await kept()).pictures).toBe(4 * MODELS + 4);
  const shown = await middles();
  expect(shown.filter((colour) => colour !== RED)).toHaveLength(1);

  // Only the hash is carried over, so the test doesn't rely on the rest of the address being the
  // same after a restart.
  const place = new URL(page.url()).hash;
  page = await program.restart();
  await page.evaluate((hash) => {
    location.hash = hash;
  }, place);
  await page.getByRole("button", { name: "Close Agent", pressed: true }).click();
  // Compares the colours of all twenty, so the turned cube must look as it did and the others must
  // still be red.
  await expect.poll(middles, SLOW).toEqual(shown);
  // After a restart there is nothing to undo, so the key must not turn the model back. Since no
  // event tells that nothing happens, the test waits two seconds before it looks.
  await page.keyboard.press("Control+z");
  await page.waitForTimeout(2000);
  expect(await middles()).toEqual(shown);
  // Still 84: opening the canvas again draws the models without storing their views anew.
  expect((await kept()).pictures).toBe(4 * MODELS + 4);

  // A press on the model itself turns it, and opens no panel.
  const last = page.locator("[data-node-type='3d']").last();
  await last.click();
  await page.getByRole("button", { name: /^Interaction mode is active/ }).click();
  // The click before switched the mode, so this press is the one that has to open the panel.
  await last.click();
  await page.getByRole("textbox", { name: "Describe the image you want to generate" }).fill("a cube in the rain");
  await page.getByRole("button", { name: "Generate", exact: true }).click();
  const edits = () => standIns.requests.filter(({ path }) => path.endsWith("/images/edits"));
  await expect.poll(() => edits().length).toBeGreaterThan(0);
  const parts = edits()[0]?.body as FormPart[];
  // In a form only files have a filename, so this counts the pictures sent along: one for each
  // view of the turned cube.
  expect(parts.filter((part) => "filename" in part)).toHaveLength(4);
}, 400_000);

test("without a graphics card a 3D node says why there is nothing to see", async () => {
  // Its own program, because the shared one runs with the flag that lets it draw without a
  // graphics card.
  const plain = await Program.start();
  try {
    const user = new FirstMinutes(await plain.page());
    await user.speakEnglish();
    await user.createCanvas();
    await user.button("Add node").click();
    await user.page.getByRole("menuitem", { name: "3D Model" }).click();
    // Asks the browser itself, so the test expects the right text on a machine with a graphics
    // card as well as on one without.
    const hasWebgl = await user.page.evaluate(() => new OffscreenCanvas(1, 1).getContext("webgl2") !== null);
    const text = hasWebgl
      ? "Upload GLB model"
      : "This browser doesn't support WebGL, so the 3D model can't be displayed";
    await user.page.getByText(text).waitFor();
  } finally {
    await plain.dispose();
  }
});
