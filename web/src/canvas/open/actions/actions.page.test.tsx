/*
 * Runs the canvas actions on an open canvas in a browser page and checks the nodes, connections,
 * selection and messages they leave. Each test that needs a canvas calls open(), which puts it
 * into the shared variable that state() reads and afterEach disposes. The cases cover where new
 * nodes are placed, how files are imported, what prompts and stacks turn into, how late files fit
 * into undo, and what stopping keeps.
 */
import { toast } from "sonner";
import { afterEach, beforeAll, expect, test } from "vitest";
import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import { registerBuiltinNodeTypes } from "../../../project/model/builtin-node-types.ts";
import { rectOf, rectsOverlap } from "../../../project/ops/node-placement.ts";
import type { CanvasNode, NodeMetadata } from "../../../types/canvas.ts";
import { setUiLanguage } from "../../../ui/i18n/runtime.ts";
import { createBoard } from "../board.ts";
import { importFilesAt } from "../gestures/import-files.ts";
import { pasteFromSystem } from "../gestures/paste.ts";
import { selectOnly } from "../gestures/selection.ts";
import { type OpenCanvas, openCanvas } from "../open-canvas.ts";
import { nodeExtent } from "../view/node-extent.ts";
import { contains } from "../view/spatial-index.ts";
import { addConnectedNode, addNode, RESULT_GAP } from "./add-node.ts";
import { captureFrameNode } from "./capture-frame.ts";
import { changeMetadata, renameNode } from "./change-node.ts";
import { duplicateNode } from "./duplicate-node.ts";
import { importFilesIntoNode } from "./import-into-node.ts";
import { reversePrompt, textToImage } from "./prompt-nodes.ts";
import { saveNodeToLibrary } from "./save-to-library.ts";
import { duplicateItem } from "./stack-items.ts";
import { stopGeneration } from "./stop-generation.ts";

const FILM = new URL("../../../../../tests/stand-ins/media/film-1.mp4", import.meta.url).href;
/**
 * Every node starts at the origin with 300 by 200, so its right edge is at 300. The expected
 * positions below build on that, and tests that need another place spread over it.
 */
const node = (id: string, type: string, metadata: NodeMetadata = {}): CanvasNode => ({
  id,
  type,
  title: id,
  position: { x: 0, y: 0 },
  width: 300,
  height: 200,
  metadata,
});

let canvas: OpenCanvas;
function open(nodes: CanvasNode[]) {
  // An empty board supplies the rest of the content, so that a test names its nodes alone.
  const content = { ...createBoard().getState(), nodes };
  canvas = openCanvas({ projectId: "p", canvasId: "c", content, viewport: { x: 0, y: 0, k: 1 } });
  return canvas;
}
/**
 * Reads the board anew at each call; a state kept from before an action may not show what the
 * action did.
 */
const state = () => canvas.board.getState();

beforeAll(() => {
  // Titles and messages are compared in English below.
  setUiLanguage("en-US");
  registerBuiltinNodeTypes();
});
afterEach(() => canvas.dispose());

test("nodes that are added one after the other don't hide each other", () => {
  open([]);
  for (let count = 0; count < 3; count += 1) addNode(canvas, "audio", { x: 500, y: 300 });
  const [first, ...others] = state().nodes;
  expect((first?.position.x ?? 0) + (first?.width ?? 0) / 2).toBe(500);
  // Each further node is moved by 24 from the one before it, so the distances to the first are 24
  // and 48. The first is centred on the given x of 500.
  expect(new Set(others.map(({ position }) => position.x - (first?.position.x ?? 0)))).toEqual(new Set([24, 48]));
});

test("a node that is added at the edge comes whole into view", async () => {
  open([]);
  const added = rectOf(addNode(canvas, "text", { x: 10, y: 10 }));
  // Polled, because the camera may still be on its way when addNode returns.
  await expect.poll(() => contains(canvas.camera.visible(), added)).toBe(true);
  const { x, y } = canvas.camera.visible();
  // The corner is read after the camera has come to rest on the first node, so the second is put
  // at the edge of the view as it is now.
  addConnectedNode(canvas, "text", { x, y }, { nodeId: state().nodes[0]?.id ?? "", handleType: "target" });
  await expect.poll(() => contains(canvas.camera.visible(), rectOf(state().nodes[1] as CanvasNode))).toBe(true);
});

