import { expect, test } from "vitest";
import type { Point } from "../../web/src/types/canvas.ts";
import type { FormPart, StandInRequest } from "../stand-ins/contract.ts";
import {
  button,
  control,
  openWith,
  page,
  program,
  restart,
  standIns,
  startProgram,
  user,
} from "../support/running-program.ts";

/**
 * The picture is drawn in this size, and pixelAt and the expected mask count on it.
 */
const WIDTH = 1200;
const HEIGHT = 800;
const SERVICES = ["openai", "gemini", "hiapi", "hiapi-catalog"];
// env is a function, so the address is read when the program is started and not while this file
// loads.
startProgram({ env: () => Object.fromEntries(SERVICES.map((name) => [`SERVICE_${name}`, standIns.url])) });

const posts = (key: string): StandInRequest[] =>
  standIns.requests.filter((request) => request.method === "POST" && request.key === key);

/** A new canvas with one drawn picture on it, selected, and the model that new pictures are made with. */
async function openPicture(key: string, imageModel: string): Promise<void> {
  const image = (name: string) => [{ name, capability: "image" }];
  // The model passed in names one of these channels by its id, as in "gem::gemini-3-pro-image".
  const channels = [
    { id: "own", apiKey: key, baseUrl: standIns.url, models: image("gpt-image-2") },
    { id: "gem", apiFormat: "gemini", apiKey: key, baseUrl: standIns.url, models: image("gemini-3-pro-image") },
    { id: "hi", provider: "hiapi", apiKey: key, models: image("flux-2/text-to-image") },
  ];
  await page.evaluate(() => {
    // Puts both tools the tests press, the mask and the angle, into the picture's quick bar.
    localStorage.setItem("canvas-image-quick-tools-v7", '{"ids":["maskEdit","angle"],"showLabels":false}');
    location.hash = "/projects";
  });
  await openWith({ channels, imageModel });
  await user.createCanvas();
  // The function runs in the browser and can't see the constants of this file, so the size is
  // handed over as an argument.
  await page.evaluate(
    async ([width, height]) => {
      const surface = new OffscreenCanvas(width, height);
      const context = surface.getContext("2d");
      if (!context) throw new Error("no surface");
      context.fillStyle = "teal";
      context.fillRect(0, 0, width, height);
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([await surface.convertToBlob()], "photo.png", { type: "image/png" }));
      const at = { clientX: 400, clientY: 400, bubbles: true, cancelable: true };
      document.querySelector(".canvas-surface")?.dispatchEvent(new DragEvent("drop", { dataTransfer, ...at }));
    },
    [WIDTH, HEIGHT] as const,
  );
  // The drop is handled in its own time; the tool's button tells that the picture is there and
  // selected.
  await button("Paint a mask and edit the selected area").waitFor();
}

const stage = () => page.locator(".picture-stage");
/** Which pixel of the picture lies there on the screen. */
async function pixelAt({ x, y }: Point): Promise<Point> {
  const box = await stage().boundingBox();
  if (!box) throw new Error("The editor shows no picture");
  // Zoom and position are both in the box. With a box 600 wide starting at 100, x = 400 is (300 /
  // 600) × 1200 = 600.
  return { x: ((x - box.x) / box.width) * WIDTH, y: ((y - box.y) / box.height) * HEIGHT };
}

/** Opens the editor, and tells where the middle of its view is. */
async function openMask(): Promise<Point> {
  await button("Paint a mask and edit the selected area").click();
  const box = await page.locator(".picture-viewport").boundingBox();
  if (!box) throw new Error("The editor has no view");
  // The size is shown in words, so waiting for it makes sure the right picture is open before
  // anything is painted.
  await page.getByText("1200 x 800px").waitFor();
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}
const describe = (text: string) => page.getByLabel("Edit instructions").fill(text);

interface SentEdit {
  prompt: string;
  picture: string;
  mask: string;
}
/**
 * A part that is missing becomes an empty text, so a mask of "" means that none was sent. Any
 * other path fails here.
 */
function editIn({ path, body }: StandInRequest): SentEdit {
  expect(path).toBe("/v1/images/edits");
  const parts = body as FormPart[];
  const file = (name: string) =>
    parts.flatMap((part) => (part.name === name && "base64" in part ? part.base64 : []))[0];
  const [prompt = ""] = parts.flatMap((part) => (part.name === "prompt" && "value" in part ? part.value : []));
  return { prompt, picture: file("image") ?? "", mask: file("mask") ?? "" };
}
/** The size of a mask, all the alphas in it, and the one at that pixel. */
const lookAtMask = (mask: string, at: Point) =>
  page.evaluate(
    async ({ base64, x, y }) => {
      const bitmap = await createImageBitmap(await (await fetch(`data:image/png;base64,${base64}`)).blob());
      const { width, height } = bitmap;
      const context = new OffscreenCanvas(width, height).getContext("2d");
      context?.drawImage(bitmap, 0, 0);
      const alphas = context?.getImageData(0, 0, width, height).data.filter((_, i) => i % 4 === 3) ?? [];
      // Row times width plus column: pixel (600, 400) is at 400 × 1200 + 600 = 480600.
      const there = alphas[Math.floor(y) * width + Math.floor(x)];
      // A soft edge would show up as a third value among the alphas.
      return { width, height, alphas: [...new Set(alphas)].sort(), there, corner: alphas[0] };
    },
    { base64: mask, ...at },
  );

