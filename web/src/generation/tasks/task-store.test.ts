/*
 * Checks how the task list is pruned and in which order the store reads, writes and shows its
 * records. The disk is a Map in memory with a switch that makes its calls fail. `taskOf` makes
 * records of a given status and age, `envelope` wraps them in the stored form, and `kept` reads
 * back what was written. A store starts reading only when something is queued, so the tests await
 * a `flush` before they look at loaded tasks.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { KeyValueStore } from "../../lib/storage/database.ts";
import { unreadableKey } from "../../lib/storage/guarded-storage.ts";
import type { RemoteMediaTask, RemoteMediaTaskStatus } from "../../types/remote-task.ts";
import { type NewTask, newTask, pruneTasks } from "./record.ts";
import { createTaskStore, REMOTE_TASKS_KEY as KEY } from "./task-store.ts";

const NOW = Date.UTC(2030, 0, 1);
const HOUR = 60 * 60_000;
const INPUT: NewTask = {
  ...{ capability: "video", channelId: "a", modelName: "m", baseUrlSnapshot: "" },
  ...{ target: { projectId: "p", canvasId: "c", nodeId: "n" }, adapterId: "fal.video", adapterVersion: 1 },
};
/**
 * The second spread has to come last: it replaces the status and poll time that `newTask` may have
 * set.
 */
const taskOf = (status: RemoteMediaTaskStatus, hoursAgo = 0): RemoteMediaTask => ({
  ...newTask({ ...INPUT, now: NOW - 90 * HOUR }),
  ...{ status, lastPolledAt: NOW - hoursAgo * HOUR },
});

function disk(text?: string) {
  // With no text the map is empty, so `get` answers undefined, as for a list that was never
  // stored.
  const texts = new Map(text === undefined ? [] : [[KEY, text]]);
  const state = { texts, isBroken: false };
  // The switch is read at each call, and an async function turns the throw into a rejected
  // promise, as a real disk error would arrive.
  const act = async <T>(action: () => T) => {
    if (state.isBroken) throw new Error("disk");
    return action();
  };
  const store: KeyValueStore<string> = {
    get: (key) => act(() => texts.get(key)),
    set: (key, value) => act(() => void texts.set(key, value)),
    remove: (key) => act(() => void texts.delete(key)),
    keys: () => act(() => [...texts.keys()]),
  };
  // Reads the map directly, so it works while the switch is on; undefined when nothing was
  // written.
  return { state, store, kept: () => JSON.parse(texts.get(KEY) ?? "null")?.state.tasks };
}
const envelope = (tasks: unknown[], version = 1) => JSON.stringify({ version, state: { tasks } });

// Failed background saves are logged by the store. `void` matters: Vitest would call a function
// returned from `beforeEach` as a cleanup, and the spy is one.
beforeEach(() => void vi.spyOn(console, "error").mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test("ended tasks go after a day, and the oldest of them from a long list; open ones stay", () => {
  // Ages run from 0 to 2.49 hours, newest first, so only the limit of 200 can drop any: those from
  // 2 hours on go.
  const fresh = Array.from({ length: 250 }, (_, index) => taskOf("failed", index / 100));
  expect(pruneTasks(fresh, NOW)).toEqual(fresh.slice(0, 200));
  // 210 open tasks are over the limit by themselves; all stay, and the five ended ones find no
  // room.
  const open = Array.from({ length: 210 }, () => taskOf("pending", 50));
  expect(pruneTasks([...open, ...fresh.slice(0, 5)], NOW)).toEqual(open);
  const unknown = taskOf("submission_unknown", 25);
  expect(pruneTasks([taskOf("failed", 25), unknown], NOW)).toEqual([unknown]);
});

test("the way to a result that can still be fetched is kept over a long weekend of other work", () => {
  // At 70 hours the film is well past a day, but it has a remote id to ask for. It takes one of
  // the 200 places, which leaves 199 for the others.
  const film = { ...taskOf("timed_out", 70), remoteTaskId: "film" };
  const others = Array.from({ length: 250 }, (_, index) => taskOf("succeeded", index / 100));
  expect(pruneTasks([film, ...others], NOW)).toEqual([film, ...others.slice(0, 199)]);
  // With `hasNoResult` there is nothing left to fetch, so the same age now drops it.
  expect(pruneTasks([{ ...film, hasNoResult: true }, taskOf("failed", 170)], NOW)).toEqual([]);
});

test("a record that can't be trusted drops only itself, a list that can't be read is put aside", async () => {
  const good = taskOf("pending");
  const bad = [
    { ...good, id: "status", status: "done" },
    { ...good, id: "both", queryScriptSnapshot: "return 1" },
    { ...good, id: "order", deadlineAt: good.submittedAt },
    { ...good, id: "target", target: { ...good.target, nodeId: "" } },
    null,
  ];
  // The bad records stand first: if one of them ended the reading, the good one would be lost too.
  const useStore = createTaskStore(disk(envelope([...bad, good])).store, () => NOW);
  await useStore.getState().flush();
  expect(useStore.getState().tasks).toEqual([good]);

  // Version 2 isn't the store's own, so the whole text moves unchanged to the other key before an
  // empty list is written.
  const newer = disk(envelope([good], 2));
  await createTaskStore(newer.store).getState().flush();
  expect([newer.kept(), newer.state.texts.get(unreadableKey(KEY))]).toEqual([[], envelope([good], 2)]);
});

test("nothing is written until the list was read, and then what came meanwhile is there too", async () => {
  const old = taskOf("pending");
  const { state, store, kept } = disk(envelope([old]));
  state.isBroken = true;
  const useStore = createTaskStore(store, () => NOW);
  const task = useStore.getState().createTask(INPUT);
  // The failed read leaves `hydrated` false, so the next flush reads again before it writes. The
  // new task waits in memory and is joined after the stored one.
  await expect(useStore.getState().flush()).rejects.toThrow("disk");
  expect(useStore.getState().hydrated).toBe(false);
  state.isBroken = false;
  await useStore.getState().flush();
  expect(kept()).toEqual([old, task]);
});

test("a change that is kept first isn't seen when it can't be kept, and gives way to an earlier end", async () => {
  const { state, store } = disk(envelope([taskOf("pending")]));
  const useStore = createTaskStore(store, () => NOW);
  const { flush, persistTaskPatches, interruptTasksForNode } = useStore.getState();
  await flush();
  const { id = "" } = useStore.getState().tasks[0] ?? {};
  const end = {
    id,
    patch: { status: "succeeded" },
    when: (task: RemoteMediaTask) => task.status === "pending",
  } as const;
  state.isBroken = true;
  // The write comes before the state changes, so its failure leaves the task pending and counted
  // as active.
  await expect(persistTaskPatches([end])).rejects.toThrow("disk");
  expect(useStore.getState().activeCount()).toBe(1);
  state.isBroken = false;
  // Changes the state at once, while the patch below waits its turn in the queue. By then `when`
  // sees "interrupted", so nothing is changed and the answer is empty.
  interruptTasksForNode("p", "c", "n");
  expect(await persistTaskPatches([end])).toEqual([]);
  expect(useStore.getState().tasks).toMatchObject([{ status: "interrupted", lastPolledAt: NOW }]);
});
