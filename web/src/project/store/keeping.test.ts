/*
 * Runs the project store against a disk in memory and a clock moved by hand, and checks what a
 * restart finds after damage, failed or slow accesses, a last write and stopped transactions.
 * Starting a second store on the same Disk stands for the restart, since the texts outlive the
 * store. Tests steer accesses by swapping `disk.before`, then look at `written` for the writes
 * that got through and at a fresh start for what is durable. The transaction tests share one
 * prepared canvas, and those with a failing rollback build on that.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { KeyValueStore } from "../../lib/storage/database.ts";
import type { CanvasNode, Project } from "../../types/canvas.ts";
import { createCanvasNode } from "../model/node-factory.ts";
import { CanvasPersistenceTransactionError, type TransactionOptions } from "./node-transactions.ts";
import { createProjectRecord } from "./project-records.ts";
import { createProjectStore } from "./project-store.ts";
import { CANVAS_STORE_KEY as MAIN, CANVAS_STORE_REPAIR_KEY as REPAIR } from "./storage-keys.ts";

/** Texts that survive a restart. Each access can be made to fail, to wait, or to let something happen first. */
class Disk implements KeyValueStore<string> {
  readonly texts = new Map<string, string>();
  /**
   * A key gets in here only after `before` has let the write pass, so failed and still waiting
   * writes don't show.
   */
  readonly written: string[] = [];
  /**
   * Awaited ahead of the access: a throw makes it fail, a promise holds it back, and any other
   * value lets it through. `keys` doesn't ask it.
   */
  before: (access: "get" | "set" | "remove", key: string) => unknown = () => {};

  async get(key: string) {
    await this.before("get", key);
    return this.texts.get(key);
  }
  async set(key: string, text: string) {
    await this.before("set", key);
    this.written.push(key);
    this.texts.set(key, text);
  }
  async remove(key: string) {
    await this.before("remove", key);
    this.texts.delete(key);
  }
  keys = async () => [...this.texts.keys()];
}

const fail = () => {
  throw new Error("disk");
};
const node = (id: string): CanvasNode => ({ ...createCanvasNode("text", { x: 0, y: 0 }), id });
const project = (id: string): Project => ({ ...createProjectRecord(id), id });
/**
 * With an undefined revision JSON.stringify leaves the field out, which gives a main text without
 * any revision.
 */
const envelope = (revision: number | undefined, ...ids: string[]) =>
  JSON.stringify({ state: { projects: ids.map(project) }, version: 0, persistenceRevision: revision });
const journal = (revision: number, ...ids: string[]) =>
  JSON.stringify({ version: 1, revision, projects: ids.map(project) });

/**
 * Hands out `getState` itself, so each `store()` call sees the present state and not the one at
 * the start.
 */
async function start(disk: Disk) {
  const { useStore, keeper } = createProjectStore({ texts: disk });
  await keeper.hydrate();
  return { store: useStore.getState, keeper };
}
const idsIn = (projects: readonly Project[]) => projects.map(({ id }) => id);
/**
 * Asks a new store instead of parsing the text, so it tells what a user would see after a restart.
 * It looks only at the first canvas of the first project.
 */
const storedNodes = async (disk: Disk) => {
  const { store } = await start(disk);
  return store().projects[0]?.canvases[0]?.nodes.map(({ id }) => id);
};

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("a burst of changes is written once, 400 ms after the last", async () => {
  const disk = new Disk();
  const { store } = await start(disk);
  store().createProject("a");
  await vi.advanceTimersByTimeAsync(100);
  const { projectId } = store().createProject("b");
  // The second change came at 100 ms and began the wait anew: at 499 ms nothing is written yet, at
  // 500 ms everything is, in one write.
  await vi.advanceTimersByTimeAsync(399);
  expect(disk.written).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(disk.written).toEqual([MAIN]);
  expect((await start(disk)).store().projects[0]?.id).toBe(projectId);
});

