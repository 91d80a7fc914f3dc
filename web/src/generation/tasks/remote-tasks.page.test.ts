/*
 * Drives remote media tasks from submission to stored result in a browser page, with the real
 * project store, adapters, desk and runner against a test service. room() sets up one node on one
 * canvas and a page of records, desk and runner that can be closed and opened again over the same
 * storage. A test tells the service what to answer, starts or retries a task, and polls the node
 * or its record until the expected state shows. Counting the POST requests afterwards proves that
 * nothing was submitted, and so billed, twice. The project store is shared by all tests, so
 * whatever they patch globally has to be put back.
 */
import { afterAll, afterEach, beforeAll, expect, inject, test, vi } from "vitest";
import { randomId } from "../../lib/ids.ts";
import { appState, pageStore } from "../../lib/storage/page-database.ts";
import { getImageBlob } from "../../project/media/image-store.ts";
import { getMediaBlob } from "../../project/media/media-store.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { AiConfig, ChannelModel, ModelCapability } from "../../types/ai-config.ts";
import type { CanvasNode, ImageItem } from "../../types/canvas.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import type { RemoteMediaAdapter } from "../adapters/contract.ts";
import { getMediaAdapter } from "../adapters/registry.ts";
import type { ChannelInput } from "../config/channels.ts";
import { type Clock, systemClock } from "../shared/clock.ts";
import { standInUser } from "../shared/stand-ins.ts";
import { useAiSourceStore } from "../sources/ai-source-store.ts";
import { retryNodeTask, stopNodeTasks } from "./controls.ts";
import { findNodeRemoteTask, remoteTaskErrorText } from "./node-task.ts";
import { RemoteMediaTaskRunner } from "./runner.ts";
import { type RemoteGenerationRequest, startGeneration } from "./start.ts";
import { storeTaskResult } from "./store-result.ts";
import { TaskDesk } from "./task-desk.ts";
import { createTaskStore } from "./task-store.ts";

/**
 * Also divides the delays of systemClock in the test of the slow film.
 */
const SPEED = 100;
const DAY = 24 * 60 * 60_000;

