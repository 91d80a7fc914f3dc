/*
 * Runs the picture editors in a real browser: crop, split, mask and upscale are opened from the
 * mounted canvas page and judged by what the user sees and by the nodes in the board's state. Each
 * test begins with openCanvasWith, which creates a project with one selected picture and puts its
 * canvas into a variable that the helpers read. Input goes in two ways: userEvent for keys and
 * ordinary clicks, and hand-made wheel and pointer events where exact distances count. Everything
 * a test adds to the body itself it has to remove again, as the cleanup here empties only the
 * project list.
 */
import { MemoryRouter, Route, Routes } from "react-router";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { setImageBlob, uploadImage } from "../../project/media/image-store.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { buildImageMetadata } from "../../project/model/node-metadata.ts";
import { fitSizeInBox } from "../../project/model/node-size.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode, Size } from "../../types/canvas.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { Notices } from "../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { duplicateNode } from "../open/actions/duplicate-node.ts";
import { type LentCanvas, lentCanvas } from "../open/canvas-host.ts";
import { CanvasPage } from "../page/canvas-page.tsx";
import { splitToNodes } from "./results.ts";
import "../../app/styles.css";

beforeAll(() => {
  setUiLanguage("en-US");
  registerBuiltinNodeTypes();
});
afterEach(() => useProjectStore.setState({ projects: [] }));

/**
 * A real, decodable picture of exactly this size: the editors read its pixels, so a made-up blob
 * wouldn't do. The size comes back in the assertions as natural width and height.
 */
async function drawn({ width, height }: Size): Promise<Blob> {
  const surface = new OffscreenCanvas(width, height);
  const context = surface.getContext("2d");
  if (!context) throw new Error("no surface");
  context.fillStyle = "teal";
  context.fillRect(0, 0, width, height);
  return surface.convertToBlob();
}

/**
 * Set anew by openCanvasWith. The helpers below read it when they are called, so they follow the
 * canvas of the running test but fail before one is open.
 */
let canvas: LentCanvas;
const state = () => canvas.board.getState();
/**
 * Just enough of each node to compare. The size is that of the picture in its own pixels, not that
 * of the node on the canvas, and the length of the list counts every node on the board.
 */
const pictures = () =>
  state().nodes.map(({ title, position, metadata }) => ({
    title,
    position,
    size: [metadata.naturalWidth, metadata.naturalHeight],
  }));
/**
 * Without the exact match "Crop" would also find "Crop into a new node".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });

/** The page of a canvas with one picture on it, which is selected. */
async function openCanvasWith(size: Size) {
  // A fixed window, because the tests work with distances on the screen and with pictures that are
  // fitted into the room there is.
  await page.viewport(1280, 800);
  // The project is created only after the store has reported that its saved state is loaded.
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  const { createProject, updateCanvas } = useProjectStore.getState();
  const { projectId, canvasId } = createProject("p");
  // Three forms of one prompt: the wording that was sent, the text as typed, and a mention that
  // points to a node "gone", which isn't on this canvas. The crop test checks which of them a new
  // node inherits.
  const prompt = "Only where it is masked: Image 1";
  const typedPrompt = { text: "Image 1", sent: prompt };
  const mentions = { text: "Image 1", nodes: { "Image 1": "gone" } };
  const metadata = { ...buildImageMetadata(await uploadImage(await drawn(size))), prompt, typedPrompt, mentions };
  const node = createCanvasNode("image", { x: 0, y: 0 }, metadata);
  // The fixed id lets tests select and look up the picture. Size and position come after the
  // spread, so they win over whatever the factory has chosen.
  const photo = {
    ...node,
    id: "photo",
    title: "Photo",
    ...fitSizeInBox(size.width, size.height),
    position: { x: 0, y: 0 },
  };
  updateCanvas(projectId, canvasId, { nodes: [photo], viewport: { x: 60, y: 120, k: 0.5 } });
  await render(
    <MemoryRouter initialEntries={[`/canvas/${projectId}/${canvasId}`]}>
      <div style={{ position: "fixed", inset: 0 }}>
        <Routes>
          <Route path="/canvas/:projectId/:canvasId" element={<CanvasPage />} />
        </Routes>
      </div>
      <Notices />
      <Questions />
    </MemoryRouter>,
  );
  // The canvas can be borrowed only once the mounted page has lent it, so this waits until there
  // is one.
  canvas = await vi.waitUntil(() => lentCanvas(canvasId));
  // The editor buttons work on the selected picture, so without this the tests would have nothing
  // to open.
  canvas.board.set({ selectedNodeIds: new Set(["photo"]) });
}

const viewport = () => document.querySelector<HTMLElement>(".picture-viewport") as HTMLElement;
/**
 * A snapshot, not a live value: keep one from before a gesture and call again afterwards to
 * compare.
 */