// Each row gives the main text, the journal, the expected status and the projects shown. The
// journal wins from an equal revision on: 9 and 7 beat a main text of 7, while 5 doesn't. A main
// text without a revision loses even to a journal of 0. In the row with the damaged node,
// `replace` changes only the first match, so "other" stays whole.
test.each([
  ["nothing stored", undefined, undefined, "success", []],
  ["main text only", envelope(7, "main"), undefined, "success", ["main"]],
  ["newer journal", envelope(7, "main"), journal(9, "repair"), "success", ["repair"]],
  ["equal revisions", envelope(7, "main"), journal(7, "repair"), "success", ["repair"]],
  ["older journal", envelope(7, "main"), journal(5, "repair"), "success", ["main"]],
  ["main text without revision", envelope(undefined, "main"), journal(0, "repair"), "success", ["repair"]],
  ["damaged main text", "{", undefined, "degraded", []],
  [
    "main text of another version",
    envelope(7, "main").replace('"version":0', '"version":1'),
    undefined,
    "degraded",
    [],
  ],
  [
    "a node without a type among the others",
    envelope(7, "main", "other").replace('"nodes":[]', '"nodes":[{"id":"n"}]'),
    journal(5, "repair"),
    "degraded",
    ["main", "other"],
  ],
  ["damaged main text, valid journal", "{", journal(5, "repair"), "degraded", ["repair"]],
  ["damaged journal", envelope(7, "main"), "{", "degraded", ["main"]],
])("start with %s", async (_, main, repair, status, ids) => {
  const disk = new Disk();
  if (main) disk.texts.set(MAIN, main);
  if (repair) disk.texts.set(REPAIR, repair);
  const { store } = await start(disk);
  expect([store().hydrated, store().hydrationStatus, idsIn(store().projects)]).toEqual([true, status, ids]);
  store().createProject("new");
  await store().flush();
  // The second start has to be a plain success: the first save must leave no damaged text where
  // the store would read it again.
  const again = await start(disk);
  expect([again.store().hydrationStatus, again.store().projects.length]).toEqual(["success", ids.length + 1]);
  // Whatever was damaged must still be on the disk under some key, unchanged, even after a save.
  if (status === "degraded") expect([...disk.texts.values()]).toContain(repair === "{" ? repair : main);
});

test("revisions go on from the highest that was read", async () => {
  const disk = new Disk();
  disk.texts.set(MAIN, envelope(7, "main"));
  disk.texts.set(REPAIR, journal(9, "repair"));
  const { store } = await start(disk);
  const revision = () => JSON.parse(disk.texts.get(MAIN) ?? "").persistenceRevision;
  // The start alone already moves the journal's state into the main text, with its revision 9, and
  // removes the journal. The next write is therefore 10, not 8.
  expect([revision(), disk.texts.has(REPAIR)]).toEqual([9, false]);
  store().createProject("new");
  await store().flush();
  expect(revision()).toBe(10);
});

test("a main text of which nothing can be read gives way to its copy", async () => {
  const disk = new Disk();
  await disk.set(MAIN, "{");
  // Like a real copy, it puts the good text on the disk as well as returning it. The start then
  // counts as a success, and the damaged text is kept under its own key.
  const restore = async () => {
    await disk.set(MAIN, envelope(3, "kept"));
    return disk.get(MAIN);
  };
  const { useStore, keeper } = createProjectStore({ texts: Object.assign(disk, { restore }) });
  await keeper.hydrate();
  expect(useStore.getState()).toMatchObject({ hydrationStatus: "success", projects: [{ id: "kept" }] });
  expect(disk.texts.get(`${MAIN}:unreadable`)).toBe("{");
});

test("a second damaged text doesn't push out the first", async () => {
  const disk = new Disk();
  // The same damaged text comes twice in a row, after a different one. "{1" has to outlast both
  // later starts.
  for (const text of ["{1", "{2", "{2"]) {
    disk.texts.set(MAIN, text);
    await start(disk);
  }
  expect([...disk.texts.values()].sort()).toEqual(["{1", "{2", "{2"]);
});

