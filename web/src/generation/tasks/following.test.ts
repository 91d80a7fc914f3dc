/*
 * Plays generation tasks through lost networks, full disks, sleep, stops and restarts, and checks
 * what their nodes show afterwards. A test sets up one node in a played world, queues what the
 * service will answer, starts the generation and then moves the world's clock by hand. The times
 * at which the service was asked are recorded in seconds, so that both the waits and the number of
 * questions can be checked. Answers must be queued before the clock reaches the question they are
 * meant for, because an empty queue answers that the task is still running.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createCanvasRecord, createProjectRecord } from "../../project/store/project-records.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { RemoteQueryResult } from "../adapters/contract.ts";
import { NOT_ORDERED } from "../shared/errors.ts";
import { useAiSourceStore } from "../sources/ai-source-store.ts";
import { retryNodeTask, stopNodeTasks } from "./controls.ts";
import { TemporaryDeliveryError } from "./errors.ts";
import { findNodeRemoteTask } from "./node-task.ts";
import { capabilityAt, MINUTE, openPage, PlayedWorld } from "./played-day.ts";

const SECOND = 1_000;

beforeEach(() => {
  // Nothing but these two functions is faked. Dates stay real, so the tests measure time by the
  // world's clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  vi.spyOn(console, "error").mockImplementation(() => {});
  // The source store is shared by the whole module, so it is set anew before each test.
  useAiSourceStore.setState({ status: "ready", error: null });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** One film, or a sound, that never gets done by itself, and the seconds at which the service was asked for it. */
async function follow(index = 1, adapterId = "fal.video") {
  const frame = { title: "", position: { x: 0, y: 0 }, width: 1, height: 1 };
  const film: CanvasNode = { id: "film", type: capabilityAt(index), ...frame, metadata: {} };
  const canvas = { ...createCanvasRecord("a"), id: "canvas", nodes: [film] };
  const world = new PlayedWorld(1, [{ ...createProjectRecord("first"), id: "first", canvases: [canvas] }]);
  world.faults = 0;
  const page = await openPage(world);
  // Taken after the page has opened, so that the recorded seconds count from the moment before the
  // generation starts.
  const began = world.clock.now();
  const asked: number[] = [];
  const answers: (() => Promise<unknown>)[] = [];
  const adapter = page.desk.services.getAdapter(adapterId);
  if (adapter?.execution !== "remote_task") throw new Error("missing adapter");
  vi.spyOn(adapter, "query").mockImplementation(async () => {
    // Noted before the answer is awaited, so a question that fails or hangs counts too.
    asked.push((world.clock.now() - began) / SECOND);
    // An answer that returns nothing has the same effect as an empty queue: the task is reported
    // as running.
    const answer = await answers.shift()?.();
    return (answer as RemoteQueryResult | undefined) ?? { status: "pending", phase: "running" };
  });
  // Read afresh at each call, because a commit may have replaced the node since the last look.
  const node = () => page.projects.getState().findCanvas("canvas")?.canvas.nodes[0] as CanvasNode;
  return { world, page, asked, answers, node, start: () => page.generate(index, "canvas", film) };
}

const lost = async () => {
  // The code is one that isNetworkFailure knows, and there is no status, so this counts as nobody
  // having answered.
  throw Object.assign(new Error("Network Error"), { code: "ERR_NETWORK" });
};

/** A question may be sent like an order; after a quit that lasts until the next start. */
const heldBack = async () => {
  // wasHeldBack recognizes this code: the question never left.
  throw Object.assign(new Error("Interrupted"), { code: NOT_ORDERED });
};

test("a lost network is waited out longer and longer, until an answer comes", async () => {
  const { world, asked, answers, node, start } = await follow();
  // The held-back question and the six lost ones make seven failures in a row, followed by an
  // answer that says nothing new and one more loss.
  answers.push(heldBack, ...Array(6).fill(lost), async () => {}, lost);
  await start();
  await world.clock.pass(5 * SECOND);
  // Questions went out at 0 and 3 seconds, both in vain, and the next one is due at 9.
  expect(findNodeRemoteTask(node())?.status).toBe("waiting_network");
  await world.clock.pass(3 * MINUTE);
  const waits = asked.map((time, index) => time - (asked[index - 1] ?? 0));
  // Seven failures give the waits 3, 6, 12, 24, 30, 30 and 30: doubled each time, up to half a
  // minute. The answer then brings back the usual 15 seconds, and the loss after it starts at 3
  // again instead of going on at 30.
  expect(waits.slice(0, 10)).toEqual([0, 3, 6, 12, 24, 30, 30, 30, 15, 3]);
});

