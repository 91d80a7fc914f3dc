/*
 * Checks what applyAgentOps answers and what it leaves behind, on real stores and, where a test
 * opens one, a real canvas session. Each test starts with a new project whose canvas holds the
 * nodes a, b and film. Operations go in as lists, and the answers come back in the same order as
 * "applied" or a reason. The tests cover undo, respect for what the user has in hand, closed
 * canvases, paid tasks, titles and scripts.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { useRemoteTaskStore } from "../../generation/tasks/task-store.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { scriptOf } from "../../project/model/script-node.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { RemoteMediaTask } from "../../types/remote-task.ts";
import { canvasHost, lentCanvas } from "../open/canvas-host.ts";
import { type CanvasSession, openSession } from "../open/canvas-session.ts";
import { applyAgentOps } from "./apply-agent-ops.ts";

beforeAll(registerBuiltinNodeTypes);

let canvasId = "";
let session: CanvasSession | null = null;
/**
 * The id stands after the spread, so that it replaces the generated one and tests can name their
 * nodes.
 */
const node = (id: string, type = "image", metadata = {}) => ({
  ...createCanvasNode(type, { x: 0, y: 0 }, metadata),
  id,
});
/**
 * Gives back the live canvas with its board, history and camera. Tests that never call it work on
 * a closed canvas.
 */
const open = () => {
  session = openSession(canvasHost(canvasId).projectId(), canvasId);
  return lentCanvas(canvasId);
};
const close = () => {
  session?.close();
  session = null;
};
const ids = () =>
  canvasHost(canvasId)
    .getNodes()
    .map(({ id }) => id);
/**
 * Reduces each answer to one string, so that a single comparison checks order, success and
 * reasons.
 */
const answersTo = async (ops: unknown[], askedAt?: number) =>
  (await applyAgentOps(canvasId, ops, askedAt)).map(({ status, reason }) => (status === "applied" ? status : reason));
/**
 * Passes 0 as askedAt; a test that wants to leave it out calls answersTo itself.
 */
const apply = (...ops: unknown[]) => answersTo(ops, 0);

beforeEach(async () => {
  // The project is made only after the store reports that hydration has succeeded.
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  const { createProject, updateCanvas } = useProjectStore.getState();
  const made = createProject("p");
  canvasId = made.canvasId;
  updateCanvas(made.projectId, canvasId, { nodes: [node("a"), node("b"), node("film", "video")] });
});
// The stores are shared by all tests of the file, so tasks, configuration and projects are put
// back. The session is closed first, while its project still exists.
afterEach(() => {
  close();
  useRemoteTaskStore.setState({ tasks: [] });
  useAiConfigStore.setState({ config: DEFAULT_AI_CONFIG });
  useProjectStore.setState({ projects: [] });
});

test("a list is one step of undo and leaves the user's selection and panel alone", async () => {
  const canvas = open();
  canvas?.board.set({ selectedNodeIds: new Set(["a"]), dialogNodeId: "a" });
  // Used twice: the second time the same line already exists and is refused.
  const line = { type: "connect_nodes", fromNodeId: "a", toNodeId: "b" };
  expect(await apply(line, { type: "add_node", id: "c", nodeType: "text" })).toEqual(["applied", "applied"]);
  // A refusal doesn't stop the list. The duplicate line, the string that is no operation and the
  // unknown node each get their own reason, while the line from a to c is still drawn.
  expect(await apply(line, { ...line, toNodeId: "c" }, "?", { type: "select_nodes", ids: ["x"] })).toEqual([
    "连线已存在",
    "applied",
    "op 结构无法解析",
    "节点不存在",
  ]);
  expect(canvas?.board.getState()).toMatchObject({ selectedNodeIds: new Set(["a"]), dialogNodeId: "a" });
  // Two calls were made, so two steps must bring back the three nodes without lines and leave
  // nothing to undo. The first call alone made a line and a node.
  canvas?.history.undo();
  canvas?.history.undo();
  expect([ids(), canvasHost(canvasId).getConnections(), canvas?.history.canUndo()]).toEqual([
    ["a", "b", "film"],
    [],
    false,
  ]);
});