test.each([MAIN, REPAIR])(
  "after a failed read of %s nothing is written until it succeeds, then both sides are joined",
  async (key) => {
    const disk = new Disk();
    disk.texts.set(MAIN, envelope(7, "old", "gone"));
    // Only reads of this one key fail. Writes would pass, so an empty `written` further down shows
    // that the store itself held back.
    disk.before = (access, name) => access === "get" && name === key && fail();
    const { store } = await start(disk);
    expect([store().hydrated, store().hydrationStatus]).toEqual([true, "error"]);
    const { projectId } = store().createProject("new");
    store().deleteProjects(["gone"]);
    await vi.advanceTimersByTimeAsync(30_000);
    // Even an explicit flush is refused, because writing now could replace projects that were not
    // read.
    await expect(store().flush()).rejects.toThrow();
    expect(disk.written).toEqual([]);
    disk.before = () => {};
    await vi.advanceTimersByTimeAsync(10_000);
    // What was never shown can't have been deleted.
    const expected = key === MAIN ? [projectId, "old", "gone"] : [projectId, "old"];
    expect([store().hydrationStatus, idsIn(store().projects)]).toEqual(["success", expected]);
    expect(idsIn((await start(disk)).store().projects)).toEqual(expected);
  },
);

test("a failed write is told and tried again", async () => {
  const disk = new Disk();
  const { store, keeper } = await start(disk);
  const told = () => [store().saveFailed, keeper.holdsUnwritable()];
  disk.before = (access) => access === "set" && fail();
  store().createProject("a");
  // Nothing has been tried yet within the first 400 ms, so there is no failure to tell.
  expect(told()).toEqual([false, false]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([disk.written, ...told()]).toEqual([[], true, true]);
  disk.before = () => {};
  await vi.advanceTimersByTimeAsync(10_000);
  expect([disk.written, ...told()]).toEqual([[MAIN], false, false]);
});

test("of what changes without a pause a crash costs two seconds, and a failing disk is asked ever more seldom", async () => {
  const disk = new Disk();
  const { store } = await start(disk);
  const { projectId } = store().createProject("0");
  await store().flush();
  let writes = 0;
  let takes = 0;
  let isFull = false;
  // Counts attempts, also those that fail afterwards, and leaves reads alone.
  disk.before = async (access) => {
    if (access !== "set") return;
    writes += 1;
    if (takes > 0) await new Promise((resolve) => setTimeout(resolve, takes));
    if (isFull) fail();
  };
  let now = 0;
  const stream = async (seconds: number) => {
    writes = 0;
    let lost = 0;
    for (const end = now + seconds * 1000; now < end; now += 50) {
      // The title is the time of the change, so the stored title tells how far the disk lags
      // behind.
      store().renameProject(projectId, `${now}`);
      await vi.advanceTimersByTimeAsync(50);
      lost = Math.max(lost, now - Number(JSON.parse(disk.texts.get(MAIN) ?? "").state.projects[0].title));
    }
    return { writes, lost };
  };
  // Ten seconds with a write every two make 5. Just before the next write the stored title is 2000
  // - 50 = 1950 ms old, as changes come every 50 ms.
  expect(await stream(10)).toEqual({ writes: 5, lost: 1950 });
  isFull = true;
  // At the usual pace 20 seconds would bring 10 attempts; the growing pauses leave 6.
  expect((await stream(20)).writes).toBe(6);
  isFull = false;
  // A write that succeeds ends the long pauses, and the next stream has the usual pace again.
  await store().flush();
  expect(await stream(10)).toEqual({ writes: 5, lost: 1950 });
  // The next write begins when a slow one ends, and whoever waits for one finds no queue.
  takes = 3000;
  // A state is up to 3 s old when its write lands, and stays the stored one for the 3 s of the
  // next write.
  expect((await stream(30)).lost).toBeLessThanOrEqual(2 * takes);
  const isKept = vi.fn();
  void store().flush().then(isKept);
  // Enough for the rest of a running write and one more of 3 s, but not for a longer queue.
  await vi.advanceTimersByTimeAsync(2 * takes);
  expect(isKept).toHaveBeenCalled();
});

test("the last write begins at once, past one that hangs", async () => {
  const disk = new Disk();
  const { store, keeper } = await start(disk);
  // With nothing to save there is nothing to wait for.
  expect(keeper.beginLastWrite()).toBeUndefined();
  const { projectId, canvasId } = store().createProject("a");
  const pass: (() => void)[] = [];
  // Holds each access until its entry in `pass` is called: 0 is the regular write, 1 the last
  // write that overtakes it.
  disk.before = () => new Promise<void>((resolve) => pass.push(resolve));
  await vi.advanceTimersByTimeAsync(400);
  store().updateCanvas(projectId, canvasId, { nodes: [node("late")] });
  const last = keeper.beginLastWrite();
  pass[1]?.();
  await last;
  // A copy of the texts shows what a crash at this moment would leave, without touching the held
  // disk.
  expect(await storedNodes(Object.assign(new Disk(), { texts: new Map(disk.texts) }))).toEqual(["late"]);
  // The page stayed after all: the older state, landing late, is written over.
  disk.before = () => {};
  pass[0]?.();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await storedNodes(disk)).toEqual(["late"]);
});