test("a look that nobody answers is given up, and taken again", async () => {
  const { world, asked, answers, node, start } = await follow();
  // This promise never settles, so the follower has to give up by itself.
  answers.push(() => new Promise(() => {}));
  await start();
  await world.clock.pass(2 * MINUTE + 4 * SECOND);
  // Two minutes of waiting and the first wait after a failure, 3 seconds, make 123. The second
  // question gets the usual answer, so the task is pending again.
  expect([asked, findNodeRemoteTask(node())?.status]).toEqual([[0, 123], "pending"]);
});

test("the last look before the deadline is followed by the deadline itself", async () => {
  const { world, page, asked, node, start } = await follow();
  await start();
  await world.clock.pass(SECOND);
  // One second has passed, so the deadline lies 35 seconds after the start, between the looks due
  // at 30 and 45.
  page.records
    .getState()
    .patchTask(findNodeRemoteTask(node())?.id ?? "", { deadlineAt: world.clock.now() + 34 * SECOND });
  await world.clock.pass(33 * SECOND);
  expect([asked, findNodeRemoteTask(node())?.status]).toEqual([[0, 15, 30], "pending"]);
  await world.clock.pass(SECOND);
  // The task ends at second 35 without a fourth question; it doesn't wait for the look at 45.
  expect([asked.length, findNodeRemoteTask(node())?.status]).toEqual([3, "timed_out"]);
});

const ready = async () => ({ status: "succeeded", result: { kind: "video", source: "film", mimeType: "video/mp4" } });
const NIGHT = 8 * 60 * MINUTE;

// Runs once with the machine falling asleep between two questions, and once in the middle of one.
test("a film that got ready while the machine slept arrives, as soon as there is a network again", async () => {
  for (const isAsked of [false, true]) {
    const { world, answers, node, start } = await follow();
    // The lid may close in the middle of a question: its connection is lost then.
    let wake = () => {};
    // Keeps the question open and hands its rejection to wake, so that the test decides when the
    // connection breaks.
    if (isAsked) answers.push(() => new Promise((_, reject) => (wake = () => void lost().catch(reject))));
    await start();
    await world.clock.pass(SECOND);
    world.clock.sleep(NIGHT);
    world.isOffline = true;
    // With waits that grow to 30 seconds, fifty losses outlast the 20 minutes offline, but not the
    // 10 minutes after them, so the finished film is reached in time.
    answers.push(...Array(50).fill(lost), ready);
    wake();
    await world.clock.pass(20 * MINUTE);
    // Though the night is long over, being offline doesn't time the task out. Compare the later
    // test in which the same losses, without isOffline, end it within 15 minutes.
    expect(findNodeRemoteTask(node())?.status).toBe("waiting_network");
    world.isOffline = false;
    await world.clock.pass(10 * MINUTE);
    expect(findNodeRemoteTask(node())?.status).toBe("succeeded");
  }
});

test("a film that found a full disk is there as soon as there is room, though that takes a night", async () => {
  const { world, asked, answers, node, start } = await follow();
  // Each question finds the film finished, so that nothing but the missing room can hold it back.
  answers.push(...Array(99).fill(ready));
  world.room = 50_000_000;
  await start();
  await world.clock.pass(NIGHT);
  // The task must stay open here: a failure would give up a film that is ready.
  expect(findNodeRemoteTask(node())).toMatchObject({ status: "pending", phase: "saving" });
  // Held for half an hour, then let go, and tried again now and then.
  expect(asked.length).toBeLessThan(8);
  world.room = 5_000_000_000;
  // Ten seconds are far less than the pauses between the tries of the night, so the freed room
  // itself has to be noticed.
  await world.clock.pass(10 * SECOND);
  expect(findNodeRemoteTask(node())?.status).toBe("succeeded");
});