test("what comes without a place stands beside the others, near the middle of the view", async () => {
  // The group covers 5000 by 5000 from the origin and so lies under the new nodes. They may stand
  // on it; it is left out of the comparison below.
  open([node("Group", "group", {})].map((group) => ({ ...group, width: 5000, height: 5000 })));
  const surface = new OffscreenCanvas(200, 100);
  // Nothing is drawn: asking for a context is enough to turn the surface into a valid picture
  // file.
  surface.getContext("2d");
  const photo = new File([await surface.convertToBlob()], "a.png", { type: "image/png" });
  for (let count = 0; count < 2; count += 1) await importFilesIntoNode(canvas, [photo, photo]);
  addNode(canvas, "text");
  const [, first, ...others] = state().nodes;
  expect(first?.position).toEqual({ x: 500, y: 310 });
  // Two rounds of two photos and one text make five new nodes, the first of which is held apart.
  expect(others).toHaveLength(4);
  for (const one of others) {
    // A node overlaps itself, so a list with just that node means that it touches none of the
    // others.
    expect([first, ...others].filter((other) => other && rectsOverlap(rectOf(other), rectOf(one)))).toEqual([one]);
    expect(rectsOverlap(rectOf(one), canvas.camera.visible())).toBe(true);
  }
});

test("where the nodes fill more than the view, a new one stands at their edge instead of on them", () => {
  // Twenty columns and twenty rows at steps of 310 and 210 leave gaps of 10 between nodes of 300
  // by 200, too narrow for a new one. The crowd reaches from -3100 to 3090 across.
  const crowd = Array.from({ length: 400 }, (_, at) => ({
    ...node(`${at}`, "image"),
    position: { x: ((at % 20) - 10) * 310, y: (Math.floor(at / 20) - 10) * 210 },
  }));
  // Without a position, so the canvas has to find a place by itself.
  addNode(open(crowd), "text");
  const added = state().nodes.at(-1) as CanvasNode;
  expect(crowd.filter((other) => rectsOverlap(rectOf(other), rectOf(added)))).toEqual([]);
});

test("a node pulled out of another one stands where the line ends, or beside its origin instead of on it", () => {
  open([node("Photo", "image")]);
  const line = { nodeId: "Photo", handleType: "source" } as const;
  addConnectedNode(canvas, "image", { x: 1000, y: 100 }, line);
  // The line ends just 50 beyond the right edge of the photo, and a node centred there would cover
  // part of it. It is therefore moved to RESULT_GAP beside that edge, while the one at 1000 stays
  // centred on the end of its line.
  addConnectedNode(canvas, "image", { x: 350, y: 100 }, line);
  const [, far, near] = state().nodes;
  expect((far?.position.x ?? 0) + (far?.width ?? 0) / 2).toBe(1000);
  expect(near?.position.x).toBe(300 + RESULT_GAP);
  // Pulled from the target side, the new node goes to the left of the photo, whose left edge is at
  // 0, and its right edge ends at -RESULT_GAP.
  addConnectedNode(canvas, "text", { x: 0, y: 100 }, { ...line, handleType: "target" });
  const text = state().nodes[3];
  expect((text?.position.x ?? 0) + (text?.width ?? 0)).toBe(-RESULT_GAP);
  // The direction turns round as well: the new node feeds the photo.
  expect(state().connections[2]).toMatchObject({ fromNodeId: text?.id, toNodeId: "Photo" });
});

test("a frame of a film becomes a picture beside it, though from afar the film has no player", async () => {
  open([node("Film", "video", { content: FILM, status: "success" })]);
  await captureFrameNode(canvas, "Film", "last");
  const picture = state().nodes[1];
  // The film ends at 300, so the picture stands 96 to its right.
  expect(picture).toMatchObject({ type: "image", title: "Film last frame", position: { x: 396 } });
  expect(picture?.metadata).toMatchObject({ status: "success", mimeType: "image/png" });
  expect(state().connections).toMatchObject([{ fromNodeId: "Film", toNodeId: picture?.id }]);
  await captureFrameNode(canvas, "Film", "first");
  // The second picture keeps to the same column as the first.
  expect(state().nodes[2]?.position.x).toBe(396);
});

test("what a prompt calls its own picture is that of the copy in a copy", () => {
  // "Image 1" is the node itself and "Image 2" another one. A copy has to redirect the first and
  // leave the second, or its prompt would go on meaning the original.
  open([node("i", "image", { mentions: { text: "Image 1", nodes: { "Image 1": "i", "Image 2": "other" } } })]);
  duplicateNode(canvas, "i");
  const copy = state().nodes[1];
  expect(copy?.metadata.mentions?.nodes).toEqual({ "Image 1": copy?.id, "Image 2": "other" });
});

