/*
 * Drives the bridge between a played agent and real canvases, with the page's own stores and
 * canvas host underneath. A test changes nodes, sessions or tasks, lets the bridge run, and then
 * reads the calls that the agent recorded, in their order. Canvas changes are sent as differences
 * from what was told before, so the order of the steps within a test matters. The stores are
 * shared by the whole page and are emptied after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { writeText } from "../../canvas/open/actions/change-node.ts";
import { canvasHost } from "../../canvas/open/canvas-host.ts";
import { openSession } from "../../canvas/open/canvas-session.ts";
import { NODE_GONE } from "../../generation/tasks/record.ts";
import { useRemoteTaskStore } from "../../generation/tasks/task-store.ts";
import type { AgentCanvasChange } from "../../lib/desktop/agent-canvas.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import { sendFiles } from "../controller/send-files.ts";
import { PlayedAgent, sessionOf } from "../played-agent.ts";
import { useAgentSessionsStore } from "../state/sessions-store.ts";
import { createCanvasBridge } from "./bridge.ts";

/**
 * The fixed id replaces the generated one, so that expectations can name the node.
 */
const node = (id: string, metadata = {}) => ({ ...createCanvasNode("text", { x: 0, y: 0 }, metadata), id });
let canvasId = "";
let agent: PlayedAgent;
beforeEach(async () => {
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  canvasId = useProjectStore.getState().createProject("p").canvasId;
  agent = new PlayedAgent();
  // This is what the agent lists, not what the sessions store holds. A test that leaves the store
  // empty makes the bridge ask for the list before it finds the canvas of "s".
  agent.sessions = [sessionOf("s", canvasId)];
});
// Emptying the sessions also ends a loop that a test left running: follow() goes on for as long as
// some canvas is busy.
afterEach(() => {
  useAgentSessionsStore.setState({ sessions: [] });
  useRemoteTaskStore.setState({ tasks: [] });
  useProjectStore.setState({ projects: [] });
  useScriptEntityStore.setState({ entities: [] });
});

/**
 * The first argument of each call says which canvas it is, the second what changed there.
 */
const changes = () => agent.argumentsOf("changeCanvasSnapshot").map(([, change]) => change as AgentCanvasChange);
const lists = (name: "setProjects" | "setGenerationStatus") => agent.argumentsOf(name).map(([list]) => list);

test("a canvas is told in pieces once, and then what changed", async () => {
  const bridge = createCanvasBridge(agent.bridge);
  // The prompt begins like a data address but is plain text. It has to arrive whole, while the
  // real address is cut after its type.
  const picture = node("n0", { content: `data:image/png;base64,${"A".repeat(99)}`, prompt: "data: what we know" });
  const nodes = [picture, ...Array.from({ length: 249 }, (_, index) => node(`n${index + 1}`))];
  canvasHost(canvasId).setNodes(() => nodes);
  await bridge.tellCanvas(canvasId);
  // 250 nodes go in pieces of at most 100: 250 leaves 150, then 50, which is the last piece. Only
  // the first says that the canvas is new, and all but the last say that more follows.
  expect(changes().map((change) => [change.isNew, change.isUnfinished, change.nodes?.changed.length])).toEqual([
    [true, true, 100],
    [undefined, true, 100],
    [undefined, undefined, 50],
  ]);
  expect(changes()[0]?.nodes?.changed[0]?.metadata).toMatchObject({
    content: "data:image/png;",
    prompt: "data: what we know",
  });
  // The order of all nodes comes with the last piece, when the host has every node that it names.
  expect(changes()[2]?.nodes?.ids).toHaveLength(250);

  await bridge.tellCanvas(canvasId);
  expect(changes()).toHaveLength(3);
  // Nodes are compared by identity, so a change has to be a new object. The other 249 stay the
  // same objects and aren't sent again, and as the order holds, no ids are sent either.
  canvasHost(canvasId).setNodes((now) => now.map((one) => (one.id === "n7" ? { ...one, title: "new" } : one)));
  await bridge.tellCanvas(canvasId);
  expect(changes().slice(3)).toMatchObject([{ nodes: { changed: [{ id: "n7", title: "new" }] } }]);
  expect(changes()[3]?.nodes).not.toHaveProperty("ids");

  // A host that has forgotten what it was told hears all of it again.
  agent.answer("changeCanvasSnapshot", async () => {
    // The first call swaps in the lasting answer before it returns false, so exactly one change is
    // refused.
    agent.answer("changeCanvasSnapshot", async () => true);
    return false;
  });
  // Taking nodes away changes no record: only the shorter list of ids tells the host of it. That
  // is refused, so the same canvas follows as a new one.
  canvasHost(canvasId).setNodes((now) => now.slice(0, 1));
  await bridge.tellCanvas(canvasId);
  expect(changes().slice(4)).toMatchObject([{ nodes: { ids: ["n0"] } }, { isNew: true, nodes: { ids: ["n0"] } }]);
});

