/*
 * Plays 24 hours of work for 200 nodes on a simulated world, spread over six pages that are opened
 * one after another on the same disk. While a page lives, generations start at random times, and
 * at its end one node is picked for deletion. Then the faults are turned off, unfinished tasks get
 * an hour, and what can be retried is retried. The last part compares the nodes with the world's
 * own list of jobs, stored media and submissions, which no page can alter in hindsight.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createCanvasRecord, createProjectRecord } from "../../project/store/project-records.ts";
import type { CanvasNode, Project } from "../../types/canvas.ts";
import { useAiSourceStore } from "../sources/ai-source-store.ts";
import { retryNodeTask } from "./controls.ts";
import { canRetryRemoteTask, findNodeRemoteTask } from "./node-task.ts";
import { capabilityAt, MINUTE, openPage, type PlayedPage, PlayedWorld } from "./played-day.ts";

const TASKS = 200;
const PAGES = 6;

// setImmediate stays real, because the played clock waits for it; if it were faked as well,
// passing time would hang.
beforeEach(() => {
  // The stores' own timers would write at moments that no seed knows.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  vi.spyOn(console, "error").mockImplementation(() => {});
  useAiSourceStore.setState({ status: "ready", error: null });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function nodeAt(index: number): CanvasNode {
  const type = capabilityAt(index);
  const item = { status: "loading", content: "", naturalWidth: 0, naturalHeight: 0, bytes: 0, mimeType: "" } as const;
  const images = [{ id: `item-${index}`, ...item }];
  const frame = { title: "", position: { x: 0, y: 0 }, width: 1, height: 1 };
  return { id: `node-${index}`, type, ...frame, metadata: type === "image" ? { images } : {} };
}

function projects(): Project[] {
  const nodes = Array.from({ length: TASKS }, (_, index) => nodeAt(index));
  const canvas = { ...createCanvasRecord("a"), id: "canvas", nodes };
  return [
    { ...createProjectRecord("first"), id: "first", canvases: [canvas] },
    { ...createProjectRecord("second"), id: "second" },
  ];
}

const nodesOf = (page: PlayedPage) => page.projects.getState().findCanvas("canvas")?.canvas.nodes ?? [];

test("a day of lost networks, full disks and killed pages loses no paid result and pays for none twice", async () => {
  // Set VITE_SEED to the number logged by a failed run to draw the same random numbers again.
  const seed = Number(import.meta.env.VITE_SEED ?? Date.now() % 1_000_000);
  console.log(`VITE_SEED=${seed}`);
  const world = new PlayedWorld(seed, projects());
  // Starts fall into the first 20 of the 24 hours, which leaves late tasks time to end.
  const starts = Array.from({ length: TASKS }, () => world.clock.now() + world.between(0, 20 * 60 * MINUTE));
  const deleted = new Set<string>();
  let page = await openPage(world);

  for (let life = 0; life < PAGES; life += 1) {
    const current = page;
    starts.forEach((time, index) => {
      const node = nodesOf(current).find(({ id }) => id === `node-${index}`);
      // Starts that passed on an earlier page, or while none was open, aren't made up for.
      if (!node || time < world.clock.now()) return;
      world.clock.after(time - world.clock.now(), () => {
        // Timers set by earlier pages remain on the shared clock, so without this comparison a
        // node would be started again by each of them.
        if (current === page) current.generate(index, "canvas", node).catch(() => undefined);
      });
    });
    // Each page lives for four hours: 1440 minutes divided by 6.
    await world.clock.pass((24 * 60 * MINUTE) / PAGES);
    const gone = `node-${Math.floor(world.between(0, TASKS))}`;
    deleted.add(gone);
    current.projects.getState().updateCanvasNodes("first", "canvas", (nodes) => nodes.filter(({ id }) => id !== gone));
    // Tasks ordered so far keep "first" as their project, so their results have to find the canvas
    // in its new one.
    if (life === 2) current.projects.getState().moveCanvasToProject("first", "canvas", "second");
    await current.projects
      .getState()
      .flush()
      .catch(() => undefined);
    // The last page stays open, since the retries and the checks below use its stores.
    if (life === PAGES - 1) break;
    current.close();
    await world.clock.pass(world.between(0, 10 * MINUTE));
    page = await openPage(world);
    // As the page's own clean-up does with what a killed page had stored for nobody.
    const shown = JSON.stringify(page.projects.getState().projects);
    for (const [key, blob] of world.blobs) if (!blob.isKept && !shown.includes(key)) world.blobs.delete(key);
  }

  // With a factor of zero no fault can be drawn any more; jobs that failed or stalled stay as they
  // are.
  world.faults = 0;
  await world.clock.pass(60 * MINUTE);
  const { desk, runner, records } = page;
  for (const node of nodesOf(page)) {
    if (canRetryRemoteTask(node, records.getState().tasks)) {
      await retryNodeTask({ desk, runner }, node, "canvas").catch(() => undefined);
    }
  }
  await world.clock.pass(60 * MINUTE);

  const { tasks } = records.getState();
  const nodes = nodesOf(page);
  const outcomes = new Map<string, number>();
  for (const node of nodes) {
    const task = findNodeRemoteTask(node);
    const record = tasks.find(({ id }) => id === task?.id);
    const { status, storageKey, errorDetails } = node.metadata;
    const told = `${node.id} ${JSON.stringify({ record, status, errorDetails })}`;
    expect(status, told).not.toBe("loading");
    outcomes.set(task?.status ?? "none", (outcomes.get(task?.status ?? "none") ?? 0) + 1);
    const job = world.jobs.get(record?.remoteTaskId ?? "");
    // A job the service finished was paid for, so its node must show the result and the stored
    // file must be marked as kept.
    if (job?.outcome === "done") {
      expect(task?.status, told).toBe("succeeded");
      expect(world.blobs.get(storageKey ?? ""), told).toEqual({ jobId: job.id, isKept: true });
    } else if (record) expect(["failed", "timed_out", "submission_unknown"], told).toContain(task?.status);
  }
  // Without this, a day on which nearly everything failed would pass the checks above.
  expect(outcomes.get("succeeded")).toBeGreaterThan(TASKS / 2);

  const held = new Set(nodes.map((node) => node.metadata.storageKey));
  for (const [key, { jobId, isKept }] of world.blobs) {
    // A node that was deleted after its result had come leaves it to the clean-up of the stores.
    const isLeft = isKept && deleted.has(world.jobs.get(jobId)?.nodeId ?? "");
    expect(held.has(key) || isLeft, key).toBe(true);
  }
  for (let index = 0; index < TASKS; index += 1) {
    const sent = world.submissions.filter(({ nodeId }) => nodeId === `node-${index}`);
    // Repeats are allowed if they all carry a key, and the next check demands that it is the same
    // one. Without keys a node may be submitted once at most.
    expect(sent.every(({ key }) => key) || sent.length <= 1, `node-${index}`).toBe(true);
    expect(new Set(sent.map(({ key }) => key)).size, `node-${index}`).toBeLessThanOrEqual(1);
  }
}, 60_000);