test("the hand zooms, moves and paints, and each key goes where it belongs", async () => {
  await openPicture("hand", "own::gpt-image-2");
  const middle = await openMask();
  const instructions = page.getByLabel("Edit instructions");
  // Typed key by key, because Space also has a meaning for the picture and must still reach the
  // text field.
  await instructions.pressSequentially("a b");
  expect(await instructions.inputValue()).toBe("a b");

  await page.mouse.move(middle.x, middle.y);
  // Twenty small turns of 5 make 100, which enlarges by 1.2 just as one turn of 100 does further
  // down.
  for (let i = 0; i < 20; i += 1) await page.mouse.wheel(0, -5);
  await button("120%").waitFor();
  await page.mouse.wheel(100, 0);
  for (let i = 0; i < 3; i += 1) await button("Zoom in").click();
  // Each press enlarges by 1.2 as well: 120 × 1.2 × 1.2 × 1.2 = 207.36. The turn of the wheel
  // after it gives 248.8, shown as 249%.
  await button("207%").waitFor();
  const point = { x: middle.x + 90, y: middle.y - 60 };
  const before = await pixelAt(point);
  await page.mouse.move(point.x, point.y);
  await page.mouse.wheel(0, -100);
  await button("249%").waitFor();
  const after = await pixelAt(point);
  // The pixel under the pointer has to stay there while zooming, within one pixel of the picture.
  expect(Math.hypot(after.x - before.x, after.y - before.y)).toBeLessThan(1);

  // A press on the picture takes the keys from the text field.
  await page.mouse.click(point.x, point.y);
  await expect.poll(() => button("Undo the last stroke").isEnabled()).toBe(true);
  const box = await stage().boundingBox();
  // While Space is held, a drag moves the picture instead of painting, by just as much as the hand
  // moved.
  await page.keyboard.down("Space");
  await page.mouse.down();
  await page.mouse.move(point.x + 40, point.y + 20, { steps: 4 });
  await page.mouse.up();
  await page.keyboard.up("Space");
  const moved = await stage().boundingBox();
  expect([(moved?.x ?? 0) - (box?.x ?? 0), (moved?.y ?? 0) - (box?.y ?? 0)]).toEqual([40, 20]);
  await page.keyboard.press("Control+z");
  // One undo leaves nothing to undo: the drag with Space added no stroke to the single click. The
  // text field, which has lost the keys, keeps its words.
  await expect.poll(() => button("Undo the last stroke").isEnabled()).toBe(false);
  expect(await instructions.inputValue()).toBe("a b");

  // With Alt the hand pulls the brush to another size.
  await page.keyboard.down("Alt");
  await page.mouse.down();
  // The pointer still stands where the last drag ended, so this pulls it 31 to the right and not
  // up or down.
  await page.mouse.move(point.x + 40 + 31, point.y + 20);
  await page.mouse.up();
  await page.keyboard.up("Alt");
  await page.getByText("132px", { exact: true }).waitFor();

  // What was written isn't lost to a press beside the editor.
  await page.mouse.click(5, 5);
  expect(await instructions.inputValue()).toBe("a b");
  await button("Cancel").click();
  await stage().waitFor({ state: "detached" });
});