test("of a picture the agent hears what it can use, once", async () => {
  const bridge = createCanvasBridge(agent.bridge);
  const file = { assetRef: { backend: "project-file", assetId: "a", projectId: "p", relativePath: "a.png" } } as const;
  const picture = { ...file, content: "blob:http://x/1", naturalWidth: 9, naturalHeight: 9, mimeType: "image/png" };
  const item = { ...picture, id: "1", status: "success", bytes: 1 } as const;
  const made = { prompt: "A hill", size: "1:1", status: "success" } as const;
  // State of the page's own panels, which must not reach the agent.
  const forPanels = { typedPrompt: { text: "A hill", sent: "A hill" }, references: ["b"], isSubmitting: true };
  const stack = (...images: (typeof item | { id: string; status: string })[]) => ({
    ...node("n", { ...made, ...forPanels, ...picture, images, primaryImageId: "1" }),
    type: "image",
  });
  // The one that its node shows is the first that the user sees.
  canvasHost(canvasId).setNodes(() => [stack(item), stack({ id: "2", status: "loading" }, item)]);
  await bridge.tellCanvas(canvasId);
  const [alone, both] = changes()[0]?.nodes?.changed ?? [];
  // A blob address means nothing outside the page, so the content is left out and the reference to
  // the file stays. With a single picture the list of images goes too, since it would repeat what
  // the node says. For toEqual, an undefined field equals a missing one.
  const { content: _, ...told } = picture;
  expect(alone?.metadata).toEqual({ ...node("n").metadata, ...made, ...told, content: undefined });
  // The canvas holds "2" before "1". The primary one is told first, and the list stays because
  // there are two.
  expect(both?.metadata).toMatchObject({ images: [{ id: "1", ...file }, { id: "2" }], primaryImageId: "1" });
});

test("a node that can't be told costs itself, and a move is told with the characters of the canvas", async () => {
  const bridge = createCanvasBridge(agent.bridge);
  const loop: Record<string, unknown> = {};
  // An object that contains itself can't be written as JSON. The node must still arrive, and so
  // must its neighbour.
  loop.self = loop;
  const record = {
    entityIds: [useScriptEntityStore.getState().upsertEntity({ name: "Ada", group: "character", projectId: "gone" })],
  };
  canvasHost(canvasId).setNodes(() => [node("a", { loop }), { ...node("b", { script: record }), type: "script" }]);
  await bridge.tellCanvas(canvasId);
  expect(changes()[0]?.nodes?.changed).toMatchObject([
    { id: "a", metadata: {} },
    { id: "b", metadata: { script: record } },
  ]);

  const { findCanvas, createProject, moveCanvasToProject } = useProjectStore.getState();
  const { projectId } = createProject("Film");
  moveCanvasToProject(findCanvas(canvasId)?.project.id ?? "", canvasId, projectId);
  // An empty list of operations changes nothing, but the bridge tells the canvas after any list.
  // Without a request id no receipts are sent.
  await bridge.route({ sessionId: "s", kind: "ops", payload: { ops: [] } });
  // Nodes, title and view are as before, so the change is empty; the new project stands in the
  // first argument.
  expect(agent.argumentsOf("changeCanvasSnapshot").at(-1)).toEqual([{ projectId, canvasId }, {}]);
  // The character was stored under another project. It is told under the one that the canvas is in
  // now.
  expect(agent.argumentsOf("setScriptEntities").at(-1)).toMatchObject([[{ name: "Ada", projectId }]]);
});