/** A canvas with one node, kept, and a result that is about to be added to it. */
async function transaction() {
  const disk = new Disk();
  const { store, keeper } = await start(disk);
  const { projectId, canvasId } = store().createProject("film");
  store().updateCanvas(projectId, canvasId, { nodes: [node("user")] });
  await store().flush();
  disk.written.length = 0;
  const nodes = () =>
    store()
      .findCanvas(canvasId)
      ?.canvas.nodes.map(({ id }) => id);
  // Edits go to the front and the result to the end, so the order of the ids tells whether both
  // survived.
  const edit = () => {
    store().updateCanvasNodes(projectId, canvasId, (list) => [
      node(list.some(({ id }) => id === "edit") ? "second edit" : "edit"),
      ...list,
    ]);
  };
  // Gives back the same list when the result is already there, which the store reports as
  // "unchanged".
  const run = (options?: TransactionOptions) =>
    store().transactCanvasNodes(
      projectId,
      canvasId,
      (list) => (list.some(({ id }) => id === "result") ? list : [...list, node("result")]),
      options,
    );
  return { disk, store, keeper, projectId, canvasId, nodes, edit, run };
}

test("a result is written before it is seen, once, and not again when nothing changes", async () => {
  const { disk, store, nodes, run, canvasId, projectId } = await transaction();
  // Checked while the write is under way. A result visible too early would throw here and so fail
  // the write.
  disk.before = () => expect(nodes()).toEqual(["user"]);
  expect(await run()).toEqual({ applied: true });
  disk.before = () => {};
  expect(await run()).toEqual({ applied: false, reason: "unchanged" });
  await vi.advanceTimersByTimeAsync(5000);
  expect([disk.written, await storedNodes(disk)]).toEqual([[MAIN], ["user", "result"]]);
  const other = store().createProject("other");
  store().moveCanvasToProject(projectId, canvasId, other.projectId);
  // The canvas is found although it has moved and the old project id is passed.
  await store().transactCanvasNodes(projectId, canvasId, (list) => list.slice(1));
  expect(nodes()).toEqual(["result"]);
  store().deleteCanvas(other.projectId, canvasId);
  expect(await run()).toEqual({ applied: false, reason: "missing_target" });
});

test("a result and an edit made while it is written are both kept", async () => {
  const { disk, nodes, edit, run } = await transaction();
  let edits = 0;
  // Each of the first two accesses takes a second and then brings an edit, so the second edit
  // falls into the work that follows the first.
  disk.before = () => new Promise((resolve) => setTimeout(resolve, 1000)).then(() => edits++ < 2 && edit());
  const done = run();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await done).toEqual({ applied: true });
  disk.before = () => {};
  expect(nodes()).toEqual(["second edit", "edit", "user", "result"]);
  expect(await storedNodes(disk)).toEqual(["second edit", "edit", "user", "result"]);
});