test("nodes that are added one after another are selected, as long as the user has nothing in hand", async () => {
  const canvas = open();
  // The second node takes over the selection from the first, so a selection that came from adding
  // a node doesn't count as the user's.
  await apply({ type: "add_node", id: "c" });
  await apply({ type: "add_node", id: "d" });
  expect(canvasHost(canvasId).getSelection()).toEqual(["d"]);
  // From here on the user has something selected, first two nodes and then a line, and the new
  // nodes leave the selection as it is.
  canvas?.board.set({ selectedNodeIds: new Set(["a", "b"]) });
  await apply({ type: "add_node", id: "e" });
  expect(canvasHost(canvasId).getSelection()).toEqual(["a", "b"]);
  // With a node selected as well, Delete would leave the line alone.
  canvas?.board.set({ selectedNodeIds: new Set(), selectedConnectionId: "line" });
  await apply({ type: "add_node", id: "f" });
  expect(canvasHost(canvasId).getSelection()).toEqual([]);
});

test("who writes in a node keeps it selected and in view; later its panel closes when others are selected", async () => {
  const canvas = open();
  const inHand = { selectedNodeIds: new Set(["a"]), dialogNodeId: "a" };
  canvas?.board.set(inHand);
  // Stands for a node on the page. The input inside it has the focus, which is how the user is
  // seen to be writing.
  const frame = document.createElement("div");
  frame.className = "canvas-node";
  document.body.append(frame);
  frame.append(document.createElement("input"));
  frame.querySelector("input")?.focus();
  const select = { type: "select_nodes", ids: ["b"] };
  const isRefused = expect.stringContaining("未变更");
  const look = { type: "set_viewport", viewport: { x: 9, y: 9, k: 1 } };
  // Selecting and moving the view would take the node away from under the user, so both are
  // refused. Adding a node goes through, but without selecting it.
  expect(await apply(select, look, { type: "add_node", id: "c" })).toEqual([isRefused, isRefused, "applied"]);
  expect(canvas?.board.getState()).toMatchObject(inHand);
  expect(canvas?.camera.get().x).not.toBe(9);
  // The same focused input now sits in a dialog instead of a node, and selecting another node is
  // still refused.
  frame.className = "";
  frame.role = "dialog";
  expect(await apply(select)).toEqual([isRefused]);
  expect(await answersTo([{ type: "select_nodes", ids: ["a"] }]), "a plug-in in which he writes").toEqual(["applied"]);
  // Removing the frame takes the focus with it. The same operation now works, and the panel of
  // node a closes because b is selected.
  frame.remove();
  expect(await apply(select)).toEqual(["applied"]);
  expect(canvas?.board.getState()).toMatchObject({ selectedNodeIds: new Set(["b"]), dialogNodeId: null });
});

test("a node stays with its picture while the user works in its editor, not while he looks at it", async () => {
  const images = ["1", "2"].map((id) => ({ id, status: "success", content: `data:${id}` }));
  const { updateCanvas } = useProjectStore.getState();
  const shown = { content: "data:1", images, primaryImageId: "1" };
  updateCanvas(canvasHost(canvasId).projectId(), canvasId, { nodes: [node("a", "image", shown)] });
  const canvas = open();
  const update = (metadata: object) => ({ type: "update_node", id: "a", metadata });
  // Both would cost the node the picture that is being edited, one by making the second picture
  // primary, the other by deleting the node.
  const losses = [update({ primaryImageId: "2" }), { type: "delete_node", ids: ["a"] }];
  canvas?.board.set({ editor: { kind: "mask", nodeId: "a" } });
  const isRefused = expect.stringContaining("正在编辑器中");
  // A new prompt leaves the picture in place and is accepted even while the mask editor is open.
  expect(await apply(update({ prompt: "p" }), ...losses)).toEqual(["applied", isRefused, isRefused]);
  // A preview only shows the picture, so the same two operations now pass.
  canvas?.board.set({ editor: { kind: "preview", nodeId: "a" } });
  expect(await apply(...losses)).toEqual(["applied", "applied"]);
});

test("a closed canvas takes what needs no user, and the selection once it opens", async () => {
  const closed = (type: string) => `目标白板未打开，无法执行 ${type}；请让用户打开该白板后重试`;
  // Four operations, three kinds of answer: adding a node needs no open canvas, selecting is
  // queued, and the two that generate are refused with the request to open the canvas first.
  const answers = await apply(
    { type: "add_node", id: "c" },
    { type: "run_generation", nodeId: "c" },
    { type: "select_nodes", ids: ["c"] },
    { type: "script_generate_storyboard", nodeId: "c" },
  );
  expect(answers).toEqual([
    "applied",
    closed("run_generation"),
    "目标白板未打开，操作已排队，将在打开白板时应用；请勿重试该操作",
    closed("script_generate_storyboard"),
  ]);
  // Opening is all it takes; the queued selection is applied without a second call, though not at
  // once, hence the wait.
  open();
  await vi.waitFor(() => expect(canvasHost(canvasId).getSelection()).toEqual(["c"]));
});

