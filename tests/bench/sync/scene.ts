/*
 * Builds a project of about 20,000 nodes in the page's store and hangs a set of steps on `window`,
 * to be called there one at a time. `prepare` comes first: it replaces the played server and the
 * store's projects, which the later steps share. `editElsewhere` leaves a newer state on that
 * server and the older one in the store, so `syncWhilePanning` has something to fetch and throws
 * if it doesn't come. Performance marks, "begin" and then one for each reported stage, give the
 * times to measure.
 */
import { createCanvasRecord, createProjectRecord } from "../../../web/src/project/store/project-records.ts";
import { useProjectStore } from "../../../web/src/project/store/project-store.ts";
import type { MediaPlace } from "../../../web/src/sync/contract.ts";
import { canvasDomain } from "../../../web/src/sync/domains/canvas.ts";
import { openSyncMedia } from "../../../web/src/sync/media/open-media.ts";
import { hashOfText, PlayedServer } from "../../../web/src/sync/played-server.ts";
import { syncDomains } from "../../../web/src/sync/run/course.ts";
import type { Canvas, CanvasNode, Project } from "../../../web/src/types/canvas.ts";

const PICTURE = "picture";
const words = (count: number) => "a picture of words ".repeat(count);

/**
 * Node 30 of canvas 2 is `n2-30` at x 30, y 2. Indexes that 10 divides become pictures, so nine
 * nodes in ten are text.
 */
function nodeOf(canvas: number, index: number): CanvasNode {
  const id = `n${canvas}-${index}`;
  const frame = { id, title: id, position: { x: index, y: canvas }, width: 340, height: 240 };
  if (index % 10 > 0) return { ...frame, type: "text", metadata: { content: words(15), status: "success" } };
  const assetRef = { backend: "project-file", projectId: "p", assetId: id, relativePath: `assets/${id}.png` } as const;
  // The last group is unique to the node: canvas 2, index 30 gives 2000030, padded to
  // 000002000030. Two canvases could only clash from a million nodes each.
  const content = `blob:http://localhost/0f8fad5b-d9cb-469f-a165-${String(canvas * 1e6 + index).padStart(12, "0")}`;
  const metadata = { content, prompt: words(10), model: "m", status: "success" as const, references: [] };
  return { ...frame, type: "image", metadata: { ...metadata, assetRef: { ...assetRef, revision: 1 } } };
}

const canvasOf = (canvas: number, count: number): Canvas => ({
  ...createCanvasRecord("Board"),
  id: `c${canvas}`,
  nodes: Array.from({ length: count }, (_, index) => nodeOf(canvas, index)),
  connections: Array.from({ length: count - 1 }, (_, index) => {
    // Each node is linked to the next, so three nodes get two connections.
    const [fromNodeId, toNodeId] = [`n${canvas}-${index}`, `n${canvas}-${index + 1}`];
    return { id: `l${canvas}-${index}`, fromNodeId, toNodeId };
  }),
});

/** All files are here; sending thousands would tell nothing of this. */
const sha256 = hashOfText(PICTURE);
const here: MediaPlace = {
  keeps: () => true,
  async find({ ref }) {
    if (!ref) return null;
    const facts = { bytes: PICTURE.length, mimeType: "image/png", sha256 };
    const named = { originalName: "a.png", kind: "image", createdAt: "", updatedAt: "" } as const;
    return { ...facts, record: { ...ref, ...facts, ...named, source: { type: "canvas-import" } } };
  },
  source: async () => ({ kind: "page", blob: new Blob([PICTURE]) }),
  receive: async () => "done",
};

const store = useProjectStore.getState;
/**
 * The callback ignores what the store holds, so the given list replaces it; the flush is awaited
 * before a step goes on.
 */
const show = async (projects: Project[]) => {
  store().mergeProjects(() => projects);
  await store().flush();
};
let server = new PlayedServer();
let first: Project[] = [];

const steps = {
  /** The projects of the last run are read first, and would come back later. */
  isReady: () => store().hydrated,
  async prepare(canvases: number) {
    performance.mark("begin");
    server = new PlayedServer();
    // Four canvases get 5,000 nodes each. A count that doesn't divide 20,000 loses the rest: three
    // get 6,666 each, 19,998 together.
    const all = Array.from({ length: canvases }, (_, index) => canvasOf(index, 20_000 / canvases));
    await show([{ ...createProjectRecord("Film"), id: "p", canvases: all }]);
  },
  async sync() {
    const client = server.client();
    const openMedia = () => openSyncMedia({ client, domain: "canvas", places: [here] });
    const report = ({ stage }: { stage: string }) => void performance.mark(stage);
    await syncDomains({ client, domains: [canvasDomain()], openMedia, report });
  },
  /** Another machine sends an edit of every hundredth node; this one doesn't have it yet. */
  async editElsewhere() {
    // Kept from before the edit, to be shown again once the server has the edited nodes.
    first = store().projects;
    const edited = (canvas: Canvas): Canvas => ({
      ...canvas,
      nodes: canvas.nodes.map((node, index) => (index % 100 ? node : { ...node, title: "edited" })),
    });
    await show(first.map((project) => ({ ...project, canvases: project.canvases.map(edited) })));
    await steps.sync();
    await show(first);
  },
  async syncWhilePanning() {
    // A random x makes each pan a real change to the canvas that is being synced.
    const pan = () => store().updateCanvas("p", "c0", { viewport: { x: Math.random(), y: 0, k: 1 } });
    const timer = setInterval(pan, 500);
    await steps.sync();
    clearInterval(timer);
    // Index 0 is among the edited ones, as 0 % 100 is 0, so this node alone tells whether the edit
    // came through the panning.
    if (store().projects[0]?.canvases[0]?.nodes[0]?.title !== "edited") throw new Error("the edit didn't arrive");
  },
  forget: () => show([]),
};
Object.assign(window, { steps });
