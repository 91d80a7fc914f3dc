/*
 * Tests 3D nodes in a browser page by the colours of a cube: each side has its own, so the pixel
 * in the middle of a drawing tells which way the model is turned. `show` mounts a canvas, the
 * import adds the cube's node, and the tests poll `seen`, `record` and `viewKeys`, because
 * loading, drawing and storing end at times of their own. The same check reads the live canvas and
 * the stored pictures. `canvas` is shared, and `show` replaces it.
 */
import { afterEach, beforeAll, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { CUBE_COLOURS, cubeGlb } from "../../../../../tests/support/glb.ts";
import { captureModel3dViews, keepModel3dViews, model3dOf } from "../../../project/media/model3d-views.ts";
import { registerBuiltinNodeTypes } from "../../../project/model/builtin-node-types.ts";
import type { CanvasNode, NodeMetadata } from "../../../types/canvas.ts";
import { setUiLanguage } from "../../../ui/i18n/runtime.ts";
import { nodeReferenceInputs } from "../../generation/upstream-inputs.ts";
import { importFilesIntoNode } from "../../open/actions/import-into-node.ts";
import { createBoard } from "../../open/board.ts";
import { CanvasContext } from "../../open/canvas-context.ts";
import { type OpenCanvas, openCanvas } from "../../open/open-canvas.ts";
import { NodeControls } from "../../page/node-controls.tsx";
import { CanvasSurface } from "../../surface/canvas-surface.tsx";
import { NodeFrame } from "../node-frame.tsx";
import { showModels } from "./show-models.ts";
import "../../page/provided-editors.ts";
import "../../../app/styles.css";

const CUBE = new File([cubeGlb()], "Cube.glb");
/**
 * A quarter turn to the cube's left side: the unseen model that is given this pose must have
 * "left" as its first picture.
 */
const TURNED = { azimuth: -90, elevation: 0, distanceRatio: 2.6 };
let canvas: OpenCanvas;

async function show(nodes: readonly CanvasNode[]) {
  await page.viewport(1000, 800);
  canvas = openCanvas({
    projectId: "p",
    canvasId: "c",
    content: { ...createBoard().getState(), nodes },
    viewport: { x: 0, y: 0, k: 1 },
  });
  return render(
    <CanvasContext value={canvas}>
      <div style={{ position: "fixed", inset: 0 }}>
        <CanvasSurface Frame={NodeFrame} onDropFiles={() => undefined} />
        <NodeControls />
      </div>
    </CanvasContext>,
  );
}
const model = () => page.getByRole("img", { name: "Cube.glb" });
const node = () => canvas.board.getState().nodes[0] as CanvasNode;
const record = () => model3dOf(node());
const setMetadata = (patch: NodeMetadata) =>
  canvas.board.settle(({ nodes }) => ({
    nodes: nodes.map((one) => ({ ...one, metadata: { ...one.metadata, ...patch } })),
  }));

type Side = keyof typeof CUBE_COLOURS | undefined;
/**
 * A channel may be off by less than 8: for a value of 200, pixels from 193 to 207 match and 208
 * doesn't. A pixel near no side's colour gives undefined, so a poll goes on while the canvas is
 * still blank.
 */
const sideOf = (pixel: ArrayLike<number>): Side =>
  (Object.keys(CUBE_COLOURS) as (keyof typeof CUBE_COLOURS)[]).find((side) =>
    CUBE_COLOURS[side].every((value, i) => Math.abs(value - (pixel[i] ?? 0)) < 8),
  );
/** The side of the cube in the middle of a drawing. */
function sideShown(drawing: HTMLCanvasElement | OffscreenCanvas): Side {
  const { width, height } = drawing;
  // Works on the canvas in the page only as long as that is a 2D one: `getContext("2d")` gives
  // null for a canvas that already has a WebGL context.
  const paper = drawing.getContext("2d") as CanvasRenderingContext2D;
  return sideOf(paper.getImageData(width / 2, height / 2, 1, 1).data);
}
async function sideOfPicture(dataUrl: string): Promise<Side> {
  const picture = await createImageBitmap(await (await fetch(dataUrl)).blob());
  const drawing = new OffscreenCanvas(picture.width, picture.height);
  drawing.getContext("2d")?.drawImage(picture, 0, 0);
  return sideShown(drawing);
}
const seen = () => {
  // `query` gives null instead of throwing when the model isn't there yet, which lets `seen` be
  // polled from the start.
  const drawing = model().query();
  return drawing instanceof HTMLCanvasElement ? sideShown(drawing) : undefined;
};
const viewKeys = () => record().views?.map(({ storageKey }) => storageKey) ?? [];

beforeAll(() => {
  setUiLanguage("en-US");
  registerBuiltinNodeTypes();
  // Has to come after the builtin types: it extends the definition that is registered, and returns
  // without doing anything when there is none.
  showModels();
});
afterEach(() => canvas.dispose());

test("a model turns under the hand as one step of undo; looking at it changes nothing", async () => {
  const first = await show([]);
  await importFilesIntoNode(canvas, [CUBE], { at: { x: 500, y: 300 } });
  await expect.poll(seen).toBe("front");
  await expect.poll(viewKeys).toHaveLength(4);
  canvas.history.undo();
  expect(canvas.board.getState().nodes).toEqual([]);
  canvas.history.redo();
  await expect.poll(seen).toBe("front");
  // The views were stored after the import had become a step of undo. A redo must bring them back
  // with the node, not just the bare file.
  const drawnFirst = viewKeys();
  expect(drawnFirst).toHaveLength(4);

  setMetadata({ interactive: true });
  const hand = { sourcePosition: { x: 200, y: 240 }, targetPosition: { x: 320, y: 240 } };
  await userEvent.dragAndDrop(model(), model(), hand);
  await expect.poll(seen).toBe("left");
  // A precision of 0 lets the angle be off by less than half a degree, so a drag needn't end on
  // the exact pixel.
  await expect.poll(() => record().camera?.azimuth).toBeCloseTo(-90, 0);
  await expect.poll(() => viewKeys()[0]).not.toBe(drawnFirst[0]);
  // The drag turned the model and left the node alone: (180, 60) is still 320 left of and 240
  // above the point of the import at (500, 300).
  expect(node().position).toEqual({ x: 180, y: 60 });
  const kept = node();

  canvas.history.undo();
  expect(record().camera).toBeUndefined();
  await expect.poll(seen).toBe("front");
  canvas.history.redo();
  await expect.poll(seen).toBe("left");

  await first.unmount();
  // Disposed of here, since the next `show` overwrites `canvas` and `afterEach` reaches only the
  // last one.
  canvas.dispose();
  await show([kept]);
  await expect.poll(seen).toBe("left");
  // A needless redraw would come late, so a second is given to it. Opening a model that has its
  // views must neither add a step of undo nor change their storage keys.
  await new Promise((done) => setTimeout(done, 1000));
  expect([canvas.history.canUndo(), viewKeys()]).toEqual([
    false,
    model3dOf(kept).views?.map((view) => view.storageKey),
  ]);
});

test("a model that nobody sees is drawn as it was turned last, and stored once", async () => {
  const shown = await show([]);
  await importFilesIntoNode(canvas, [new File([cubeGlb(0.04)], "Cube.glb")]);
  await shown.unmount();
  let unseen: CanvasNode = { ...node(), metadata: { ...node().metadata, model3d: { ...record(), camera: TURNED } } };
  // Takes the board's part for a node that is on no board: each update is applied to the local
  // copy, which the next call then starts from.
  const settle = (update: (now: CanvasNode) => CanvasNode) => {
    unseen = update(unseen);
  };
  const sides = async () => {
    const views = await captureModel3dViews(unseen);
    return Promise.all(views.map(({ dataUrl }) => sideOfPicture(dataUrl)));
  };
  expect(await keepModel3dViews(unseen, settle)).toBe(true);
  // Only the first picture follows the pose. The other three show left, right and top however the
  // model is turned, so "left" comes twice here.
  expect(await sides()).toEqual(["left", "left", "right", "top"]);
  const kept = unseen;
  expect([await keepModel3dViews(unseen, settle), unseen]).toEqual([true, kept]);

  const [all] = nodeReferenceInputs(unseen);
  // A chosen view narrows the input to that one picture; without a choice, as in the line before,
  // all four go along.
  const [one] = nodeReferenceInputs(unseen, { reference3dViews: { [unseen.id]: "right" } });
  const idsOf = (input: typeof all) => (input?.type === "image" ? input.images.map(({ id }) => id) : []);
  expect(idsOf(all)).toEqual(["primary", "left", "right", "top"].map((id) => `${unseen.id}:${id}`));
  expect(idsOf(one)).toEqual([`${unseen.id}:right`]);
});

test("a file that is no model says so; a double click shows a model over the whole window", async () => {
  await show([]);
  await importFilesIntoNode(canvas, [new File(["no model"], "Cube.glb")]);
  await expect.element(page.getByText(/JSON|Unexpected/)).toBeVisible();
  // Both files are called Cube.glb, so the broken node has to go before the model is looked up by
  // that name.
  canvas.history.undo();
  await importFilesIntoNode(canvas, [CUBE]);
  await expect.poll(seen).toBe("front");
  // The node is found by the text that it shows.
  await expect.element(page.getByText("Loading model…")).not.toBeInTheDocument();
  await userEvent.dblClick(document.querySelector("[data-node-id] .node-box") as Element);
  const dialog = page.getByRole("dialog", { name: "Cube.glb" });
  const drawing = dialog.getByRole("img", { name: "Cube.glb" });
  await expect.poll(() => sideShown(drawing.element() as HTMLCanvasElement)).toBe("front");
  // Goes 200 px to the right, where the drag in the node went 120 px; both must end at about -90
  // degrees.
  await userEvent.dragAndDrop(drawing, drawing, {
    sourcePosition: { x: 300, y: 400 },
    targetPosition: { x: 500, y: 400 },
  });
  await expect.poll(() => record().camera?.azimuth).toBeCloseTo(-90, 0);
  await userEvent.keyboard("{Escape}");
  await expect.element(dialog).not.toBeInTheDocument();
  // The dialog is gone, and the node's own canvas shows the turn because it was written to the
  // record that both read.
  await expect.poll(seen).toBe("left");
});