// The tests compare messages in English, so the language is set first. Both stores must have been
// read before room() creates a project.
beforeAll(async () => {
  setUiLanguage("en-US");
  vi.stubGlobal("__RUNTIME_CONFIG__", { "SERVICE_hiapi-catalog": inject("standIns") });
  vi.spyOn(console, "error").mockImplementation(() => {});
  await useAiSourceStore.getState().hydrate();
  await vi.waitUntil(() => useProjectStore.getState().hydrated);
});
afterAll(() => {
  setUiLanguage("zh-CN");
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** Real time, only faster; it can jump too. */
class FastClock implements Clock {
  /**
   * One real second moves now() by about 101 seconds: 100 from the factor and one from Date.now()
   * itself. A timer of 15,000 ms fires after some 150 ms, when now() has moved about 15,150 ms, so
   * a deadline set for the same moment has passed by then.
   */
  #start = performance.now();
  #skipped = 0;
  now = () => Date.now() + (performance.now() - this.#start) * SPEED + this.#skipped;
  /**
   * Moves now() alone. Timers that are already set keep their real delay, so a skipped deadline is
   * noticed at the next look at the clock.
   */
  skip(ms: number) {
    this.#skipped += ms;
  }
  after(ms: number, action: () => void) {
    const timer = setTimeout(action, ms / SPEED);
    return () => clearTimeout(timer);
  }
}

/**
 * An empty place for a picture, in the state from which a task fills it or marks it as failed.
 */
const item = (id: string): ImageItem => ({
  ...{ id, status: "loading", content: "", naturalWidth: 0, naturalHeight: 0, bytes: 0, mimeType: "" },
});

type Model = Partial<ChannelModel> & { name: string; capability: ModelCapability };
/**
 * How to close the pages that are still open. Both afterEach and restart() empty the list with
 * splice(0), so no page is closed twice and none goes on asking during the next test.
 */
const ends: (() => void)[] = [];
afterEach(() => {
  for (const end of ends.splice(0)) end();
});

/** A node of a kept canvas, and a page that follows its tasks and can be started anew. */
function room(key: string, model: Model, channel: ChannelInput = {}, pictures: string[] = []) {
  const user = standInUser(key, channel);
  // Made outside open(), so that the pages of a room share it and skipped time still counts after
  // a restart.
  const clock = new FastClock();
  const place = useProjectStore.getState().createProject(key);
  const { canvasId } = place;
  const nodeId = randomId();
  const metadata = pictures.length > 0 ? { images: pictures.map(item) } : {};
  const frame = { title: "", position: { x: 0, y: 0 }, width: 1, height: 1 };
  const fresh: CanvasNode = { id: nodeId, type: model.capability, ...frame, metadata };
  useProjectStore.getState().updateCanvas(place.projectId, canvasId, { nodes: [fresh] });
  // Pages get a function that reads this variable, so change() reaches a task that is already
  // running.
  let config: AiConfig = user.config(model);

  // Each page gets its own record store over the same appState. What a new page knows of older
  // tasks therefore comes from storage and not from the memory of the page before.
  const open = () => {
    const life = new AbortController();
    const records = createTaskStore(appState, clock.now);
    const services = { clock, records, projects: useProjectStore, getAdapter: getMediaAdapter, isOffline: () => false };
    // Nobody tells the free space here. RoomForResult.wasTooLittle() takes undefined for 0, so an
    // error for lack of room counts as a full disk. more() takes it for enough, so it ends after a
    // single pause of 5,000 ms, which is 50 ms in real time.
    const room = { freeSpace: async () => undefined, tellOfNoRoom: () => {}, forgetNoRoom: () => {} };
    const own = { config: () => config, storeResult: storeTaskResult, ...room };
    const desk = new TaskDesk({ ...services, ...own }, life.signal);
    const runner = new RemoteMediaTaskRunner(desk);
    // The signal is aborted before the runner is disposed, so that work still in flight on the
    // desk learns that its page is gone.
    ends.push(() => {
      life.abort();
      runner.dispose();
    });
    return { desk, runner, records };
  };
  // The runner of the first page isn't started, but woken for each task by start(). Only restart()
  // calls runner.start(), which has to find the tasks by itself.
  let page = open();
  // Looked up anew each time, because updates replace the node. The cast hides that there is none
  // while the node is deleted; the test that deletes it looks at record() meanwhile.
  const node = () => useProjectStore.getState().findCanvas(canvasId)?.canvas.nodes[0] as CanvasNode;
  const shown = () => findNodeRemoteTask(node());
  return {
    ...{ user, clock, place, node, shown },
    // A function, since restart() replaces the page and a copied value would go on pointing to the
    // closed one.
    page: () => page,
    // The first task of the canvas. It can differ from shown() for a moment, as the record and the
    // node are written separately.
    record: () => page.records.getState().tasks.find(({ target }) => target.canvasId === canvasId),
    text: () => remoteTaskErrorText(shown(), node().metadata.errorDetails),
    change: (change: (config: AiConfig) => AiConfig) => {
      config = change(config);
    },
    async start(given: Partial<RemoteGenerationRequest> = {}) {
      // The cast only satisfies the request type. At run time the capability is that of the model,
      // and is "image" in the picture tests.
      const { capability } = model as Model & { capability: "video" };
      // Without pictures the spread adds nothing, and the task belongs to the node itself. What is
      // given to start() comes last and can replace the target, as the test of the stop does for
      // its second and third picture.
      const target = { ...place, nodeId, ...(pictures[0] && { itemId: pictures[0] }) };
      const task = await startGeneration(page.desk, { config, capability, target, prompt: "a cat", ...given });
      // The same order as in startRemoteGeneration(): the runner is woken once the submission has
      // been settled.
      page.runner.wake(task.id);
      return task;
    },
    /** As after a crash: nothing that runs comes to its end. */
    async restart() {
      // Closes the pages of all rooms of the test, not just this one. The records must be read
      // before the runner starts, or it would find nothing to follow; RemoteTaskLifecycle keeps
      // the same order.
      for (const end of ends.splice(0)) end();
      page = open();
      await page.records.getState().flush();
      await page.runner.start();
    },
    // Polls what the node shows, by default for one second. A state that comes and goes between
    // two looks is missed, so tests make passing states last.
    ended: (status: string) => vi.waitFor(() => expect(shown()?.status).toBe(status)),
    retry: () => retryNodeTask(page, node(), canvasId),
    stop: () => stopNodeTasks(page, canvasId, nodeId),
    async sent(method: string) {
      return (await user.requests()).filter((request) => request.method === method);
    },
  };
}

const FILM: Model = { name: "sora-2", capability: "video" };
const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///ywAAAAAAQABAAACAUwAOw==";

test("a film is asked for once, followed through a restart, and kept", async () => {
  const one = room("film", FILM);
  await one.user.setTasks("running");
  const { remoteTaskId } = await one.start();
  // More than one GET shows that the task is really being followed before the page is closed.
  await vi.waitFor(async () => expect((await one.sent("GET")).length).toBeGreaterThan(1), { timeout: 15_000 });
  expect(one.shown()).toMatchObject({ status: "pending", phase: "running" });
  await one.restart();
  await one.user.setTasks("done");
  await one.ended("succeeded");
  // The new page has gone on with the recorded task id instead of submitting again.
  expect(await one.sent("POST")).toHaveLength(1);
  const paths = new Set((await one.sent("GET")).map(({ path }) => path));
  // A Set keeps the order of first appearance, so this also proves that the state was asked for
  // before the file.
  expect([...paths]).toEqual([`/v1/videos/${remoteTaskId}`, `/v1/videos/${remoteTaskId}/content`]);
  const { storageKey = "", status } = one.node().metadata;
  expect(status).toBe("success");
  expect((await getMediaBlob(storageKey))?.type).toBe("video/mp4");
});

test("a service that takes one picture is handed the first alone", async () => {
  const one = room("one picture", { name: "hailuo-2.3", capability: "video" }, { provider: "minimax-global" });
  // A spy without an implementation of its own calls through, so the request is still sent and
  // only its input is noted.
  const submit = vi.spyOn(getMediaAdapter("minimax.video") as RemoteMediaAdapter, "submit");
  const frame = { name: "frame.gif", type: "image/gif", dataUrl: PIXEL };
  await one.start({ references: ["first", "last"].map((id) => ({ ...frame, id })) });
  expect(submit.mock.lastCall?.[0].images).toHaveLength(1);
});

test("a sign-in page in place of a film is waited out, wherever it stands", async () => {
  const one = room("hotel", FILM);
  const signIn = { headers: { "content-type": "text/html" }, body: "<!doctype html><p>Sign in</p>" };
  await one.user.setTasks("running");
  const { remoteTaskId: id } = await one.start();
  // Prepared answers are used up in order. The task is called complete once, and the next four
  // requests get the sign-in page, whether they ask for the state or for the file.
  await one.user.answerNext({ body: { id, status: "completed" } });
  // Each is waited out a little longer, so that there is time to see it.
  for (let looks = 0; looks < 4; looks += 1) await one.user.answerNext(signIn);
  await one.ended("waiting_network");
  await one.user.setTasks("done");
  await one.ended("succeeded");
  expect(await one.sent("POST")).toHaveLength(1);
});

test("a film that is done before its file is there arrives by itself", async () => {
  const one = room("early", FILM);
  await one.user.setTasks("running");
  const { remoteTaskId: id } = await one.start();
  await one.user.answerNext({ body: { id, status: "completed" } });
  await one.user.answerNext({ status: 404, body: { error: { message: "no such file" } } });
  const content = async () => (await one.sent("GET")).filter(({ path }) => path.endsWith("/content"));
  // Waits until the 404 has been used up. Only then is the film made available, so it can't have
  // arrived at the first attempt.
  await vi.waitFor(async () => expect(await content()).toHaveLength(1));
  await one.user.setTasks("done");
  await one.ended("succeeded");
});

test("a film whose file is gone when it is fetched once more can be made anew", async () => {
  const one = room("gone", FILM);
  const gone = { status: 410, body: { error: { message: "no such file" } } };
  await one.user.setTasks("running");
  const { remoteTaskId: id } = await one.start();
  // The browser keeps a 410, and would answer by itself from then on.
  await one.user.answerNext({ ...gone, status: 404 });
  // This failure comes from asking for the state, before any file was fetched, so a retry may
  // still go on with the same task.
  await one.ended("failed");
  // What was still being made when it was asked for again is fetched for the first time.
  for (const states of [["running", "completed"], ["completed"]]) {
    // The first round goes through "running", so its 410 meets a file that was never fetched
    // before, and hasNoResult stays false. The second finds the film complete at once, and the
    // same 410 is final: hasNoResult becomes true.
    for (const status of states) await one.user.answerNext({ body: { id, status } });
    await one.user.answerNext(gone);
    expect(await one.retry()).toBe(true);
    const hasNoResult = states.length === 1;
    // The record is awaited before the node. In the second round the node may still show the
    // failure of the first, while the changed flag belongs to the new one.
    await vi.waitFor(() => expect(one.record()).toMatchObject({ status: "failed", hasNoResult }));
    await one.ended("failed");
  }
  // False means that the old task can't go on and a new generation is needed.
  expect(await one.retry()).toBe(false);
});

test("a film that arrives on a full disk waits there until there is room", async () => {
  const one = room("full disk", FILM);
  const fail = () => {
    throw new DOMException("Encountered full disk", "UnknownError");
  };
  // Taken before the spy is set, so that writes to other stores still get through. The task's own
  // record has to be kept while the film can't be.
  const { put } = IDBObjectStore.prototype;
  const full = [
    vi.spyOn(IDBObjectStore.prototype, "delete").mockImplementation(fail),
    vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(function (this: IDBObjectStore, ...given) {
      return this.name === "media_files" ? fail() : put.apply(this, given);
    }),
  ];
  try {
    await one.user.setTasks("done");
    await one.start();
    await vi.waitFor(() => expect(one.shown()).toMatchObject({ status: "pending", phase: "saving" }));
  } finally {
    // The prototype is shared by the whole page; left patched, it would make later tests fail to
    // store their films.
    for (const spy of full) spy.mockRestore();
  }
  await one.ended("succeeded");
  const content = (await one.sent("GET")).filter(({ path }) => path.endsWith("/content"));
  // A single download: the film was held while it waited for room, not fetched again for another
  // attempt.
  expect(content).toHaveLength(1);
});

test("a film that no page may read is shown from its address, as soon as anybody looks", async () => {
  // Hidden before the task starts, so that the page isn't seen at any moment until the test says
  // so.
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  const one = room("closed", FILM);
  await one.user.setTasks("running");
  const { remoteTaskId } = await one.start();
  const film = `${inject("standIns")}/closed/media/film.mp4?of=bay`;
  await one.user.answerNext({ body: { id: remoteTaskId, status: "completed", video_url: film } });
  await expect.poll(() => one.record()?.phase).toBe("downloading");
  // One real second is about 100 seconds for the task, long enough for it to give up if being
  // hidden counted as a failure.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(one.record()?.status).toBe("pending");
  hidden.mockRestore();
  // Restoring the getter fires no event, so the page has to be told that it is visible again.
  document.dispatchEvent(new Event("visibilitychange"));
  await one.ended("succeeded");
  // The content is the address itself, and the duration shows that the film could be opened from
  // there.
  expect(one.node().metadata).toMatchObject({ status: "success", content: film, durationMs: 3000 });
});

test("a film whose address holds the user's key is shown and kept nowhere, and can be fetched again", async () => {
  const key = "key-of-the-user";
  const one = room(key, { name: "veo-3.1", capability: "video" }, { apiFormat: "gemini" });
  await one.user.setTasks("running");
  await one.start();
  const uri = `${inject("standIns")}/closed/media/film.mp4?alt=media`;
  const response = { generateVideoResponse: { generatedSamples: [{ video: { uri } }] } };
  const finish = () => one.user.answerNext({ body: { done: true, response } });
  await finish();
  await one.ended("failed");
  expect(one.text()).toBe("Failed to download video");
  // Prepared before the retry, because the service itself still calls the task running. The failed
  // task asks nothing meanwhile, so the answer can't be used up too early.
  await finish();
  expect(await one.retry()).toBe(true);
  await one.ended("failed");
  expect(await one.sent("POST")).toHaveLength(1);
  // Searches the node and the record as a whole, so that the key would be found in an address, an
  // error text or any other field.
  expect(JSON.stringify([one.node(), one.record()])).not.toContain(key);
});

test("a film that its service has failed isn't asked for again: only another one can help", async () => {
  const one = room("refused", FILM);
  await one.start({ prompt: "a cat [fail]" });
  await one.ended("failed");
  expect(one.text()).toBe("the film failed");
  // Here the service itself has said that the film failed. Asking again would give the same
  // answer, so the first retry is refused already.
  expect(await one.retry()).toBe(false);

  const other = room("forgotten", FILM);
  const unknown = { status: 404, body: { error: { message: "no such film" } } };
  await other.user.setTasks("running");
  await other.start();
  await other.user.answerNext(unknown);
  await other.ended("failed");
  await other.user.answerNext(unknown);
  // One 404 may be a passing fault, so the first retry is allowed. The second 404 sets
  // hasNoResult, and from then on retry() answers false.
  expect(await other.retry()).toBe(true);
  await vi.waitFor(() => expect(other.record()).toMatchObject({ status: "failed", hasNoResult: true }));
  await other.ended("failed");
  expect(await other.retry()).toBe(false);
  expect(await other.sent("POST")).toHaveLength(1);
});

test("a page that dies while it submits never submits again", async () => {
  const one = room("killed", FILM);
  await one.user.answerNext({ lost: "silent" });
  // Not awaited, since the submission gets no answer and awaiting it would hold up the test.
  void one.start();
  await vi.waitFor(async () => expect(await one.sent("POST")).toHaveLength(1));
  await one.restart();
  await one.ended("submission_unknown");
  expect(one.text()).toMatch(/^Submission result unknown; check with the provider\./);
  // It throws instead of answering false, because false would invite a new generation while the
  // first may be running and billed.
  await expect(one.retry()).rejects.toThrow("Submission result unknown; check with the provider");
  expect(await one.sent("POST")).toHaveLength(1);
});

test("a task waits for its key, and a film of days ago is fetched without another submission", async () => {
  const one = room("key", FILM);
  await one.user.setTasks("running");
  await one.start();
  const withKey = (apiKey: string) =>
    one.change((config) => ({ ...config, channels: config.channels.map((channel) => ({ ...channel, apiKey })) }));
  withKey("");
  // A missing key makes the task wait rather than fail, and it goes on by itself once there is
  // one.
  await one.ended("waiting_configuration");
  withKey("key");
  await one.ended("pending");

  // Three days pass between two pages, so the new one finds the task past its time. That ends the
  // waiting, not the task at the service: the retry fetches the film under the same id.
  one.clock.skip(3 * DAY);
  await one.restart();
  await one.ended("timed_out");
  expect(one.text()).toBe("Timed out waiting for the result. The remote task may still be running");
  await one.user.setTasks("done");
  expect(await one.retry()).toBe(true);
  await one.ended("succeeded");
  expect(await one.sent("POST")).toHaveLength(1);
});

test("the result of a deleted node is stored nowhere, and fetched when the node comes back", async () => {
  const one = room("deleted", FILM);
  await one.user.setTasks("running");
  await one.start();
  // Compared as a whole later, to show that no file without an owner is left behind.
  const before = await pageStore("media_files").keys();
  const { projectId, canvasId } = one.place;
  const deleted = one.node();
  useProjectStore.getState().updateCanvas(projectId, canvasId, { nodes: [] });
  await one.user.setTasks("done");
  await vi.waitFor(() => expect(one.record()?.status).toBe("interrupted"));
  expect(await pageStore("media_files").keys()).toEqual(before);

  // The same node object returns with the task noted in it, which is what lets repair() join the
  // two again.
  useProjectStore.getState().updateCanvas(projectId, canvasId, { nodes: [deleted] });
  // Called by hand, as nothing watches the projects here. In the program followRemoteTasks() does
  // it one second after they change.
  await one.page().runner.repair();
  await one.ended("succeeded");
  expect(await one.sent("POST")).toHaveLength(1);
});

test("on the desktop a film becomes a file of its project, or stays in the page when its folder is full", async () => {
  const one = room("desktop", FILM);
  const other = room("full", FILM);
  await one.user.setTasks("running");
  await one.start();
  const before = await pageStore("media_files").keys();
  const record = { backend: "project-file", assetId: "film", projectId: "p", relativePath: "film.mp4", revision: 1 };
  let isFull = false;
  // Reads isFull at each call, so the same function first keeps the film of one room and then
  // refuses that of the other.
  const write = vi.fn(async ({ mimeType, bytes }: { mimeType: string; bytes: Uint8Array }) => {
    if (isFull) return { ok: false, error: "no space left" };
    return { ok: true, value: { ref: record, record: { ...record, mimeType, bytes: bytes.length } } };
  });
  const agent = { ensureProjectWorkspace: async () => ({ ok: true, path: "/projects/p" }) };
  vi.stubGlobal("lumavane", { agent, projectAssets: { write, onChanged: () => () => {} } });
  const { transactCanvasNodes } = useProjectStore.getState();
  const busy = vi.fn(transactCanvasNodes);
  // The first call calls write again, and this inner call gets the usual implementation. By then
  // the next attempt to write the node is set to fail.
  write.mockImplementationOnce((input) => {
    // The node of the first file can be written only at the second attempt.
    busy.mockRejectedValueOnce(new Error("busy"));
    return write(input);
  });
  useProjectStore.setState({ transactCanvasNodes: busy });
  try {
    await one.user.setTasks("done");
    await one.ended("succeeded");
    // The two calls are the outer one and the one inside it. Had the failed node update led to a
    // second file, there would be three.
    expect(write).toHaveBeenCalledTimes(2);
    isFull = true;
    await other.start();
    await other.ended("succeeded");
  } finally {
    useProjectStore.setState({ transactCanvasNodes });
    vi.stubGlobal("lumavane", undefined);
  }
  const { storageKey = "" } = other.node().metadata;
  expect((await getMediaBlob(storageKey))?.type).toBe("video/mp4");
  const { canvasId } = one.place;
  const source = { type: "generated", canvasId, nodeId: one.node().id };
  expect(write.mock.calls[0]).toMatchObject([{ workspacePath: "/projects/p", mimeType: "video/mp4", source }]);
  expect(one.node().metadata).toMatchObject({ status: "success", assetRef: record });
  expect(one.node().metadata.storageKey).toBeUndefined();
  // Only the film of the full folder was added to the page's own storage; the other has its file
  // in the project and no second copy.
  expect(await pageStore("media_files").keys()).toEqual([...before, storageKey].sort());
});

const PICTURE: Model = { name: "nano-banana-2", capability: "image" };

test("a service that knows its requests by a key gets the same one until it has answered", async () => {
  const one = room("again", PICTURE, { provider: "hiapi" }, ["a"]);
  // Four answers are lost and the fifth request is answered, which makes the five POST requests
  // counted below.
  for (let lost = 0; lost < 4; lost += 1) await one.user.answerNext({ lost: "cut" });
  await one.start();
  expect(one.text()).toMatch(/Click retry result to safely resubmit \(no duplicate billing\)$/);
  expect(await one.retry()).toBe(true);
  await one.ended("succeeded");
  const sent = await one.sent("POST");
  expect(sent).toHaveLength(5);
  // Key and body are compared together: one distinct pair among five requests means that each
  // repeat was the same request to the service.
  expect(new Set(sent.map(({ headers, body }) => JSON.stringify([headers["idempotency-key"], body]))).size).toBe(1);
  expect(await getImageBlob(one.node().metadata.images?.[0]?.storageKey ?? "")).toBeInstanceOf(Blob);
});

test("a picture that isn't found at its address at first arrives all the same", async () => {
  const one = room("missing", { name: "glm-image", capability: "image" }, { provider: "zhipu" }, ["a"]);
  const { fetch } = window;
  let looks = 0;
  const spy = vi.spyOn(window, "fetch").mockImplementation(async (input, init) => {
    if (!String(input).endsWith("/media/picture.png?of=a%20mist")) return fetch(input, init);
    looks += 1;
    // Only the first look at the picture is answered here; the second goes to the service and
    // finds it.
    return looks === 1 ? new Response("", { status: 404 }) : fetch(input, init);
  });
  await one.user.setTasks("done");
  await one.start({ prompt: "a mist" });
  // Has its own limit of five seconds, as ended() takes none and stops after one.
  await vi.waitFor(() => expect(one.shown()?.status).toBe("succeeded"), { timeout: 5_000 });
  spy.mockRestore();
  expect(looks).toBe(2);
  expect(await one.sent("POST")).toHaveLength(1);
});

test("a film that was asked for again while it was made has all the time of a fresh one to appear", async () => {
  const one = room("slow", { name: "cogvideox-3", capability: "video" }, { provider: "zhipu" });
  await one.user.setTasks("running");
  await one.start();
  one.clock.skip(DAY);
  await one.ended("timed_out");
  expect(await one.retry()).toBe(true);
  // Waits until the retried task has been seen running, since that is what gives it the time of a
  // fresh one.
  await expect.poll(() => one.record()?.phase).toBe("running");
  // The original is taken out before the spy replaces it; calling systemClock.after inside the spy
  // would call the spy again without end.
  const { after } = systemClock;
  const faster = vi.spyOn(systemClock, "after").mockImplementation((ms, action) => after(ms / SPEED, action));
  const { fetch } = window;
  let looks = 0;
  const spy = vi.spyOn(window, "fetch").mockImplementation(async (...input) => {
    if (!String(input[0]).includes("/media/film.mp4")) return fetch(...input);
    looks += 1;
    // Eight looks find nothing and the ninth gets the film, so a task that gave up early would
    // fail here.
    return looks < 9 ? new Response("", { status: 404 }) : fetch(...input);
  });
  await one.user.setTasks("done");
  await one.ended("succeeded");
  spy.mockRestore();
  faster.mockRestore();
});

test("a film that its service calls no more than a file is one all the same", async () => {
  const one = room("file", FILM);
  const film = await fetch(`${one.user.url}/media/film.mp4`);
  const mimeType = "application/octet-stream";
  const source = new Blob([await film.arrayBuffer()], { type: mimeType });
  const query = vi.spyOn(getMediaAdapter("openai.video") as RemoteMediaAdapter, "query");
  // Applies to one query, which is enough as it brings the result itself. Both the blob and the
  // answer carry the vague type, so "video/mp4" below must come from the film's content.
  query.mockResolvedValueOnce({ status: "succeeded", result: { kind: "video", source, mimeType } });
  await one.start();
  await one.ended("succeeded");
  query.mockRestore();
  expect(one.node().metadata).toMatchObject({ mimeType: "video/mp4", durationMs: 3000 });
});

test("a stop keeps the pictures that are there and ends the others", async () => {
  const one = room("stop", PICTURE, { provider: "hiapi" }, ["a", "b", "c"]);
  await one.start();
  await one.ended("succeeded");
  await one.user.setTasks("running");
  const nodeId = one.node().id;
  // Both run at once on the same node, and differ only by the picture that they fill.
  await Promise.all(["b", "c"].map((itemId) => one.start({ target: { ...one.place, nodeId, itemId } })));
  expect(await one.stop()).toHaveLength(2);
  await one.user.setTasks("done");
  // Some 30 seconds for the task, in which a result that arrived after the stop would show.
  await new Promise((resolve) => setTimeout(resolve, 300));
  const { images = [], status } = one.node().metadata;
  expect(images.map((picture) => picture.remoteTask?.status)).toEqual(["succeeded", "interrupted", "interrupted"]);
  // One finished picture is enough for the node to count as a success, though the stopped ones are
  // marked as errors.
  expect([status, images.map((picture) => picture.status)]).toEqual(["success", ["success", "error", "error"]]);
});

test("a task of the user's own scripts goes on with the script that it was started with", async () => {
  const film = 'return { status: "succeeded", result: baseUrl + "/media/film.mp4" }';
  const remoteTask = { submitScript: 'return { taskId: "t" }', queryScript: film, timeoutMinutes: 10 };
  const one = room("script", { name: "own", capability: "video", executionMode: "remote_task", remoteTask });
  // Without a runner the task is submitted and recorded, but not yet queried, so the film can't
  // arrive before the script is changed.
  one.page().runner.dispose();
  await one.start();
  // This script returns no usable state. Success after the restart therefore shows that the script
  // kept with the task was run, not the one in the settings.
  const edited = { ...remoteTask, queryScript: "return 1" };
  one.change((config) => ({
    ...config,
    channels: config.channels.map((channel) => ({
      ...channel,
      models: channel.models.map((model) => ({ ...model, remoteTask: edited })),
    })),
  }));
  await one.restart();
  await one.ended("succeeded");
});
