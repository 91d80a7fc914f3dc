/*
 * Plays random sessions on a real canvas with services that answer only when told to, and checks
 * that nothing breaks or gets lost. A play takes random steps from a seed; generating and retrying
 * leave open orders behind, which a later step answers or refuses in any order. The board and its
 * undo snapshots are examined after each step. At the end the remaining orders are answered, and
 * the pictures that were delivered are looked up in what the canvas still holds.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { randomFrom } from "../../generation/tasks/played-day.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { duplicateNode } from "../open/actions/duplicate-node.ts";
import { deleteItem, setPrimaryItem } from "../open/actions/stack-items.ts";
import type { CanvasContent } from "../open/board.ts";
import { canvasHost } from "../open/canvas-host.ts";
import { openSession } from "../open/canvas-session.ts";
import { deleteNodes } from "../open/gestures/delete-nodes.ts";
import { importFilesAt } from "../open/gestures/import-files.ts";
import { generateFromNode } from "./generate-node.ts";
import { retryNode } from "./retry.ts";
import type { GenerationServices } from "./services.ts";
import { TestCanvas } from "./test-canvas.ts";

const PLAYS = Number(import.meta.env.VITE_PLAYS ?? 40);
const STEPS = 30;
/**
 * Bounds the closing loop, so a run that never ends fails the test instead of hanging it.
 */
const ANSWERS_AT_MOST = 300;