test("a sound stays in hand while the disk is full: its service may not have it any more", async () => {
  const { world, asked, answers, node, start } = await follow(9, "hiapi.speech");
  answers.push(async () => ({
    status: "succeeded",
    result: { kind: "audio", source: "sound", mimeType: "audio/mp3" },
  }));
  world.room = 50_000_000;
  await start();
  await world.clock.pass(NIGHT);
  world.room = 5_000_000_000;
  await world.clock.pass(10 * SECOND);
  // One question was asked, and a second one would have heard that the sound is still running. The
  // success can therefore come only from the result that was held all night.
  expect([asked.length, findNodeRemoteTask(node())?.status]).toEqual([1, "succeeded"]);
});

test("a film whose connection is lost for a moment isn't taken for one without room", async () => {
  const { world, answers, node, start } = await follow();
  const { store } = world;
  world.room = 800_000_000;
  // Fails once and puts the real store back first, so the next try succeeds. The cause is a
  // network error inside a TemporaryDeliveryError, just as a broken download would arrive.
  world.store = async () => {
    world.store = store;
    throw new TemporaryDeliveryError(await lost().catch((cause: unknown) => cause));
  };
  answers.push(ready, ready);
  await start();
  // Too short for the long pauses of a full disk: the delivery must be tried again almost at once.
  await world.clock.pass(5 * SECOND);
  expect(findNodeRemoteTask(node())?.status).toBe("succeeded");
});

test("what isn't ready after a night has timed out, and so has what nobody answers for", async () => {
  // A service that still says "running" ends the task within a minute of waking, while one that
  // can't be reached is given up to a quarter of an hour.
  for (const [answer, minutes] of [
    [async () => {}, 1],
    [lost, 15],
  ] as const) {
    const { world, asked, answers, node, start } = await follow();
    await start();
    await world.clock.pass(SECOND);
    world.clock.sleep(NIGHT);
    answers.push(...Array(99).fill(answer));
    await world.clock.pass(minutes * MINUTE);
    expect(findNodeRemoteTask(node())?.status).toBe("timed_out");
    // The first question was asked before the night, so a second one proves that the service was
    // asked again before the task was given up.
    expect(asked.length).toBeGreaterThan(1);
  }
});

test("a film of an evening is looked for when the program is opened in the morning", async () => {
  const { world, page, start } = await follow();
  await start();
  await world.clock.pass(SECOND);
  // The next page knows only what was stored, so the node's task has to be written before this one
  // closes.
  await page.projects.getState().flush();
  page.close();
  await world.clock.pass(NIGHT);
  // The queue of answers is empty and could only say "running", so the success below has to come
  // from the job itself.
  for (const job of world.jobs.values()) job.outcome = "done";
  const { projects } = await openPage(world);
  await world.clock.pass(MINUTE);
  const [film] = projects.getState().findCanvas("canvas")?.canvas.nodes ?? [];
  expect(film && findNodeRemoteTask(film)?.status).toBe("succeeded");
});

test("a sound that was lost on its way is asked for once more before another one is paid", async () => {
  const { world, page, asked, answers, node, start } = await follow(9, "hiapi.speech");
  const refuse = async () => {
    throw new Error("refused");
  };
  const retry = (shown = node()) => retryNodeTask({ desk: page.desk, runner: page.runner }, shown, "canvas");
  // These errors carry neither a status nor a network code, so each of them ends the task instead
  // of being waited out.
  answers.push(refuse, refuse);
  await start();
  await world.clock.pass(SECOND);
  const failed = node();
  // True means that the paid result is being fetched again, so the caller must not generate anew.
  expect(await retry()).toBe(true);
  // The second press of a double click still sees the node as it was.
  expect(await retry(failed)).toBe(true);
  await world.clock.pass(SECOND);
  // One question from the start and one from the first press: the second press found the task
  // active and added none.
  expect([asked.length, findNodeRemoteTask(node())?.status]).toEqual([2, "failed"]);
  // Now there is nothing left to go on with, and false lets the node be generated anew. Until here
  // a single submission was made.
  expect(await retry()).toBe(false);
  expect(world.submissions).toHaveLength(1);
});