test("an operation is answered by its session, after the host knows what it changed", async () => {
  const bridge = createCanvasBridge(agent.bridge);
  const ask = (sessionId: string, ...ops: unknown[]) =>
    bridge.route({ sessionId, kind: "ops", payload: { type: "ops", ops, requestId: "r" } });
  // The second operation has no type. It gets its own receipt and doesn't undo the first.
  await ask("s", { type: "add_node", id: "new" }, {});
  const names = agent.calls.map(([name]) => name).filter((name) => name !== "setScriptEntities");
  expect(names.indexOf("changeCanvasSnapshot")).toBeLessThan(names.indexOf("sendOpsReceipts"));
  // This also shows that the change was sent at all: indexOf gives -1 for a missing name, which
  // would pass the comparison above.
  expect(changes()[0]?.nodes?.ids).toEqual(["new"]);
  // A session that even a fresh list doesn't know has no canvas, so each operation is skipped and
  // still gets an answer.
  await ask("unknown", { type: "add_node" });
  expect(agent.argumentsOf("sendOpsReceipts")).toMatchObject([
    [
      "s",
      "r",
      [
        { opIndex: 0, status: "applied", nodeIds: ["new"] },
        { opIndex: 1, status: "invalid" },
      ],
    ],
    ["unknown", "r", [{ opType: "add_node", status: "skipped", reason: "无法定位会话画布" }]],
  ]);
});

test("the agent writes where the user is writing only what it has read there", async () => {
  const bridge = createCanvasBridge(agent.bridge);
  // The listener for tool events looks only in the store and never asks for the list, so the
  // session has to be there already.
  useAgentSessionsStore.getState().upsert(sessionOf("s", canvasId));
  canvasHost(canvasId).setNodes(() => [node("n")]);
  const session = openSession(canvasHost(canvasId).projectId(), canvasId);
  const box = document.body.appendChild(document.createElement("textarea"));
  box.focus();
  const type = (text: string) => session && writeText(session.canvas.board, "n", text);
  const rewrite = async () => {
    const ops = [{ type: "update_node", id: "n", metadata: { content: "better" } }];
    await bridge.route({ sessionId: "s", kind: "ops", payload: { type: "ops", ops, requestId: "r" } });
    const [, , receipts] = agent.argumentsOf("sendOpsReceipts").at(-1) ?? [];
    return (receipts as { status: string }[]).map(({ status }) => status);
  };
  // The end of this tool call counts as reading the canvas as it was last told, not as it is at
  // that moment.
  const read = () => agent.tell("s", { type: "tool_execution_end", toolName: "canvas_get_state" });
  await bridge.tellCanvas(canvasId);
  type("mine");
  // What it reads now was told before.
  read();
  // The last telling came before "mine", so the agent hasn't seen that text. Answering these
  // operations tells the canvas again, now with "mine", which is why the next read is enough.
  expect(await rewrite()).toEqual(["skipped"]);
  read();
  expect(await rewrite()).toEqual(["applied"]);
  session?.close();
  // Left in the page, the box could keep the focus during later tests.
  box.remove();
});