test("a picture taken out of an open stack stands beside its last column", () => {
  const picture = {
    status: "success" as const,
    content: "blob:p",
    naturalWidth: 3,
    naturalHeight: 2,
    bytes: 1,
    mimeType: "",
  };
  const images = Array.from({ length: 5 }, (_, i) => ({ ...picture, id: `${i}` }));
  open([node("i", "image", { ...picture, images })]);
  // Takes two of the five pictures out one after the other, so the second has to find a place next
  // to the first.
  for (const id of ["1", "2"]) duplicateItem(canvas, "i", id);
  const [stack, ...copies] = state().nodes;
  if (!stack) throw new Error("no stack");
  // Measures the stack with its pictures spread out, which takes more room than the width of the
  // node.
  const { x, width } = nodeExtent(stack, true);
  for (const { position } of copies) expect(position.x).toBeGreaterThan(x + width);
  expect(copies[0]?.position).not.toEqual(copies[1]?.position);
});

test("a picture leads to a prompt and a text to a picture, each by a configuration node with its inputs", () => {
  open([node("i", "image", { content: "blob:i" }), node("t", "text", { prompt: " a harbour " }), node("e", "text")]);
  reversePrompt(canvas, "i");
  // The task text is added before the configuration node, and the checks rely on that order.
  const [task, config] = state().nodes.slice(-2);
  expect(config).toMatchObject({ position: { x: 832 }, metadata: { generationMode: "text", count: 1 } });
  // The id of the task is made at run time, so the expected text is put together from the board.
  expect(config?.metadata.composerContent).toBe(`Reference image: @[node:i]\nTask: @[node:${task?.id}]`);
  expect(state().connections.map((line) => line.fromNodeId)).toEqual(["i", task?.id]);
  // Once more there is no room for them where the first ones stand.
  reversePrompt(canvas, "i");
  // The last four nodes are the two pairs from both calls, none of which may lie on another.
  const made = state().nodes.slice(-4).map(rectOf);
  expect(made.filter((one) => made.some((other) => other !== one && rectsOverlap(one, other)))).toEqual([]);

  textToImage(canvas, "t");
  // The text had a prompt but no content: the prompt is trimmed and becomes its content.
  expect(canvas.board.node("t")?.metadata).toMatchObject({ content: "a harbour", status: "success" });
  expect(state().connections.at(-1)).toMatchObject({ fromNodeId: "t", toNodeId: state().nodes.at(-1)?.id });
  const count = state().nodes.length;
  textToImage(canvas, "e");
  // A text with neither content nor prompt has nothing to make a picture from, so no node is
  // added.
  expect(state().nodes).toHaveLength(count);
});

test("the first chosen file fills the node and forgets how its old picture was made", async () => {
  // Has old content, a model, an error and a list of images, all of which must go, and a prompt,
  // which must stay.
  open([node("i", "image", { content: "blob:old", model: "m", errorDetails: "e", images: [], prompt: "kept" })]);
  const surface = new OffscreenCanvas(1280, 640);
  surface.getContext("2d");
  const bytes = await surface.convertToBlob();
  // The three files have the same bytes and differ in name and type, so "c.txt" is refused for its
  // type.
  const files = ["a.png", "b.png", "c.txt"].map(
    (name) => new File([bytes], name, { type: name.endsWith("png") ? "image/png" : "text/plain" }),
  );
  await importFilesIntoNode(canvas, files, { nodeId: "i", at: { x: 1000, y: 1000 } });
  const [filled, added, ...others] = state().nodes;
  // The picture of 1280 by 640 is shown at half its size. The node stays at the origin although a
  // position was given, which counts for the further files.
  expect(filled).toMatchObject({ id: "i", title: "a.png", width: 640, height: 320, position: { x: 0, y: 0 } });
  expect(filled?.metadata).toMatchObject({ status: "success", prompt: "kept", naturalWidth: 1280 });
  const { model, images, errorDetails } = filled?.metadata ?? {};
  expect([model, images, errorDetails]).toEqual([undefined, undefined, undefined]);
  // Centred on the given point: 1000 less half of 640 is 680, and 1000 less half of 320 is 840.
  expect(added).toMatchObject({ title: "b.png", position: { x: 680, y: 840 } });
  expect(others).toEqual([]);
  // Looks for the message among all toasts, since those of earlier steps may still be there.
  const told = (title: unknown) => expect(toast.getToasts()).toContainEqual(expect.objectContaining({ title }));
  told("Some files have an unsupported format");
  // Not every system knows a type for the pictures of telephones.
  const bad = ["1.heic", "2.tiff", "3.png", "4.psd"].map(
    (name) => new File(["?"], name, { type: name.endsWith("png") ? "image/png" : "" }),
  );
  await importFilesIntoNode(canvas, bad);
  told(expect.stringMatching(/^1\.heic, 2\.tiff, 3\.png … can't be used: the image format isn't supported/));

  // One that waits for its result goes on waiting.
  const waiting = node("w", "image", { status: "loading" });
  open([waiting]);
  await importFilesIntoNode(canvas, files.slice(0, 1), { nodeId: "w" });
  // The waiting node is unchanged and the file gets a node of its own, so that a result still to
  // come doesn't overwrite it.
  expect(state().nodes).toMatchObject([waiting, { title: "a.png" }]);
  // So does one whose result was ordered, or came, before the file was stored.
  const held = { status: "success", content: "blob:old", storageKey: "image:old" } as const;
  const came = { status: "success", storageKey: "image:paid" } as const;
  // Each pair holds the metadata before the import and what changes while it runs: a result is
  // ordered, a result comes into an empty node, or a result replaces an old picture.
  for (const [before, metadata] of [
    [{}, { status: "loading" }],
    [{}, came],
    [held, came],
  ] as const) {
    open([node("e", "image", before)]);
    const coming = importFilesIntoNode(canvas, files.slice(0, 1), { nodeId: "e" });
    // Must come between the start of the import and its await, so that the node changes while the
    // file is still being taken in.
    changeMetadata(canvas.board, "e", metadata);
    await coming;
    expect(state().nodes).toMatchObject([{ id: "e", metadata }, { title: "a.png" }]);
  }
});