/**
 * Builds only the fields that these tests need, which is why it is cast. By default the task was
 * submitted just now and belongs to the node film.
 */
const film = (status: RemoteMediaTask["status"], id = "t", nodeId = "film", submittedAt = Date.now()) =>
  ({ id, status, submittedAt, capability: "video", target: { canvasId, nodeId } }) as RemoteMediaTask;
/**
 * Puts a task where it is looked for, in the task store and in the metadata of its node. The
 * store's list is replaced, while a node without a task in the new list keeps what it had.
 */
const show = (...tasks: RemoteMediaTask[]) => {
  useRemoteTaskStore.setState({ hydrated: true, tasks });
  canvasHost(canvasId).setNodes((nodes) =>
    nodes.map((one) => {
      const remoteTask = tasks.find(({ target }) => target.nodeId === one.id);
      return remoteTask ? { ...one, metadata: { ...one.metadata, remoteTask } } : one;
    }),
  );
};

test("what may have been paid for is neither deleted nor made again", async () => {
  const run = { type: "run_generation", nodeId: "film", force: true };
  show(film("timed_out"));
  // One protected node is enough to have the whole removal refused, a and b included.
  const removal = { type: "delete_node", ids: ["a", "b", "film"] };
  // Holds on a closed canvas as well; the next step repeats it on an open one.
  expect(await apply(removal)).toEqual([expect.stringContaining("节点 film 存在失败/超时的远端任务")]);
  open();
  // The run carries force, and that doesn't help against a task that timed out or whose submission
  // is in doubt.
  expect(await apply(removal, run)).toEqual([
    expect.stringContaining("节点 film 存在失败"),
    expect.stringContaining("上一个远端任务为 timed_out"),
  ]);
  show(film("submission_unknown"));
  expect(await apply(run)).toEqual([expect.stringContaining("submission_unknown")]);
  // A task still under way is refused too when force is false, and the reason tells how long it
  // has been waiting: 0 seconds, as it was submitted just now.
  show(film("pending"));
  expect(await apply({ ...run, force: false })).toEqual([
    expect.stringContaining("已有进行中任务（pending，已等待 0 秒）"),
  ]);

  // Made anew without a task since, the old one says nothing any more.
  show(film("failed"));
  // Clears only the copies on the nodes. The failed task stays in the store, but no longer speaks
  // for its node.
  canvasHost(canvasId).setNodes((nodes) =>
    nodes.map((one) => ({ ...one, metadata: { ...one.metadata, remoteTask: undefined } })),
  );
  const { aborts } = canvasHost(canvasId);
  // Registers a run of the page's own, without a remote task. Unforced, a new run is refused and
  // this one goes on.
  const controller = aborts.register("film", "film");
  expect(await apply({ ...run, force: false })).toEqual([expect.stringContaining("已有进行中任务（running）")]);
  expect(controller.signal.aborted).toBe(false);
  // The reason about the missing model shows that force got past the earlier checks. The
  // registered run is aborted even though no new one starts.
  expect(await apply(run)).toEqual(["模型尚未配置，未开始生成；请让用户先在设置中完成配置"]);
  expect(controller.signal.aborted).toBe(true);
  // Nor does one whose result the user has deleted.
  const gone = film("failed", "gone", "deleted");
  useRemoteTaskStore.setState({ tasks: [{ ...gone, target: { ...gone.target, sourceNodeId: "film" } }] });
  expect(await apply(run)).toEqual(["模型尚未配置，未开始生成；请让用户先在设置中完成配置"]);
  // Broken orders are named one by one: no node id, an unknown node and an unknown mode.
  expect(await apply({ type: "run_generation" }, { ...run, nodeId: "x" }, { ...run, mode: "?" })).toEqual([
    "run_generation 缺少 nodeId",
    "节点不存在：x",
    "run_generation.mode 无效：?",
  ]);
  // With nothing left to protect, the removal that was refused at the start goes through.
  expect(await apply(removal)).toEqual(["applied"]);
});