test("an end that can't be kept is tried until it is, and nothing else happens to the task meanwhile", async () => {
  const { world, page, answers, node, start } = await follow();
  answers.push(async () => {
    // The disk fills up in the very answer that ends the task, so the failure is known but can't
    // be written.
    world.diskIsFull = true;
    throw new Error("refused");
  });
  await start();
  const { id = "" } = findNodeRemoteTask(node()) ?? {};
  await world.clock.pass(10 * SECOND);
  expect(findNodeRemoteTask(node())?.status).toBe("pending");
  // The task still looks active, but stopNodeTasks passes over one that is already ending;
  // otherwise "interrupted" could replace the refusal.
  expect(await stopNodeTasks(page, "canvas", "film")).toEqual([]);
  await expect(page.runner.retryResult(id)).rejects.toThrow();
  world.diskIsFull = false;
  await world.clock.pass(3 * SECOND);
  // The words of the refusal have survived the wait for the disk.
  expect(node().metadata).toMatchObject({ status: "error", errorDetails: "refused" });
});

test("what was stopped, or overslept, while it was made ready is never sent", async () => {
  const { world, page, node, start } = await follow();
  const { projects } = page.desk.services;
  // Taken before the spy replaces it, so that the implementations below can call the real one
  // without calling themselves.
  const { transactCanvasNodes } = projects.getState();
  const next = vi.spyOn(projects.getState(), "transactCanvasNodes");
  next.mockImplementationOnce(async (...input) => {
    const answer = await transactCanvasNodes(...input);
    // The write is done, but its caller hears of it an hour later, as if the machine had slept in
    // between.
    await world.clock.pass(60 * MINUTE);
    return answer;
  });
  await start();
  expect([node().metadata.status, findNodeRemoteTask(node())?.status]).toEqual(["error", "interrupted"]);

  next.mockImplementationOnce(async (...input) => {
    const answer = await transactCanvasNodes(...input);
    // Its record isn't written yet when the request is ready.
    void stopNodeTasks(page, "canvas", "film");
    return answer;
  });
  await start();
  await world.clock.pass(SECOND);
  expect(findNodeRemoteTask(node())?.status).toBe("interrupted");
  // Covers both halves: neither the overslept request nor the stopped one reached the service.
  expect(world.submissions).toEqual([]);
});

test("a request that may be sent again isn't, once its node is made anew", async () => {
  const { world, page, node } = await follow();
  const adapter = page.desk.services.getAdapter("hiapi.video");
  if (adapter?.execution !== "remote_task") throw new Error("missing adapter");
  const submit = vi.spyOn(adapter, "submit").mockImplementation(lost);
  // Not awaited, since the repeats wait for a clock that the test itself has to move.
  void page.generate(8, "canvas", node());
  await world.clock.pass(4 * SECOND);
  expect(submit).toHaveBeenCalledTimes(2);
  page.records.getState().interruptTasksForNode("first", "canvas", "film");
  await world.clock.pass(MINUTE);
  expect(submit).toHaveBeenCalledTimes(2);
});

test("an order that may have arrived stays open while it can't be repeated, and isn't made anew", async () => {
  const { world, page, node } = await follow();
  const adapter = page.desk.services.getAdapter("hiapi.video");
  if (adapter?.execution !== "remote_task") throw new Error("missing adapter");
  const signedOut = async () => {
    throw Object.assign(new Error("Sign in"), { code: "signed_out" });
  };
  // The implementation given for one call goes first: the order is lost on its way, and each
  // repeat then finds nobody signed in.
  const submit = vi.spyOn(adapter, "submit").mockImplementation(signedOut).mockImplementationOnce(lost);
  void page.generate(8, "canvas", node());
  await world.clock.pass(MINUTE);
  // Being signed out proves only that the repeat never left. The lost first order may still be at
  // work, so the task can't count as failed.
  expect(findNodeRemoteTask(node())?.status).toBe("submission_unknown");
  expect(await retryNodeTask(page, node(), "canvas")).toBe(true);
  await world.clock.pass(MINUTE);
  expect(findNodeRemoteTask(node())?.status).toBe("submission_unknown");
  submit.mockImplementation(async () => ({ taskId: "first" }));
  await retryNodeTask(page, node(), "canvas");
  await world.clock.pass(SECOND);
  // A single record holds the number of the order: the retry went on with the old task and made no
  // second one.
  expect(page.records.getState().tasks.map(({ remoteTaskId }) => remoteTaskId)).toEqual(["first"]);
});

