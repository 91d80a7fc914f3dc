/*
 * Loads the web program through its main module and puts two objects on window for a driver. The
 * seed function stores a new project with a canvas full of cards and gives the path to open. The
 * bench object then acts on the open canvas and reports its state; it finds that canvas by the
 * last part of the page's path, so most of its methods throw while none is open.
 */
import { lentCanvas } from "../../../web/src/canvas/open/canvas-host.ts";
import { uploadImage } from "../../../web/src/project/media/image-store.ts";
import { useProjectStore } from "../../../web/src/project/store/project-store.ts";
import type { CanvasNode } from "../../../web/src/types/canvas.ts";
import "../../../web/src/app/main.tsx";
import { type BenchPage, CARD, makeCards, makePicture, PICTURES, TEXT } from "./scene.ts";

/** The real program with its real page; this adds only what the driver needs to see and to prepare. */
async function seed(count: number, zoom: number): Promise<string> {
  const { createProject, updateCanvas, flush } = useProjectStore.getState();
  // Uploaded before the cards are made, since these refer to pictures by index and may share one.
  const pictures = await Promise.all(
    Array.from({ length: PICTURES }, async (_, i) => uploadImage(await makePicture(i))),
  );
  const nodes = makeCards(count).map(({ id, x, y, title, picture }): CanvasNode => {
    const stored = picture === undefined ? undefined : pictures[picture];
    return {
      id,
      title,
      type: stored ? "image" : "text",
      position: { x, y },
      width: CARD.width,
      height: CARD.height,
      metadata: stored
        ? {
            content: stored.url,
            storageKey: stored.storageKey,
            naturalWidth: 512,
            naturalHeight: 384,
            status: "success",
          }
        : { content: TEXT, status: "success", fontSize: 14 },
    };
  });
  // The slice shifts the index by one, so c0 runs from n0 to the second card, and 200 cards get a
  // chain of 199 connections. This needs makeCards to number its ids from n0 in order.
  const connections = nodes.slice(1).map((node, i) => ({ id: `c${i}`, fromNodeId: `n${i}`, toNodeId: node.id }));
  const { projectId, canvasId } = createProject(`Bench ${count}`);
  updateCanvas(projectId, canvasId, { nodes, connections, viewport: { x: 20, y: 20, k: zoom } });
  await flush();
  return `/canvas/${projectId}/${canvasId}`;
}

const canvas = () => {
  const open = lentCanvas(location.pathname.split("/").at(-1) ?? "");
  if (!open) throw new Error("no canvas is open");
  return open;
};
/** Where a card is shown now, drags included. */
const shown = (id: string): [number, number] => {
  // A drag in progress is kept in the frames' shift and not in the board's position: a dragged
  // card at 100, 50 with a shift of 30, -10 is shown at 130, 40. An id that the board doesn't know
  // counts as 0, 0.
  const { board, frames } = canvas();
  const { x = 0, y = 0 } = board.node(id)?.position ?? {};
  const shift = frames.shifted();
  return shift?.ids.has(id) ? [x + shift.x, y + shift.y] : [x, y];
};

const bench: BenchPage = {
  select(count) {
    // Only the ids are used, so they must be the ones that seed's own call of makeCards gave.
    const ids = makeCards(count).map(({ id }) => id);
    canvas().board.set({ tool: "select", selectedNodeIds: new Set(ids) });
  },
  openPanel() {
    const { board, camera, frames } = canvas();
    const { x, y } = camera.toWorld({ x: 300, y: 250 });
    // Searches a square two gaps wide from that world point and takes the first card found.
    const [id = ""] = frames.find({ x, y, width: CARD.gap * 2, height: CARD.gap * 2 });
    board.set({ selectedNodeIds: new Set([id]), dialogNodeId: id });
  },
  grip() {
    canvas().board.set({ tool: "select" });
    // The offset is added in world units, before the conversion, so the point keeps its place on
    // the card at whatever zoom.
    const { x, y } = canvas().camera.toClient({ x: shown("n0")[0] + 60, y: shown("n0")[1] + 160 });
    return [x, y];
  },
  state() {
    const { x, y, k } = canvas().camera.get();
    return [x, y, k, ...shown("n0"), ...shown("n150")];
  },
  // The first number counts only direct children of the frames' element, the second every element
  // with a node id, so it is never the smaller one.
  mounted: () => [
    document.querySelectorAll(".canvas-frames > [data-node-id]").length,
    document.querySelectorAll("[data-node-id]").length,
  ],
};
Object.assign(window, { bench, seed });