const stage = () => (document.querySelector(".picture-stage") as HTMLElement).getBoundingClientRect();
/**
 * Negative deltaY zooms in. The event has to bubble and be cancelable to behave like a real one,
 * which a listener may take for itself.
 */
const wheel = (deltaY: number, deltaX = 0) => {
  const { left, top } = viewport().getBoundingClientRect();
  const at = { clientX: left + 300, clientY: top + 200 };
  viewport().dispatchEvent(new WheelEvent("wheel", { deltaX, deltaY, ...at, bubbles: true, cancelable: true }));
};
/**
 * Goes straight to the target, whatever lies at these coordinates. All events share one pointerId,
 * since a gesture such as the brush's ignores other pointers. What is given in "more" comes last
 * and wins, as with buttons: 0 for a release.
 */
const press = (type: string, target: Element, x: number, y: number, more: PointerEventInit = {}) =>
  target.dispatchEvent(
    new PointerEvent(type, {
      pointerId: 1,
      buttons: 1,
      clientX: x,
      clientY: y,
      bubbles: true,
      cancelable: true,
      ...more,
    }),
  );
/**
 * Resolves in the next animation frame, after the callbacks that were already queued for it.
 */
const frame = () => new Promise(requestAnimationFrame);
/**
 * The press is at 500, 300 wherever the target stands, so only the distance means anything. The
 * waits give work that is put off to a frame the time to happen before the release and before the
 * caller measures.
 */
async function drag(target: Element, dx: number, dy: number) {
  press("pointerdown", target, 500, 300);
  press("pointermove", target, 500 + dx, 300 + dy);
  await frame();
  press("pointerup", target, 500 + dx, 300 + dy, { buttons: 0 });
  await frame();
}

test("a crop shows the size that it will have, and stands beside its picture", async () => {
  await openCanvasWith({ width: 1000, height: 500 });
  await button("Crop into a new node").click();
  // The crop begins with 76% of each side: 760 of 1000 and 380 of 500.
  await expect.element(page.getByText("Crop size 760 x 380")).toBeVisible();
  // However many ratios are tried before, each has the whole box.
  for (const ratio of ["9:16", "16:9", "9:16", "1:1"]) await button(ratio).click();
  // The largest square in the box of 760 x 380. Had each ratio been cut from the one before, 9:16
  // would have left a width of about 214, and the square could be no larger than that.
  await expect.element(page.getByText("Crop size 380 x 380")).toBeVisible();
  // Escape takes back the drag that is going on, and leaves the editor open.
  const corner = document.querySelector('[data-handle="se"]') as HTMLElement;
  press("pointerdown", corner, 500, 300);
  press("pointermove", corner, 450, 250);
  await expect.element(page.getByText("Crop size 380 x 380")).not.toBeInTheDocument();
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByText("Crop size 380 x 380")).toBeVisible();
  // The release of a drag that was already given up must change nothing: the crop below is still
  // 380 x 380.
  press("pointerup", corner, 450, 250, { buttons: 0 });
  await userEvent.keyboard("{ArrowRight}{Enter}");
  await expect.poll(pictures).toHaveLength(2);
  // The arrow key has moved the frame without changing its size. The new node is level with the
  // picture and to the right of it.
  expect(pictures()[1]).toEqual({ title: "Cropped Image", position: { x: 736, y: 0 }, size: [380, 380] });
  // The picture that the prompt means isn't there: neither is the crop called so, nor what it was cut from.
  expect(state().nodes[1]?.metadata.prompt).toBe("Image 1");
  await expect.element(page.getByRole("textbox")).toHaveTextContent("Image 3");
});

test("the pieces of a picture come into view, if the user hasn't gone on elsewhere", async () => {
  await openCanvasWith({ width: 1000, height: 500 });
  const { board, camera } = canvas;
  const start = { x: 500, y: 600, k: 1 };
  const split = async (meanwhile = () => {}) => {
    camera.set(start);
    board.set({ selectedNodeIds: new Set(["photo"]) });
    const photo = board.node("photo") as CanvasNode;
    // One cut in the middle each way makes four pieces.
    const done = splitToNodes(canvas, photo, { horizontalLines: [0.5], verticalLines: [0.5] });
    // Runs while the split is still on its way, which is where a user would click elsewhere.
    meanwhile();
    await done;
    // The camera may still be gliding when the nodes are there, so it is read only after it has
    // had time to come to rest.
    await new Promise((resolve) => setTimeout(resolve, 400));
    return camera.get();
  };
  // With the selection given up in the meantime, the view must stay exactly where it was.
  expect(await split(() => board.set({ selectedNodeIds: new Set() }))).toEqual(start);
  await split();
  const { x, y, width, height } = camera.visible();
  // The last piece is the one furthest to the right and down, so its far corner is the one to
  // check.
  const last = board.getState().nodes.at(-1) as CanvasNode;
  expect(last.position.x + last.width).toBeLessThan(x + width);
  expect(last.position.y + last.height).toBeLessThan(y + height);
});

