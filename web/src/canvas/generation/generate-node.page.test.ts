import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { standInUser } from "../../generation/shared/stand-ins.ts";
import { useAiSourceStore } from "../../generation/sources/ai-source-store.ts";
import { followRemoteTasks } from "../../generation/tasks/remote-tasks.ts";
import { deleteStoredImages } from "../../project/media/image-store.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { ModelCapability } from "../../types/ai-config.ts";
import type { CanvasNode, NodeMetadata } from "../../types/canvas.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { canvasHost } from "../open/canvas-host.ts";
import { openSession } from "../open/canvas-session.ts";
import { generateFromNode, type StartedRun } from "./generate-node.ts";
import { retryNodeGeneration } from "./retry-node.ts";

const before = useAiConfigStore.getState().config;
beforeAll(async () => {
  setUiLanguage("en-US");
  await useAiSourceStore.getState().hydrate();
  await vi.waitUntil(() => useProjectStore.getState().hydrated);
});
afterEach(() => useAiConfigStore.setState({ config: before }));
afterAll(() => setUiLanguage("zh-CN"));

/**
 * The capability is the key here and also the type of the node that userAt creates.
 */
const MODELS = { image: "gpt-image-2", video: "sora-2", text: "gpt-5.5", audio: "gpt-4o-mini-tts" };

/** A user with one model, on a kept canvas with one node. */
function userAt(key: string, capability: ModelCapability, metadata?: NodeMetadata) {
  const user = standInUser(key);
  const name = MODELS[capability];
  const model = `a::${name}`;
  // The name of the setting is built from the capability: "image" sets imageModel to
  // "a::gpt-image-2". One picture per run keeps the counts of requests below plain.
  const config = user.config({ name, capability }, { [`${capability}Model`]: model, canvasImageCount: "1" });
  useAiConfigStore.setState({ config });
  const { projectId, canvasId } = useProjectStore.getState().createProject(key);
  const node = createCanvasNode(capability, { x: 0, y: 0 }, metadata);
  useProjectStore.getState().updateCanvas(projectId, canvasId, { nodes: [node] });
  // Can be called again after closing: each call opens a new session on the same canvas, with a
  // host of its own.
  const open = () => {
    const session = openSession(projectId, canvasId);
    if (!session) throw new Error("the canvas is gone");
    return { ...session, host: canvasHost(canvasId) };
  };
  // Reads the project store rather than the session, so it shows what is kept whether or not the
  // canvas is open.
  const kept = (): CanvasNode[] => useProjectStore.getState().findCanvas(canvasId)?.canvas.nodes ?? [];
  return { user, nodeId: node.id, open, kept };
}

test("a picture arrives although its canvas was closed, and is there when it is opened again", async () => {
  const { user, nodeId, open, kept } = userAt("closed-canvas", "image");
  const first = open();
  let run: Promise<void> | undefined;
  // Waits only until the run has started. The promise of the run itself is kept aside, so that the
  // canvas can be closed while the picture is still being made.
  await new Promise<StartedRun>((onStarted) => {
    run = generateFromNode(first.host, nodeId, "image", "a cat", { onStarted });
  });
  first.close();
  const again = open();
  expect(again.host.getNodes()[0]?.metadata.status).toBe("loading");
  // The run was started through the first host, yet the second must know of it, or the node would
  // look loading with nothing behind it.
  expect(again.host.aborts.isRunning(nodeId)).toBe(true);
  await run;
  expect(await user.requests()).toHaveLength(1);
  expect(again.host.getNodes()[0]?.metadata).toMatchObject({
    status: "success",
    content: expect.stringMatching(/^blob:/),
  });
  // The content is a blob URL, which ends with the page; the storage key is what lets the picture
  // be found again later.
  expect(kept()[0]?.metadata.storageKey).toMatch(/^image:/);
  again.close();
});

