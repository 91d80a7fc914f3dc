/*
 * Measures two things and prints each figure beside its goal. benchOperations runs in this process
 * and times a batch of canvas operations. benchStore opens a page with the project store in a
 * browser, fills it with projects, and measures in the page how long writes hold it up and how
 * soon a change reaches a subscriber. The figures come back as one plain object and are printed
 * here.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright";
import { applyCanvasAgentOps } from "../../../web/src/project/ops/apply-canvas-ops.ts";
import type { CanvasNode, Project } from "../../../web/src/types/canvas.ts";
import { CHROMIUM } from "../../support/chromium.ts";
import { serveStorePage } from "../../support/store-page.ts";

/** Prints how long the project store and the canvas operations take. The figures are read by people, never tested. */
const PROJECTS = 50;
const NODES = 400;
const TEXT_LENGTH = 600;

const print = (what: string, took: number, goal: number) =>
  console.log(`${took.toFixed(2).padStart(9)} ms  (goal ${goal})  ${what}`);
/**
 * Sorts a copy; for an even number of values it takes the upper middle one, so index 100 of 200.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

function benchOperations(): void {
  const nodes = Array.from({ length: 1000 }, (_, index): CanvasNode => {
    const position = { x: index * 10, y: 0 };
    return { id: `n${index}`, type: "text", title: "", position, width: 340, height: 240, metadata: { content: "" } };
  });
  const viewport = { x: 0, y: 0, k: 1 };
  const names = { projectId: "p", canvasId: "c", title: "" };
  const viewportSize = { width: 1200, height: 720 };
  const canvas = { ...names, nodes, connections: [], selectedNodeIds: [], viewport, viewportSize };
  const operations = Array.from({ length: 1000 }, (_, index) => {
    const id = `n${index}`;
    // The five kinds take turns, 200 of each. Index 4 deletes n4, index 9 deletes n9 and so on,
    // while the other kinds name only nodes whose index doesn't end in 4 or 9. So no operation
    // names a node that an earlier one deleted, and n0, the target of all connections, stays.
    const kinds = [
      { type: "add_node", nodeType: "image", position: { x: index, y: 500 } },
      { type: "update_node", id, patch: { position: { x: index, y: 9 } }, metadata: { content: "new" } },
      { type: "connect_nodes", fromNodeId: id, toNodeId: "n0" },
      { type: "select_nodes", ids: [id] },
      { type: "delete_node", ids: [id] },
    ];
    return kinds[index % kinds.length];
  });
  // Every pass gets the same canvas and operations and its result is dropped, so the passes can be
  // compared. The first is also printed alone, because the engine hasn't yet optimised the code
  // then.
  const times = Array.from({ length: 15 }, () => {
    const start = performance.now();
    applyCanvasAgentOps(canvas, operations);
    return performance.now() - start;
  });
  print("1,000 mixed operations on a canvas of 1,000 nodes, the first time", times[0] ?? 0, 50);
  print("the same, median", median(times), 50);
}

async function benchStore(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), "lumavane-bench-"));
  const site = await serveStorePage(folder);
  const browser = await chromium.launch(CHROMIUM);
  try {
    const page = await site.open(await browser.newPage());
    // The function runs inside the page and can't see this module's constants, so they are handed
    // over as arguments.
    const result = await page.evaluate(
      async ([projectCount, nodeCount, textLength]) => {
        const content = "x".repeat(textLength);
        const makeNode = (index: number): CanvasNode => {
          const position = { x: index, y: 0 };
          return { id: `n${index}`, type: "text", title: "", position, width: 1, height: 1, metadata: { content } };
        };
        for (let made = 0; made < projectCount; made += 1) {
          const { projectId, canvasId } = window.projectStore.createProject(`Film ${made}`);
          const nodes = Array.from({ length: nodeCount }, (_, index) => makeNode(index));
          window.projectStore.updateCanvas(projectId, canvasId, { nodes });
        }
        /** The longest time for which the page did nothing else while the work was done. */
        const longestStop = async (work: () => Promise<unknown>) => {
          let [longest, last, isDone] = [0, performance.now(), false];
          const { port1, port2 } = new MessageChannel();
          // Each message posts the next one, so messages arrive in a steady chain while the page
          // is free. A task that holds the thread for 80 ms shows as a gap of at least 80 ms
          // between two of them.
          port1.onmessage = () => {
            const now = performance.now();
            longest = Math.max(longest, now - last);
            last = now;
            // Without this check the chain would go on after the work and disturb the measurements
            // that follow.
            if (!isDone) port2.postMessage(0);
          };
          port2.postMessage(0);
          const start = performance.now();
          await work();
          isDone = true;
          return { longest, whole: performance.now() - start };
        };
        const project = window.projectStore.projects[7] as Project;
        const canvasId = project.canvases[0]?.id ?? "";
        // Replaces one node of 400 in a new array. The random x gives the node a new place on each
        // call, so there is something to write.
        const move = () =>
          window.projectStore.updateCanvasNodes(project.id, canvasId, (nodes) =>
            nodes.with(5, { ...makeNode(5), position: { x: Math.random(), y: 0 } }),
          );
        // The first flush asked for, after all projects have been created; each of the later ones
        // follows the change of a single node.
        const first = await longestStop(() => window.projectStore.flush());
        const later = [];
        for (let write = 0; write < 9; write += 1) {
          move();
          later.push(await longestStop(() => window.projectStore.flush()));
        }
        // The same measurement around a mere timer shows which stops come from the machine, as a
        // scale for the figures above.
        const idle = await longestStop(() => new Promise((resolve) => setTimeout(resolve, 1000)));
        const changes: number[] = [];
        let heard = 0;
        // Subscribed only after the writes have been measured, so that this listener has no part
        // in them.
        window.useProjectStore.subscribe(() => {
          heard = performance.now();
        });
        for (let change = 0; change < 200; change += 1) {
          const start = performance.now();
          move();
          // The difference holds because the listener is expected to run within move(): heard must
          // already be the time of this change.
          changes.push(heard - start);
        }
        // Turning everything into text is heavy work, so it waits until all timings are taken.
        const characters = JSON.stringify(window.projectStore.projects).length;
        return { first, later, idle, changes, characters };
      },
      [PROJECTS, NODES, TEXT_LENGTH] as const,
    );
    const { first, later, idle, changes, characters } = result;
    console.log(
      `\n${PROJECTS} projects, ${PROJECTS * NODES} nodes, ${(characters / 1e6).toFixed(1)} million characters`,
    );
    print("one node's change reaches the store's readers, median", median(changes), 1);
    print("the same, slowest of 200", Math.max(...changes), 1);
    print("the first write holds up the page, longest", first.longest, 50);
    const stops = later.map(({ longest }) => longest);
    print("a later write holds up the page, median of 9", median(stops), 50);
    print("the same, longest of 9", Math.max(...stops), 50);
    console.log(
      `          (${idle.longest.toFixed(0)} ms are the machine's own: a second without any work has such a stop)`,
    );
    console.log(`          (a later write takes ${median(later.map(({ whole }) => whole)).toFixed(0)} ms in all)`);
  } finally {
    // The browser and the site close before their folder is removed. Removal is tried again for a
    // while, as a file may still be in use just after closing.
    await browser.close();
    await site.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
}

benchOperations();
await benchStore();