test("the wheel zooms by its way, a drag moves the picture, and Space belongs to the hand", async () => {
  await openCanvasWith({ width: 1000, height: 500 });
  await button("Split the image by rows and columns").click();
  const zoom = page.getByRole("button", { name: /^\d+%$/ });
  // 100% means the picture as fitted into the viewport, not its own pixels.
  await expect.element(zoom).toHaveTextContent("100%");
  const fitted = stage().width;
  // A wheel that turns only sideways must not zoom.
  wheel(0, 300);
  expect(stage().width).toBe(fitted);
  // Twenty steps of 5 add up to 100 and give the same 120% as one whole notch, so the zoom goes by
  // distance and not by the number of events.
  for (let i = 0; i < 20; i += 1) wheel(-5);
  await expect.element(zoom).toHaveTextContent("120%");
  wheel(-100);
  wheel(-100);

  const before = stage();
  await drag(viewport(), -40, 0);
  expect(stage().left).toBeCloseTo(before.left - 40);
  // The line lies under the pointer, but while Space is held the press is the view's.
  await userEvent.click(button("Zoom in"));
  await userEvent.keyboard("[Space>]");
  // Three notches and one press of the button, each by 1.2: 1.2 x 1.2 x 1.2 x 1.2 = 2.0736.
  await expect.element(zoom).toHaveTextContent("207%");
  const line = document.querySelector('.cut-line[data-axis="vertical"]') as HTMLElement;
  const held = stage();
  await drag(line, 30, 0);
  expect(stage().left).toBeCloseTo(held.left + 30);
  await userEvent.keyboard("[/Space]");
  // The drag began on a cut line, yet nothing can be undone: the picture moved and the line did
  // not.
  await expect.element(button("Undo line change")).toBeDisabled();
});

test("the keys of an editor work on its lines, and the canvas beneath hears none", async () => {
  await openCanvasWith({ width: 1000, height: 500 });
  await button("Split the image by rows and columns").click();
  await page.getByLabelText("Columns", { exact: true }).fill("4");
  const lines = () => document.querySelectorAll(".cut-line").length;
  // Four columns need three cuts; the fourth line is the one across.
  await expect.poll(lines).toBe(4);
  // The focus is still in the number field, so this key edits text and must not take a line away.
  await userEvent.keyboard("{Delete}");
  const line = document.querySelector('.cut-line[data-axis="vertical"]') as HTMLElement;
  await drag(line, 20, 0);
  // Whoever presses the picture has left the field.
  await userEvent.keyboard("{Delete}");
  await expect.poll(lines).toBe(3);
  await userEvent.keyboard("{Delete}{Control>}zz{/Control}");
  await expect.poll(lines).toBe(4);
  // The picture is still selected on the canvas beneath, so a Delete that got through would have
  // removed it.
  expect(pictures()).toHaveLength(1);
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByText("Split image")).not.toBeInTheDocument();
  // The canvas has the keys again: whoever wants to move the view presses no button.
  await expect.element(page.getByRole("application")).toHaveFocus();
  // If the focus had gone back to the button that opened the editor, Space would press it and the
  // editor would be open again.
  await userEvent.keyboard(" ");
  expect(state().editor).toBeNull();
  expect(pictures()).toHaveLength(1);
});

test("under an editor nothing is selected, copied or pasted", async () => {
  await openCanvasWith({ width: 1000, height: 500 });
  const label = document.createElement("p");
  label.textContent = "Somewhere on the page";
  document.body.append(label);
  // Tells whether someone on the page claimed the event by preventing its default. It carries its
  // own data and leaves the system's clipboard alone.
  const insert = (type: "copy" | "paste") => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "words");
    const event = new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true });
    label.dispatchEvent(event);
    return event.defaultPrevented;
  };
  await button("Crop into a new node").click();
  await expect.element(page.getByRole("dialog")).toBeVisible();
  await userEvent.keyboard("{Control>}a{/Control}");
  expect([getSelection()?.isCollapsed, insert("copy"), insert("paste")]).toEqual([true, false, false]);
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  // The values are read from left to right, so the count already includes the node that the paste
  // has added.
  expect([insert("copy"), insert("paste"), pictures().length]).toEqual([true, true, 2]);
  label.remove();
});