test("files dropped together come in their order, each beside the others, and one that can't be read is passed over", async () => {
  open([]);
  const surface = new OffscreenCanvas(10, 10);
  surface.getContext("2d");
  const picture = await surface.convertToBlob();
  // A film takes longer than the pictures after it.
  const film = await (await fetch(FILM)).blob();
  // Nine files named by their index, of which 0 and 3 hold no readable picture.
  const files = ["?", film, picture, "?", ...Array<Blob>(5).fill(picture)].map(
    (content, i) => new File([content], `${i}`, { type: content === film ? "video/mp4" : "image/png" }),
  );
  const results = await importFilesAt(canvas, files, { x: 5, y: 5 });
  // There is one outcome for each file, in the order of the files, and a failure doesn't stop the
  // others.
  expect(results.map(({ status }) => status === "fulfilled")).toEqual(files.map((_, i) => i !== 0 && i !== 3));
  const { nodes } = state();
  // The film comes first although it takes longest to read, and the two bad files leave no gap in
  // the order.
  expect(nodes.map(({ title }) => title)).toEqual(["1", "2", "4", "5", "6", "7", "8"]);
  const [first] = nodes.map(rectOf);
  // The film, as the first file that could be read, is centred on the point of the drop; the
  // others stand around it.
  expect([(first?.x ?? 0) + (first?.width ?? 0) / 2, (first?.y ?? 0) + (first?.height ?? 0) / 2]).toEqual([5, 5]);
  const hidden = nodes.filter((one) =>
    nodes.some((other) => other !== one && rectsOverlap(rectOf(one), rectOf(other))),
  );
  expect(hidden).toEqual([]);
});

test("copied cells become a text, though a picture of them comes along", () => {
  open([]);
  const clipboardData = new DataTransfer();
  // Programs for tables put a picture of the cells on the clipboard next to the text. Taken first,
  // it would give an image node, and this file isn't even readable.
  clipboardData.items.add(new File(["?"], "image.png", { type: "image/png" }));
  clipboardData.setData("text/plain", "Name\tAge");
  clipboardData.setData("text/html", "<table><tr><td>Name</td><td>Age</td></tr></table>");
  pasteFromSystem(canvas, new ClipboardEvent("paste", { clipboardData }));
  expect(state().nodes).toMatchObject([{ type: "text", metadata: { content: "Name\tAge" } }]);
});

test("the last of the files comes to hand with its panel, but never closes the panel that is written in by then", async () => {
  open([node("other", "image")]);
  const surface = new OffscreenCanvas(10, 10);
  surface.getContext("2d");
  const photo = new File([await surface.convertToBlob()], "a.png", { type: "image/png" });
  const add = async (count: number) => {
    await importFilesIntoNode(canvas, Array(count).fill(photo));
    return state().nodes.at(-1)?.id;
  };
  const last = await add(2);
  // Of the two new nodes the last is selected alone and has its panel open.
  expect([[...state().selectedNodeIds], state().dialogNodeId]).toEqual([[last], last]);
  selectOnly(canvas.board, ["other"], "other");
  const coming = add(1);
  // Changes the prompt in the open panel while the file is still on its way, as if the user had
  // begun to write. The new node then has to leave both selection and panel alone.
  changeMetadata(canvas.board, "other", { prompt: "a" });
  await coming;
  // Four nodes: the first one, two from the earlier import and one from this.
  expect([state().nodes.length, [...state().selectedNodeIds], state().dialogNodeId]).toEqual([4, ["other"], "other"]);
});