test("a last write that didn't end the page takes no result away", async () => {
  const { disk, keeper, edit, run } = await transaction();
  edit();
  const pass: (() => void)[] = [];
  disk.before = () => new Promise<void>((resolve) => pass.push(resolve));
  const done = run();
  await vi.advanceTimersByTimeAsync(0);
  void keeper.beginLastWrite();
  // Lets the held accesses through one by one; advancing by 0 ms gives the store its turn to react
  // in between.
  for (let next = 0; next < 3; next += 1) {
    pass[next]?.();
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(await done).toEqual({ applied: true });
  disk.before = () => {};
  expect(await storedNodes(disk)).toEqual(["edit", "user", "result"]);
});

test("a failed write leaves everything as it was", async () => {
  const { disk, nodes, run } = await transaction();
  disk.before = fail;
  await expect(run()).rejects.toThrow("disk");
  disk.before = () => {};
  expect([nodes(), await storedNodes(disk)]).toEqual([["user"], ["user"]]);
});

test("a run that is stopped while its result is written leaves no trace, and its edit stays", async () => {
  const { disk, nodes, edit, run } = await transaction();
  const stop = new AbortController();
  const reason = new Error("stopped by the user");
  // The first write still succeeds after the abort, so the result does reach the disk and has to
  // be taken back by another write.
  disk.before = (access) => {
    if (access !== "set" || stop.signal.aborted) return;
    edit();
    stop.abort(reason);
  };
  const context = { signal: stop.signal, isActive: () => true };
  await expect(run({ context })).rejects.toBe(reason);
  expect([nodes(), await storedNodes(disk)]).toEqual([
    ["edit", "user"],
    ["edit", "user"],
  ]);
});

/** Stops the run during its first write and makes the writes of these keys fail from then on. */
async function failedRollback(failing: string[]) {
  const setup = await transaction();
  const stop = new AbortController();
  setup.disk.before = (access, key) => {
    if (access !== "set") return;
    if (stop.signal.aborted) return failing.includes(key) && fail();
    stop.abort(new Error("stop"));
  };
  const onCommitted = vi.fn();
  // Turns the rejection into a value. Had the run succeeded, the check of the class below would
  // fail.
  const error = await setup
    .run({ context: { signal: stop.signal, isActive: () => true }, onCommitted })
    .catch((reason: unknown) => reason);
  expect(error).toBeInstanceOf(CanvasPersistenceTransactionError);
  return { ...setup, onCommitted, error: error as CanvasPersistenceTransactionError };
}

test("when the way back fails too, the journal holds the result", async () => {
  const { disk, error, nodes, onCommitted } = await failedRollback([MAIN]);
  expect(error.message).toBe("stop; durable rollback failed: disk");
  expect([error.preserveMedia, error.pendingMediaDisposition]).toEqual([true, undefined]);
  // The main text still has the result and couldn't be set back, so the page shows it too and the
  // run counts as committed, in spite of the error.
  expect(nodes()).toEqual(["user", "result"]);
  expect(onCommitted).toHaveBeenCalledOnce();
  disk.before = () => {};
  expect(await storedNodes(disk)).toEqual(["user", "result"]);
});

test("when nothing can be written, a later write settles the result and its media", async () => {
  const { disk, error, nodes, run } = await failedRollback([MAIN, REPAIR]);
  expect(error.message).toBe("stop; durable rollback failed: disk; repair journal failed: disk");
  expect(nodes()).toEqual(["user"]);
  disk.before = () => {};
  await vi.advanceTimersByTimeAsync(10_000);
  // Until a write succeeds it is open whether the result stays, so the error carries a promise.
  // "retain" means that its media are still needed.
  expect([await error.pendingMediaDisposition, nodes()]).toEqual(["retain", ["user", "result"]]);
  expect([await storedNodes(disk), disk.texts.has(REPAIR)]).toEqual([["user", "result"], false]);
  expect(await run()).toEqual({ applied: false, reason: "unchanged" });
});

test("media of a result whose canvas is gone are given up", async () => {
  const { disk, error, store, projectId } = await failedRollback([MAIN, REPAIR]);
  // Deleted before the disk works again, so the write that settles the matter no longer has a
  // place for the result.
  store().deleteProjects([projectId]);
  disk.before = () => {};
  await vi.advanceTimersByTimeAsync(10_000);
  expect([await error.pendingMediaDisposition, store().projects]).toEqual(["discard", []]);
});