test("what was begun isn't lost by a key that was meant for something else", async () => {
  await openCanvasWith({ width: 1000, height: 500 });
  await button("Paint a mask and edit the selected area").click();
  const instructions = page.getByLabelText("Edit instructions");
  await instructions.fill("a red house");
  const question = page.getByRole("alertdialog", { name: "Discard this edit?" });
  await userEvent.keyboard("{Escape}");
  await expect.element(question).toBeVisible();
  // The question has the keys now: Space presses its button, and moves no picture.
  await userEvent.keyboard(" ");
  await expect.element(question).not.toBeInTheDocument();
  await expect.element(instructions).toHaveValue("a red house");

  // A button that is switched off by its own press leaves the focus to nobody.
  (document.activeElement as HTMLElement).blur();
  await userEvent.keyboard("{Delete}");
  // With the focus on no element, the key must still not reach the canvas and delete the selected
  // picture.
  expect(pictures()).toHaveLength(1);
  await userEvent.keyboard("{Escape}");
  await question.getByRole("button", { name: "Discard" }).click();
  await expect.element(instructions).not.toBeInTheDocument();
});

test("a local edit that the mouse's back button took away waits for its picture, until it is discarded", async () => {
  await openCanvasWith({ width: 1000, height: 500 });
  const open = () => button("Paint a mask and edit the selected area").click();
  const instructions = page.getByLabelText("Edit instructions");
  const undo = button("Undo the last stroke");
  await open();
  // The layer is there only when the picture has a size and isn't missing, so a stroke has to wait
  // for it.
  const layer = page.elementLocator(await vi.waitUntil(() => document.querySelector(".mask-layer")));
  const [sourcePosition, targetPosition] = [300, 400].map((at) => ({ x: at, y: at }));
  await userEvent.dragAndDrop(layer, layer, { sourcePosition, targetPosition });
  await instructions.fill("a red house");
  // Takes the editor away from outside, past its own closing, so nothing forgets the draft.
  canvas.board.set({ editor: null });
  await expect.element(instructions).not.toBeInTheDocument();
  // The copy shows the same picture but is another node, and it is now the selected one. Drafts
  // are kept by node and picture, so its editor opens empty.
  duplicateNode(canvas, "photo");
  await open();
  await expect.element(instructions).toHaveValue("");
  await button("Cancel").click();
  canvas.board.set({ selectedNodeIds: new Set(["photo"]) });
  await open();
  await expect.element(instructions).toHaveValue("a red house");
  await expect.element(undo).toBeEnabled();
  // Cancel is a decision, unlike the removal above: it forgets words and strokes alike.
  await button("Cancel").click();
  await open();
  await expect.element(instructions).toHaveValue("");
  await expect.element(undo).toBeDisabled();
});

test("the side of a crop that isn't pulled stays, and an upright crop is no taller than other pictures", async () => {
  await openCanvasWith({ width: 1601, height: 1001 });
  await button("Crop into a new node").click();
  const handle = await vi.waitUntil(() => document.querySelector('[data-handle="w"]'));
  // Collects the distinct values of the right edge over thirty small moves of the left one. A
  // rounding that made it tremble would add a second value.
  const sides = new Set<string>();
  press("pointerdown", handle, 300, 300);
  for (let x = 300; x < 360; x += 2) {
    press("pointermove", handle, x, 300);
    await frame();
    sides.add(document.querySelector<HTMLElement>(".crop-overlay")?.style.getPropertyValue("--right") ?? "");
  }
  press("pointerup", handle, 360, 300, { buttons: 0 });
  expect(sides.size).toBe(1);
  await button("9:16").click();
  await button("Crop").click();
  await expect.poll(pictures).toHaveLength(2);
  // The crop starts at about 760 pixels of height here, more than a node may have, so the limit is
  // really put to use.
  expect(state().nodes[1]?.height).toBeLessThanOrEqual(640);
});

test("a picture that can't be read ends with a notice and no node", async () => {
  await openCanvasWith({ width: 300, height: 200 });
  await button("Increase image resolution").click();
  // The long side becomes 1024 and the other follows: 200 x 1024 / 300 = 682.67, rounded to 683.
  await expect.element(page.getByText("1024 x 683 px")).toBeVisible();
  const { storageKey = "" } = canvas.board.node("photo")?.metadata ?? {};
  // Replaces the stored file only after the editor has shown its sizes, so the failure comes when
  // the upscaling reads it.
  await setImageBlob(storageKey, new Blob(["broken"], { type: "image/png" }));
  await button("Generate upscaled image").click();
  await expect.element(page.getByText("Failed to read image")).toBeVisible();
  expect(pictures()).toHaveLength(1);
});

test("undo in an editor leaves alone what was typed beneath it", async () => {
  await openCanvasWith({ width: 1000, height: 500 });
  const field = document.body.appendChild(document.createElement("textarea"));
  // Typed with real keys, because only then has the browser a step of its own to undo. A value set
  // by script would prove nothing.
  field.focus();
  await userEvent.keyboard("a red house");
  await button("Crop into a new node").click();
  await expect.element(page.getByText("Crop size 760 x 380")).toBeVisible();
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(field.value).toBe("a red house");
  field.remove();
});