test("the files of a prompt come onto its canvas, once however often it is sent", async () => {
  const bridge = createCanvasBridge(agent.bridge);
  const picture = new OffscreenCanvas(40, 20);
  picture.getContext("2d")?.fillRect(0, 0, 9, 9);
  const file = await picture.convertToBlob();
  const photo = { id: "1", name: "photo.png", kind: "image", mimeType: "image/png", file } as const;
  // Both rounds send the same attachment, as when a refused prompt is sent again.
  for (const _ of ["refused", "sent again"]) {
    const { stored } = await sendFiles([photo], { projectId: "p", canvasId });
    await bridge.placeFiles(canvasId, stored);
  }
  const metadata = { naturalWidth: 40, assetRef: { backend: "indexeddb" } };
  // An array has to match in length too, so a second node would fail here.
  expect(canvasHost(canvasId).getNodes()).toMatchObject([{ type: "image", title: "photo.png", metadata }]);
});

test("while the agent works, everything that its tools read is told as it changes", async () => {
  const bridge = createCanvasBridge(agent.bridge);
  useAgentSessionsStore.getState().upsert(sessionOf("s", canvasId, { status: "running" }));
  // Not awaited, since it ends only when no canvas is busy.
  void bridge.follow();
  await vi.waitFor(() => expect(lists("setProjects")).toMatchObject([[{ canvases: [{ canvasId, nodeCount: 0 }] }]]));
  canvasHost(canvasId).setNodes(() => [node("n")]);
  const target = { projectId: "p", canvasId, nodeId: "n" };
  const task = { id: "t", status: "pending", submittedAt: 1, deadlineAt: 2, target } as never;
  useRemoteTaskStore.setState({ tasks: [task] });
  // The loop looks every 300 ms, so the three lists may arrive a pulse after the change.
  await vi.waitFor(() => {
    expect(lists("setProjects").at(-1)).toMatchObject([{ canvases: [{ nodeCount: 1 }] }]);
    expect(lists("setGenerationStatus").at(-1)).toMatchObject([{ nodeId: "n", status: "pending", terminal: false }]);
    expect(changes().at(-1)?.nodes?.ids).toEqual(["n"]);
  });
  // Whoever reads only that it failed orders it once more.
  const ended = { status: "interrupted", error: NODE_GONE, target: { ...target, nodeId: "deleted" } };
  useRemoteTaskStore.setState({ tasks: [{ ...(task as object), ...ended } as never] });
  // The expected words say that undoing the deletion brings the result back, so the agent needn't
  // order it again.
  const error = expect.stringContaining("撤销删除会带回结果");
  await vi.waitFor(() => expect(lists("setGenerationStatus").at(-1)).toMatchObject([{ terminal: true, error }]));
  useAgentSessionsStore.getState().setStatus("s", "idle");
  // More than two pulses, enough for the loop to see that nothing is busy and to end. The same
  // wait after the next change would show a loop that still runs.
  await new Promise((resolve) => setTimeout(resolve, 700));
  const told = agent.calls.length;
  canvasHost(canvasId).setNodes(() => []);
  await new Promise((resolve) => setTimeout(resolve, 700));
  expect(agent.calls).toHaveLength(told);
});

test("the agent of a deleted canvas is stopped, and no other", async () => {
  const bridge = createCanvasBridge(agent.bridge);
  const { createProject, deleteProjects } = useProjectStore.getState();
  const other = createProject("Film");
  const { upsert } = useAgentSessionsStore.getState();
  // The running status keeps the loop going; the unfinished operation is what makes a session one
  // to stop.
  const working = { status: "running", hasUnfinishedOperation: true } as const;
  upsert(sessionOf("s", canvasId, working));
  upsert(sessionOf("film", other.canvasId, working));
  void bridge.follow();
  deleteProjects([other.projectId]);
  await vi.waitFor(() => expect(agent.argumentsOf("abort")).toContainEqual(["film"]));
  // One pass stops all sessions whose canvas is gone, so a wrong call for "s" would have been made
  // along with that for "film".
  expect(agent.argumentsOf("abort")).not.toContainEqual(["s"]);
});