test("a file that arrives after an undo leaves the user his redo, and any other is a step of its own", async () => {
  open([node("empty", "image"), node("b", "image")]);
  const surface = new OffscreenCanvas(10, 10);
  surface.getContext("2d");
  const photo = new File([await surface.convertToBlob()], "a.png", { type: "image/png" });
  const { history } = canvas;
  const titles = () => state().nodes.map(({ title }) => title);
  // The rename is the one step that the loop undoes and redoes around each import.
  history.step(() => renameNode(canvas.board, "b", "c"));
  for (const nodeId of ["empty", undefined]) {
    // The undo falls between the start of the import and its arrival. If the arrival were recorded
    // as a step, it would clear the redo, and "b" couldn't become "c" again.
    const coming = importFilesIntoNode(canvas, [photo], { nodeId });
    history.undo();
    await coming;
    history.redo();
  }
  expect(titles()).toEqual(["a.png", "c", "a.png"]);
  history.undo();
  // Undo takes back the rename alone; the two pictures that arrived after an undo stay, as they
  // are no steps of their own.
  expect(titles()).toEqual(["a.png", "b", "a.png"]);
  // Here no undo happens during the import, so it becomes a step and clears the pending redo. The
  // redo below does nothing, "b" keeps its name, and one undo removes the new picture.
  await importFilesIntoNode(canvas, [photo]);
  history.redo();
  expect(titles()).toEqual(["a.png", "b", "a.png", "a.png"]);
  history.undo();
  expect(titles()).toEqual(["a.png", "b", "a.png"]);

  // Into a node that undo has taken away meanwhile.
  history.step(() => addNode(canvas, "image"));
  // The undo removes the node that the file is meant for. The picture isn't added elsewhere, which
  // leaves three titles, and the redo brings the node back with the picture in it.
  const coming = importFilesIntoNode(canvas, [photo], { nodeId: state().nodes.at(-1)?.id });
  history.undo();
  await coming;
  expect(titles()).toHaveLength(3);
  history.redo();
  expect(titles()).toEqual(["a.png", "b", "a.png", "a.png"]);
});

test("a saved picture is called by what the user wrote, not by what was sent with it", async () => {
  const sent = "Only change what is masked. A gull";
  // The prompt that was sent has an instruction in front of what the user typed, and the typed
  // text also mentions an asset. The title is to be the typed words without that mention.
  const metadata = {
    content: "data:image/png;base64,",
    prompt: sent,
    typedPrompt: { text: "A gull @[asset:x1]", sent },
  };
  await saveNodeToLibrary(node("i", "image", metadata));
  // Compares the whole library, so it relies on no asset having been saved before in this page.
  expect(useAssetLibraryStore.getState().assets.map(({ title }) => title)).toEqual(["A gull"]);
  // One that nobody described keeps its name.
  await saveNodeToLibrary({ ...node("i", "image", { content: metadata.content }), title: "beach.jpg" });
  // The newest asset stands first.
  expect(useAssetLibraryStore.getState().assets[0]?.title).toBe("beach.jpg");
});

test("stopping cancels what is open, keeps what is finished", async () => {
  const item = { naturalWidth: 0, naturalHeight: 0, bytes: 0, mimeType: "" };
  // One picture of the stack is finished and one still open, so that stopping has to treat them
  // apart.
  const images = [
    { ...item, id: "a", status: "success" as const, content: "blob:a" },
    { ...item, id: "b", status: "loading" as const, content: "" },
  ];
  open([node("origin", "config", { status: "loading" }), node("target", "image", { status: "loading", images })]);
  // The run is registered for the target and the origin, and is stopped through the origin below.
  const run = canvas.aborts.register("target", "origin");
  await stopGeneration(canvas, "origin");
  expect(run.signal.aborted).toBe(true);
  expect(canvas.board.node("origin")?.metadata.status).toBe("idle");
  // The target goes idle as well. Its finished picture is kept, and the open one becomes an error
  // with a reason, so it doesn't seem to load for ever.
  expect(canvas.board.node("target")?.metadata).toMatchObject({
    status: "idle",
    images: [{ status: "success" }, { status: "error", errorDetails: "Request canceled" }],
  });
});