test("an order that its service never took may be given again and deleted, and what stays is offered as its node does", async () => {
  open();
  const run = { type: "run_generation", nodeId: "film" };
  const removal = { type: "delete_node", ids: ["film"] };
  // With an id from the service the result may still be there, so both answers point to fetching
  // it again. Once it is known to have no result, they point to a retry instead.
  const taken = { ...film("failed"), remoteTaskId: "there" };
  show(taken);
  const fetch = expect.stringContaining("「重新获取结果」");
  expect(await apply(run, removal)).toEqual([fetch, fetch]);
  show({ ...taken, hasNoResult: true });
  const retry = expect.stringContaining("「重试」");
  expect(await apply(run, removal)).toEqual([retry, retry]);
  // Whoever answers without an id, or not himself, may be at work on it.
  show(film("failed"));
  expect(await apply(run, removal)).toEqual([retry, retry]);
  // Only this mark frees the node. The run then gets as far as the missing configuration, without
  // force, and the deletion is applied.
  show({ ...film("failed"), wasNeverTaken: true });
  expect(await apply(run)).toEqual(["模型尚未配置，未开始生成；请让用户先在设置中完成配置"]);
  expect(await apply(removal)).toEqual(["applied"]);
});

test("a result is called as its node was, by whoever named it, and else by its prompt", async () => {
  const [channel] = DEFAULT_AI_CONFIG.channels;
  // A channel with a key and an address gets the runs past the refusal for a missing model that
  // other tests end in.
  const channels = [normalizeChannel({ ...channel, apiKey: "key", baseUrl: "http://127.0.0.1:9" })];
  useAiConfigStore.setState({ config: { ...DEFAULT_AI_CONFIG, channels } });
  open();
  // Filters and maps in one pass: an empty list drops the nodes that beforeEach made.
  const titles = () =>
    canvasHost(canvasId)
      .getNodes()
      .flatMap(({ id, title }) => (id === "named" || id === "plain" ? title : []));
  const runBoth = async (prompt: string) => {
    const runs = ["named", "plain"].map((nodeId) => ({ type: "run_generation", nodeId, prompt }));
    expect(await apply(...runs)).toEqual(["applied", "applied"]);
    // Waits until no run is registered any more, so that titles are read after both have ended and
    // the next runs don't meet these.
    await vi.waitFor(() => expect(canvasHost(canvasId).aborts.entries()).toEqual([]));
  };
  // The only difference between the two is the title given when the node was added.
  await apply(
    { type: "add_node", id: "named", nodeType: "image", title: "Poster" },
    { type: "add_node", id: "plain", nodeType: "image" },
  );
  await runBoth("A trumpet");
  expect(titles()).toEqual(["Poster", "A trumpet"]);
  // The second round shows that a title taken from a prompt doesn't count as a name: "A trumpet"
  // gives way to "A piano", while "Poster" stays.
  await runBoth("A piano");
  expect(titles()).toEqual(["Poster", "A piano"]);
});

test("a script knows the characters that the same list creates, open or not", async () => {
  const shot = { shotId: "s1", description: "x", descriptionRich: [{ t: "text", v: "x" }] };
  const entity = { id: "e", name: "小明", group: "character", refs: [{ id: "r", label: "sheet" }] };
  // One name belongs to the character below, the other to nobody.
  const refs = { type: "script_resolve_shot_refs", nodeId: "script", shotId: "s1", names: ["小明", "谁"] };
  // The reference and the names come before the character and the shots they need, and all are
  // applied, so the order within the list doesn't matter here. Only the slot that the character
  // doesn't have is refused. The canvas is never opened.
  const answers = await apply(
    { type: "add_node", id: "script", nodeType: "script", metadata: { script: { output: { status: "generating" } } } },
    { type: "script_assign_entity_ref", entityId: "e", refId: "r", nodeId: "a" },
    refs,
    { type: "script_replace_shots", nodeId: "script", shots: [shot] },
    { type: "script_entity_upsert", entity },
    { type: "script_assign_entity_ref", entityId: "e", refId: "none", nodeId: "a" },
  );
  expect(answers).toEqual(["applied", "applied", "applied", "applied", "applied", "实体参考槽位不存在：none"]);
  const script = scriptOf(canvasHost(canvasId).getNodes().at(-1));
  // Of the two names only the known one ends up in the shot. Replacing the shots has also numbered
  // them from 1 and turned the script's status from generating to done.
  expect(script?.output).toMatchObject({ status: "done", shots: [{ entityRefs: ["e"], no: 1 }] });
  const { entities } = useScriptEntityStore.getState();
  expect(entities).toMatchObject([{ id: "e", refs: [{ id: "r", state: "ready", nodeId: "a" }] }]);
  // When none of the names is known the operation is refused, whereas above one known name was
  // enough.
  expect(await apply({ ...refs, names: ["谁"] }, { type: "script_entity_upsert", entity: { id: "n" } })).toEqual([
    "实体不存在：谁",
    "script_entity_upsert.entity 缺少 name",
  ]);
});