// Projects are created in this store, so the plays wait until it has been loaded.
beforeAll(() => vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success")));

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

const file = new File(["<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>"], "a.svg", {
  type: "image/svg+xml",
});

/** What no canvas may come to, nor any step of undo. */
function faultsIn({ nodes, connections }: CanvasContent): string[] {
  // The set drops duplicates: fewer ids than nodes means that two nodes share one.
  const ids = new Set(nodes.map(({ id }) => id));
  const isStrange = ({ metadata: { images = [], primaryImageId, content, storageKey } }: CanvasNode) => {
    // The first picture stands in when the primary one is not in the stack. Nodes without content
    // or without pictures are not judged.
    const face = images.find(({ id }) => id === primaryImageId) ?? images[0];
    return face && content && (face.content !== content || face.storageKey !== storageKey);
  };
  return [
    ...(ids.size < nodes.length ? ["a node is there twice"] : []),
    ...(connections.every((line) => ids.has(line.fromNodeId) && ids.has(line.toNodeId))
      ? []
      : ["a line lost its node"]),
    ...(nodes.some(isStrange) ? ["a stack shows what it doesn't hold"] : []),
  ];
}

/** A user who makes pictures, and meanwhile deletes, copies, undoes and tries again in any order. */
async function play(seed: number) {
  // The choices come from the seed, and the failure messages name it, so the same steps can be
  // drawn again.
  const random = randomFrom(seed);
  // An empty list gives undefined, which the actions below take as nothing to do.
  const pick = <T>(list: readonly T[]): T | undefined => list[Math.floor(random() * list.length)];
  const { projectId, canvasId } = useProjectStore.getState().createProject("p");
  const session = openSession(projectId, canvasId);
  if (!session) throw new Error("no canvas");
  const { canvas } = session;
  const { board, history, aborts } = canvas;
  const host = { ...canvasHost(canvasId), notify: () => {} };
  const model = new TestCanvas();
  useAiConfigStore.setState({ config: model.config });

  const log: string[] = [];
  // A set, because a fault that stays would otherwise be reported again after each further step.
  const faults = new Set<string>();
  const waiting: { name: string; end(answer: string | Error): void }[] = [];
  const paid: string[] = [];
  let orders = 0;
  const order = async () => {
    orders += 1;
    // The full stop ends the number: without it, a search for "#1" would also find "#10".
    const name = `#${orders}.`;
    // Stays open until the answer action calls end. An Error is passed as a value and thrown only
    // here, as a refusing service would.
    const answer = await new Promise<string | Error>((end) => waiting.push({ name, end }));
    if (answer instanceof Error) throw answer;
    return [{ id: "", dataUrl: answer }];
  };
  const services: GenerationServices = { ...model.services, requestGeneration: order, requestEdit: order };

  const runs: Promise<void>[] = [];
  // The most orders that the started runs may place: a node with count 3 adds three, a retry one.
  let wanted = 0;
  const actions = {
    add() {
      const node = createCanvasNode("image", { x: random() * 3000, y: 0 }, { count: 1 + Math.floor(random() * 3) });
      history.step(() => board.edit(({ nodes }) => ({ nodes: [...nodes, node] })));
    },
    generate() {
      const node = pick(board.getState().nodes);
      if (!node || aborts.isRunning(node.id)) return;
      wanted += Number(node.metadata.count) || 1;
      // Not awaited, so that later steps can meet the run while it is still going.
      runs.push(generateFromNode(host, node.id, "image", "a cat", { services }));
    },
    retry() {
      const node = pick(board.getState().nodes);
      const failed = pick(node?.metadata.images?.filter(({ status }) => status === "error") ?? []);
      if (!node || !failed) return;
      wanted += 1;
      runs.push(retryNode(host, node.id, failed.id, { services }));
    },
    remove() {
      const node = pick(board.getState().nodes);
      if (node) history.step(() => deleteNodes(canvas, [node.id]));
    },
    copy() {
      const node = pick(board.getState().nodes);
      if (node) history.step(() => duplicateNode(canvas, node.id));
    },
    move() {
      const id = pick(board.getState().nodes)?.id;
      const position = { x: random() * 3000, y: 0 };
      board.edit(({ nodes }) => ({ nodes: nodes.map((node) => (node.id === id ? { ...node, position } : node)) }));
    },
    connect() {
      const [from, to] = [pick(board.getState().nodes), pick(board.getState().nodes)];
      if (!from || !to || from === to) return;
      // The log grows before each step, so its length gives a new id each time.
      const line = { id: `line-${log.length}`, fromNodeId: from.id, toNodeId: to.id };
      board.edit(({ connections }) => ({ connections: [...connections, line] }));
    },
    upload() {
      runs.push(importFilesAt(canvas, [file], { x: 0, y: 0 }).then(() => undefined));
    },
    chooseFace() {
      const node = pick(board.getState().nodes);
      const item = pick(node?.metadata.images ?? []);
      if (node && item) setPrimaryItem(board, node.id, item.id);
    },
    removeRefused() {
      const node = pick(board.getState().nodes);
      const item = pick(node?.metadata.images?.filter(({ status }) => status === "error") ?? []);
      if (node && item) deleteItem(board, node.id, item.id);
    },
    renewAddress() {
      const node = pick(board.getState().nodes);
      if (!node?.metadata.storageKey) return;
      // The node and its pictures get the same ending, so the face still matches. The order's name
      // stays readable within it: "data:#3." becomes "data:#3.+".
      const renewed = <T extends { content?: string }>(one: T): T =>
        one.content ? { ...one, content: `${one.content}+` } : one;
      const { images } = node.metadata;
      const metadata = { ...renewed(node.metadata), ...(images && { images: images.map(renewed) }) };
      board.settle(({ nodes }) => ({ nodes: nodes.map((one) => (one === node ? { ...one, metadata } : one)) }));
    },
    /** Another machine has deleted an empty node. */
    sync() {
      const { findCanvas, updateCanvas } = useProjectStore.getState();
      const { nodes = [], connections = [] } = findCanvas(canvasId)?.canvas ?? {};
      // Nodes at work are spared, and so are those with content. If none is left to pick, the
      // filters below keep everything.
      const gone = pick(nodes.filter(({ metadata }) => !metadata.content && metadata.status !== "loading"));
      updateCanvas(projectId, canvasId, {
        nodes: nodes.filter((node) => node !== gone),
        connections: connections.filter((line) => line.fromNodeId !== gone?.id && line.toNodeId !== gone?.id),
      });
    },
    undo: history.undo,
    redo: history.redo,
    answer() {
      const one = pick(waiting);
      if (!one) return;
      // Taken out before it is answered, so no order ends twice.
      waiting.splice(waiting.indexOf(one), 1);
      const isMade = random() < 0.7;
      if (isMade) paid.push(one.name);
      one.end(isMade ? `data:${one.name}` : new Error("refused"));
    },
  };
  const act = async (name: keyof typeof actions) => {
    log.push(name);
    actions[name]();
    // Looks at the board before any pause, so a state that is broken only briefly is seen too, as
    // are the snapshots an undo could bring back.
    for (const fault of [board.getState(), ...history.snapshots()].flatMap(faultsIn)) faults.add(fault);
    // Sometimes time passes for open work, sometimes the next step follows at once.
    if (random() < 0.6) await pause(1);
  };
  const all = Object.keys(actions) as (keyof typeof actions)[];
  // A few kinds at a time meet more often.
  const others = Array.from({ length: 5 }, () => pick(all) ?? "redo");
  // The four fixed names give each play a chance to make pictures. The five drawn ones may repeat,
  // which makes that action more frequent.
  const names = ["add", "generate", "answer", "undo", ...others] as const;
  for (let step = 0; step < STEPS; step += 1) await act(pick(names) ?? "add");

  let isOver = false;
  // No further run starts after the steps, so this list is complete. The flag lets the loop below
  // see the end without waiting for it.
  void Promise.all(runs).then(() => {
    isOver = true;
  });
  for (let left = ANSWERS_AT_MOST; !isOver && left > 0; left -= 1) {
    actions.answer();
    // A run may place its next order or store its picture only after an answer, so each round
    // leaves it a moment.
    await pause(1);
  }
  const { nodes } = board.getState();
  // Includes the undo snapshots: a picture whose node was deleted still counts as held if a step
  // of undo has it. Read before the session closes.
  const held = JSON.stringify([nodes, history.snapshots()]);
  const told = `play ${seed}: ${log.join()}`;
  session.close();
  expect(isOver, told).toBe(true);
  expect([...faults], told).toEqual([]);
  // Fewer is fine, as a run may be stopped before it has ordered everything.
  expect(orders, told).toBeLessThanOrEqual(wanted);
  expect(
    paid.filter((name) => !held.includes(name)),
    told,
  ).toEqual([]);
  // With all runs over, no node may go on showing that it is at work.
  expect(
    nodes.filter(({ metadata }) => metadata.status === "loading"),
    told,
  ).toEqual([]);
  return paid.length;
}

test(
  "a canvas and its steps of undo stay whole and hold every picture that was paid for, whatever is done meanwhile",
  async () => {
    let pictures = 0;
    // One after another, because the plays share the global stores.
    for (let seed = 1; seed <= PLAYS; seed += 1) pictures += await play(seed);
    // Guards against an empty success: on average, more than one picture per play must really have
    // been delivered.
    expect(pictures).toBeGreaterThan(PLAYS);
  },
  PLAYS * 1500,
);