test("a picture that arrives while its node is deleted comes back with the node", async () => {
  const { user, nodeId, open } = userAt("deleted-node", "image");
  const { host, canvas, close } = open();
  const run = generateFromNode(host, nodeId, "image", "a cat", {
    // The deletion is a step of the history, taken while the request is under way, so undo can
    // bring the node back.
    onStarted: () => canvas.history.step(() => canvas.board.edit({ nodes: [] })),
  });
  await run;
  // A further step after the picture has arrived. The first undo takes back this one, the second
  // the deletion, and the node must return with the picture it did not have when it was deleted.
  canvas.history.step(() => canvas.board.edit({ showImageInfo: true }));
  expect(host.getNodes()).toEqual([]);
  canvas.history.undo();
  canvas.history.undo();
  const { status, images, content } = host.getNodes()[0]?.metadata ?? {};
  expect([status, images?.length, content]).toEqual(["success", 1, expect.stringMatching(/^blob:/)]);
  expect(await user.requests()).toHaveLength(1);
  close();
});

test("an edit is repeated with the pictures it was made from, or says that one is gone", async () => {
  const { user, nodeId, open } = userAt("edit-again", "image");
  const { host, close } = open();
  await generateFromNode(host, nodeId, "image", "a cat");
  await user.answerNext({ status: 500, body: { error: { message: "busy" } } });
  // The node has a picture by now, so this makes an edit of it in a second node, and the refusal
  // ordered above falls on that edit.
  await generateFromNode(host, nodeId, "image", "with a hat");
  const edited = () => host.getNodes()[1];
  const id = edited()?.id ?? "";
  expect(edited()?.metadata.images).toMatchObject([{ status: "error", errorDetails: "busy" }]);
  // With the lines gone, the retry cannot find its source through the canvas and must use what the
  // result itself remembers.
  host.setConnections(() => []);

  await retryNodeGeneration(host, id);
  expect(edited()?.metadata).toMatchObject({ status: "success", content: expect.stringMatching(/^blob:/) });
  const sent = (await user.requests()).map(({ path }) => path);
  // The retry goes to the address for edits again. Had it lost its source, it could only have
  // asked for a new picture from words.
  expect(sent).toEqual(["/v1/images/generations", "/v1/images/edits", "/v1/images/edits"]);

  await deleteStoredImages([host.getNodes()[0]?.metadata.storageKey ?? ""]);
  const content = edited()?.metadata.content;
  await retryNodeGeneration(host, id);
  // The failed retry is noted on the entry in the list of images, while the node goes on showing
  // the picture it had.
  expect(edited()?.metadata).toMatchObject({ status: "success", content });
  expect(edited()?.metadata.images).toMatchObject([
    { errorDetails: "The reference image is missing, so retry cannot continue" },
  ]);
  // Still three: the missing picture is noticed before anything is sent.
  expect(await user.requests()).toHaveLength(3);
  close();
});

test("whoever writes about a drawing gets a picture that models can read", async () => {
  const { user, nodeId, open } = userAt("drawn-reference", "text");
  const { host, close } = open();
  const content = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg"/>')}`;
  const drawing = createCanvasNode("image", { x: 0, y: 0 }, { content, status: "success" });
  host.setNodes((nodes) => [...nodes, drawing]);
  // The line makes the drawing an input of the text node; without it the question would go out
  // alone.
  host.setConnections(() => [{ id: "line", fromNodeId: drawing.id, toNodeId: nodeId }]);
  await generateFromNode(host, nodeId, "text", "What is it?");
  // The drawing is an SVG, yet the request must hold a JPEG, so it was converted on the way.
  expect(JSON.stringify(await user.requests())).toContain("data:image/jpeg;base64,");
  close();
});

test("a film that takes its time comes into the open canvas", async () => {
  const { user, nodeId, open } = userAt("long-film", "video");
  await user.setTasks("done");
  // Has to run before the film is ordered and until it has arrived: the test expects the result of
  // the remote task to reach the node by way of this follower.
  const stop = followRemoteTasks();
  const { host, close } = open();
  const started: StartedRun[] = [];
  await generateFromNode(host, nodeId, "video", "a cat runs", { onStarted: (run) => void started.push(run) });
  expect(started).toMatchObject([{ nodeId, taskIds: [expect.any(String)] }]);
  // The call above may return while the film is still on its way, so the node is polled, for ten
  // seconds at most.
  await vi.waitFor(() => expect(host.getNodes()[0]?.metadata.status).toBe("success"), { timeout: 10_000 });
  expect(host.getNodes()[0]?.metadata).toMatchObject({ prompt: "a cat runs", mimeType: "video/mp4" });
  close();
  stop();
});