test("only a refusal, or what failed before it was sent, says that an order was never taken", async () => {
  const { page, node, start } = await follow();
  const adapter = page.desk.services.getAdapter("fal.video");
  if (adapter?.execution !== "remote_task") throw new Error("missing adapter");
  const submit = vi.spyOn(adapter, "submit");
  const outcome = async (failure: object) => {
    // Rejects one call only. If the order were repeated, the adapter's own submit would answer and
    // the task wouldn't end as failed.
    submit.mockRejectedValueOnce(Object.assign(new Error("failed"), failure));
    await start();
    return page.desk.find(findNodeRemoteTask(node())?.id ?? "");
  };
  // A 429 belongs here although the service is merely busy: it answered without taking the order.
  for (const failure of [{ status: 400 }, { status: 429 }, { code: NOT_ORDERED }, { code: "signed_out" }]) {
    expect(await outcome(failure), JSON.stringify(failure)).toMatchObject({ status: "failed", wasNeverTaken: true });
  }
  // An error without a status, a request timeout and a broken gateway all leave open whether the
  // order arrived.
  for (const failure of [{}, { status: 408 }, { status: 502 }]) {
    expect(await outcome(failure), JSON.stringify(failure)).toMatchObject({ status: "failed", wasNeverTaken: false });
  }
});

test("a refusal says nothing of an order that its service was already busy with", async () => {
  const { world, page, node } = await follow();
  const adapter = page.desk.services.getAdapter("hiapi.video");
  if (adapter?.execution !== "remote_task") throw new Error("missing adapter");
  const busy = Object.assign(new Error("busy"), { idempotencyPending: true, retryAfterMs: 2 * SECOND });
  const refusal = Object.assign(new Error("refused"), { status: 400 });
  vi.spyOn(adapter, "submit").mockRejectedValueOnce(busy).mockRejectedValueOnce(refusal);
  void page.generate(8, "canvas", node());
  await world.clock.pass(MINUTE);
  // The same 400 on a first attempt would give true. Here the busy answer had already shown that
  // the service knows the order.
  expect(page.records.getState().tasks).toMatchObject([{ status: "failed", wasNeverTaken: false }]);
});

test("a node that waits for nothing, and can't be told so now, is told later", async () => {
  const { world, page, node } = await follow();
  // No record belongs to this id, so nothing would ever bring the node to an end except the
  // repair.
  const remoteTask = { id: "foreign", status: "pending", submittedAt: 0 } as const;
  page.projects
    .getState()
    .updateCanvasNodes("first", "canvas", (nodes) => nodes.map((film) => ({ ...film, metadata: { remoteTask } })));
  world.diskIsFull = true;
  await page.runner.repair();
  // The repair doesn't throw when its change can't be written; the node stays as it was until a
  // later try.
  expect(findNodeRemoteTask(node())?.status).toBe("pending");
  world.diskIsFull = false;
  await world.clock.pass(16 * SECOND);
  expect(findNodeRemoteTask(node())?.status).toBe("interrupted");
});

test("a stop that can't be kept is taken back", async () => {
  const { world, page, asked, node, start } = await follow();
  await start();
  await world.clock.pass(SECOND);
  world.diskIsFull = true;
  await expect(stopNodeTasks(page, "canvas", "film")).rejects.toThrow("disk");
  world.diskIsFull = false;
  await world.clock.pass(MINUTE);
  expect(findNodeRemoteTask(node())?.status).toBe("pending");
  // Stopping had already aborted the follower. More than three questions show that it was woken
  // again, and not just that the old status was put back.
  expect(asked.length).toBeGreaterThan(3);
});