test("what is painted is sent as a mask, and sent again after a failure and a restart", async () => {
  await openPicture("mask", "own::gpt-image-2");
  const { x, y } = await openMask();
  // The missing instructions are told first, and the text field gets the focus, so typing can go
  // on at once.
  await button("Edit with AI").click();
  await page.getByText("Enter edit instructions").waitFor();
  await page.locator("textarea:focus").waitFor();
  await page.keyboard.type("make it red");
  await page.mouse.click(x, y);
  await button("Eraser").click();
  // Erasing the same spot leaves a stroke in the history but nothing painted, which must count as
  // an empty mask.
  await page.mouse.click(x, y);
  await button("Edit with AI").click();
  await page.getByText("Paint the area to edit first").waitFor();
  expect(posts("mask")).toEqual([]);

  await button("Brush").click();
  // Painting while zoomed in shows whether the mask is kept in pixels of the picture rather than
  // of the screen.
  for (let i = 0; i < 4; i += 1) await button("Zoom in").click();
  await page.mouse.move(x - 50, y);
  await page.mouse.down();
  await page.mouse.move(x + 50, y + 30, { steps: 5 });
  await page.mouse.up();
  // Worked out now, since it needs the box of the picture, which is gone once the editor closes.
  const painted = await pixelAt({ x: x + 50, y: y + 30 });
  await control("/__next", { key: "mask", reply: { status: 500, body: { error: { message: "too busy" } } } });
  await button("Edit with AI").click();
  const retry = () => page.locator("[data-node-type=image]").getByRole("button", { name: "Retry" });
  await retry().waitFor();
  await page.getByText("make it red", { exact: true }).first().waitFor();
  // One request and no more: after the failure the program waits for Retry instead of asking again
  // by itself.
  const [first, ...more] = posts("mask").map(editIn);
  if (!first) throw new Error("Nothing was sent");
  expect(more).toEqual([]);
  expect(first.prompt).toMatch(
    /Only modify the transparent masked area and keep everything else unchanged\. make it red$/,
  );
  const mask = await lookAtMask(first.mask, painted);
  // The mask has the picture's full size and is transparent where the stroke ended, opaque in the
  // untouched corner, and nothing in between.
  expect(mask).toEqual({ width: WIDTH, height: HEIGHT, alphas: [0, 255], there: 0, corner: 255 });

  const canvas = page.url();
  await restart();
  await page.goto(canvas);
  await user.putAgentAway();
  await retry().click();
  await expect.poll(() => posts("mask")).toHaveLength(2);
  // Picture, mask and prompt are the same as the first time, so they must have been stored with
  // the failed result.
  expect(editIn(posts("mask")[1] as StandInRequest)).toEqual(first);
  await retry().waitFor({ state: "detached" });
});

test("a model that takes no mask says so on the result, where another one is chosen", async () => {
  await openPicture("other", "gem::gemini-3-pro-image");
  const { x, y } = await openMask();
  await page.mouse.click(x, y);
  await describe("make it red");
  await button("Edit with AI").click();
  // The first node is the picture itself, the second one the result.
  const result = page.locator("[data-node-type=image]").nth(1);
  await result.getByText("The Gemini API format does not support mask editing").waitFor();
  expect(posts("other")).toEqual([]);

  // The view goes to the result by itself.
  const retry = result.getByRole("button", { name: "Retry" });
  // A trial makes the checks of a click without clicking, so the button has to come into reach
  // first.
  await retry.click({ trial: true });
  await page.getByRole("button", { name: /gemini-3-pro-image/ }).click();
  await page.getByText("gpt-image-2").click();
  await retry.click();
  await expect.poll(() => posts("other")).toHaveLength(1);
  // The click in the middle of the view fell on the middle of the picture, (600, 400). Its mask
  // outlived the change of model.
  expect((await lookAtMask(editIn(posts("other")[0] as StandInRequest).mask, { x: 600, y: 400 })).there).toBe(0);
});

async function turnCamera() {
  await button("Generate another angle").click();
  const turn = async (slider: string, key: string, times: number) => {
    await page.getByRole("slider", { name: slider }).focus();
    // A press turns by one degree: 30 to the left are the "30 degrees left" in VIEW.
    for (let i = 0; i < times; i += 1) await page.keyboard.press(key);
  };
  await turn("Horizontal rotation", "ArrowLeft", 30);
  await turn("Pitch", "ArrowLeft", 9);
  await button("Wide-angle").click();
  await button("Generate with AI").click();
}
/**
 * Must agree with what turnCamera sets. It is looked for in the prompt and as the name of the
 * finished picture.
 */
const VIEW = "AI multi-angle: rotated 30 degrees left, eye-level view, camera distance 4.8, Wide-angle lens";

test("another view of a picture arrives although the program is killed meanwhile, and is paid once", async () => {
  await openPicture("angle", "own::gpt-image-2");
  await turnCamera();
  await page.getByRole("img", { name: VIEW }).waitFor();
  // Another angle is an edit of the whole picture, so no mask goes along.
  expect(editIn(posts("angle")[0] as StandInRequest)).toMatchObject({
    prompt: expect.stringContaining(VIEW),
    mask: "",
  });

  await openPicture("long", "hi::flux-2/text-to-image");
  // Set before the order, so the task can't be done before the program is killed.
  await control("/__tasks", { key: "long", state: "running" });
  await turnCamera();
  await page.getByText("Generating").waitFor();
  const canvas = page.url();
  await program.kill();
  // The task ends while no program is running, so the result has to be fetched after the restart.
  await control("/__tasks", { key: "long", state: "done" });
  await restart();
  await page.goto(canvas);
  await page.getByRole("img", { name: VIEW }).waitFor();
  // Asking how a task is doing is no POST. A second entry here would be a second order, and a
  // second payment.
  expect(posts("long").map(({ path }) => path)).toEqual(["/v1/tasks"]);
});
