/*
 * Runs the agent's canvas tools against a played page and checks both sides: the sentence that a
 * tool gives the model, and the operations that reach the page. `tell` sets the canvas that the
 * host knows, `answerWith` decides how the page answers an operation, and `asked` gathers the
 * lists of operations sent. Since `asked` keeps growing, tests empty it with `splice(0)` before
 * they look at the next call. An empty `asked` after a refusal shows that nothing went out.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AGENT, type AgentModelEntry } from "#lib/desktop/agent.ts";
import type { AgentCanvasChange } from "#lib/desktop/agent-canvas.ts";
import { CANVAS } from "../sessions/test-agent.ts";
import { type CanvasAgent, node, startCanvasAgent } from "./played-canvas.ts";

let agent: CanvasAgent;
// An agent for each test, so that neither answers nor the gathered operations reach the next one.
beforeEach(async () => {
  agent = await startCanvasAgent();
  agent.tell({});
});
afterEach(() => agent.stop());
/**
 * One tool in a turn of its own; tests that need several calls in the same turn use `agent.call`
 * directly.
 */
const call = async (name: string, args: object) => (await agent.call([name, args]))[0];

test("what was applied of a list, and what not, is told in one sentence", async () => {
  // `undefined` leaves the operation to the usual answer, which counts as applied; so "b" is
  // skipped and "c" goes through.
  agent.answerWith(({ toNodeId }) => (toNodeId === "b" ? { status: "skipped", reason: "连线已存在" } : undefined));
  const connect = (...to: string[]) =>
    call("canvas_connect_nodes", { connections: to.map((toNodeId) => ({ fromNodeId: "a", toNodeId })) });
  expect(await connect("b", "c")).toBe("已应用 1 条；跳过 1 条：连线已存在");
  expect(await connect("b")).toBe("操作未生效：连线已存在");
  expect(await connect("c")).toBe("已连接 1 对节点");
  // Without a reason from the page, the sentence falls back to the type of the operation.
  agent.answerWith(() => ({ status: "invalid" }));
  expect(await call("canvas_select_nodes", { ids: [] })).toBe("操作未生效：select_nodes");
});

test("a list that is asked for without a length has twenty entries", async () => {
  // One more than the standard length, so the cut shows: twenty entries come back while `total`
  // still says 21.
  const projects = Array.from({ length: 21 }, (_, at) => ({ projectId: `${at}`, title: `${at}`, canvases: [] }));
  agent.page.send(AGENT.setProjects.channel, projects);
  const read = JSON.parse((await call("canvas_list_projects", { pageSize: 0 })) ?? "");
  expect(read).toEqual({ projects: projects.slice(0, 20), total: 21, page: 1 });
});

test("only sound receipts of the session that was asked end the waiting, which has its limit", async () => {
  // The page stays silent, so the receipts below come by hand, one after another.
  agent.answerWith("nothing");
  const waiting = call("canvas_set_viewport", { viewport: { x: 1, y: 2, k: 1 } });
  // The request id exists only once the operations have reached the page.
  await vi.waitFor(() => expect(agent.asked).toHaveLength(1));
  const envelope = agent.page.pushes.at(-1)?.args[0] as { payload: { requestId: string } };
  const { requestId } = envelope.payload;
  const answer = (sessionId: string, ...receipts: unknown[]) =>
    agent.page.invoke(AGENT.sendOpsReceipts.channel, sessionId, requestId, receipts);
  const sound = { opIndex: 0, opType: "set_viewport", status: "applied" };
  expect(await answer("another", sound)).toBe(false);
  // These receipts are taken for the right request, hence true, but neither is sound, so the call
  // goes on waiting: the next one still finds it.
  expect(await answer(agent.sessionId, { ...sound, status: "done" }, null)).toBe(true);
  expect(await answer(agent.sessionId, sound)).toBe(true);
  // The sound receipt before has ended the request, so the same one finds nobody waiting.
  expect(await answer(agent.sessionId, sound)).toBe(false);
  expect(await waiting).toBe("已调整视口");
  // No receipt comes for these two, so each runs into the limit; the test has a longer time of its
  // own for that. The text claims no failure, since the page may have applied the operation all
  // the same.
  const unsure = "操作未生效：无法确认画布是否已应用（超时）";
  expect(await call("canvas_delete_nodes", { ids: ["a"] })).toBe(unsure);
  // It may begin all the same, and would be paid twice.
  expect(await call("canvas_generate_node", { prompt: "A hill" })).toContain(`${unsure}。生成可能仍在准备`);
}, 20_000);

test("the host follows a canvas by what changes on it, and asks anew when it has lost the thread", async () => {
  const change = (piece: AgentCanvasChange) => agent.page.invoke(AGENT.changeCanvasSnapshot.channel, CANVAS, piece);
  const state = async () => JSON.parse((await call("canvas_get_state", {})) ?? "");
  const [a, b, c] = ["a", "b", "c"].map((id) => node(id, "text"));
  if (!a || !b || !c) throw new Error("no nodes");
  // A piece that isn't marked as new, for a canvas that the host doesn't know, has nothing to
  // build on and gets false.
  expect(await agent.page.invoke(AGENT.changeCanvasSnapshot.channel, { ...CANVAS, canvasId: "new" }, {})).toBe(false);

  // The piece is accepted but held back as unfinished: until the rest has come, tools still see
  // the empty canvas from before.
  expect(await change({ isNew: true, isUnfinished: true, title: "Board", nodes: { changed: [a] } })).toBe(true);
  expect((await state()).nodes).toEqual([]);
  // `ids` gives the complete list in its order, `changed` only the nodes with new content; "a"
  // comes from the first piece.
  await change({ nodes: { changed: [b, c], ids: ["c", "a", "b"] } });
  expect(await state()).toMatchObject({ ...CANVAS, title: "Board", nodes: [c, a, b] });

  const moved = { ...a, position: { x: 0, y: 0 } };
  // "b" is missing from `ids` and so is gone, while the title, which isn't mentioned, stays. The
  // selection still names "b", but the tool lists only nodes that exist, which leaves "c".
  await change({ nodes: { changed: [moved], ids: ["a", "c"] }, selectedNodeIds: ["c", "b"] });
  expect(await state()).toMatchObject({ title: "Board", nodes: [moved, c] });
  expect(await call("canvas_get_selection", {})).toBe(JSON.stringify({ nodes: [c], count: 1 }));
  // A whole snapshot replaces everything that the pieces have built up.
  agent.tell({ nodes: [b] });
  expect((await state()).nodes).toEqual([b]);
});

test("what the user calls selected is what was so when he wrote, wherever he has clicked since", async () => {
  const nodes = [node("meant", "image"), node("later", "image")];
  agent.tell({ nodes, selectedNodeIds: ["meant"] });
  let next: Promise<unknown> | undefined;
  // While the first tool is under way, the user selects another node and writes again. The calls
  // of this turn still belong to the earlier message.
  agent.answerWith(() => {
    agent.tell({ nodes, selectedNodeIds: ["later"] });
    // The agent reads it once it is done with the first one.
    next = agent.write("And now that one");
    return undefined;
  });
  const look: [string, object][] = [
    ["canvas_get_selection", {}],
    ["canvas_get_state", {}],
  ];
  // The first answer is that of the viewport call, which only sets off the change; both looks
  // after it have to name "meant".
  const [, ...answers] = await agent.call(["canvas_set_viewport", { viewport: { x: 0, y: 0, k: 1 } }], ...look);
  for (const answer of answers) {
    expect(JSON.parse(answer).selectionWhenAsked).toContain("用户发出最新消息时选中的是 meant；");
  }
  // Once the second message has been read, "later" is both what was selected then and what is
  // selected now, so the hint falls away.
  await next;
  for (const answer of await agent.call(...look)) expect(answer).not.toContain("selectionWhenAsked");
});

test("nodes are moved, written and created as said, or refused before anything is sent", async () => {
  agent.tell({ nodes: [node("a", "text"), node("i", "image"), node("c", "config"), node("m", "3d")] });
  // Gives the first operation that went out or, when there was none, what the tool said instead.
  // It empties the list, so each check sees its own call alone.
  const sent = async (name: string, args: object) => {
    const said = await call(name, args);
    return agent.asked.splice(0).flat()[0] ?? said;
  };
  const update = (args: object) => sent("canvas_update_node", { id: "a", ...args });
  // `dx` counts from where the node stands, not from the given position: 100 + 5 makes 105, and
  // the 10 is overruled. Without a `dy`, the given 20 holds.
  expect(await update({ patch: { title: "T", position: { x: 10, y: 20 }, dx: 5 } })).toEqual({
    type: "update_node",
    id: "a",
    patch: { title: "T", position: { x: 105, y: 20 } },
  });
  // A relative move needs a known starting point, so it can't be left to the page.
  expect(await update({ id: "gone", patch: { dy: 1 } })).toBe("节点不存在：gone（dx/dy 相对移动需要已存在的节点）");
  expect(await sent("canvas_update_node_text", { id: "i", text: "" })).toBe(
    "节点 i 不是 Text 类型（当前类型：image），请用 canvas_update_node",
  );
  // An empty title is left out rather than sent, and the missing `y` becomes 0.
  expect(await sent("canvas_create_node", { nodeType: "image", title: "", x: 100 })).toEqual({
    type: "add_node",
    nodeType: "image",
    position: { x: 100, y: 0 },
  });
  expect(await sent("canvas_create_node", { nodeType: "config" })).toBe(
    "Agent 不支持创建 Config 节点；请使用对应的语义生成工具",
  );
  agent.answerWith(() => ({ nodeIds: ["a"], reason: "no notes" }));
  expect(await call("canvas_create_node", { nodeType: "sticky-note:note" })).toBe("已创建 text 节点。no notes");
  // `call` leaves its operation in the list, and `sent` would take that for the next one's.
  agent.asked.splice(0);
  // The forbidden operation comes second, yet the first isn't sent either: a list is refused as a
  // whole.
  const ops = [
    { type: "add_node", nodeType: "text" },
    { type: "run_generation", nodeId: "c" },
  ];
  expect(await sent("canvas_apply_ops", { ops })).toBe("Agent 不支持触发 Config 节点；请由用户在画布中手动运行");
  expect(await sent("canvas_apply_ops", { ops: [{ op: "select", nodeIds: [] }] })).toEqual({
    op: "select",
    nodeIds: [],
  });

  const aim = (args: object) => sent("canvas_set_3d_camera", { nodeId: " m ", ...args });
  const camera = (azimuth: number, elevation: number) => ({ camera: { azimuth, elevation, distanceRatio: 2.6 } });
  // The preset brings the elevation of 80, the explicit azimuth goes before the preset's own, and
  // the node id is trimmed.
  expect(await aim({ preset: "top", azimuth: 30 })).toMatchObject({ nodeId: "m", ...camera(30, 80) });
  // Without a preset, an angle that isn't given is 0.
  expect(await aim({ elevation: 20 })).toMatchObject(camera(0, 20));
  expect(await aim({ distanceRatio: -1 })).toBe("distanceRatio 必须大于 0");
});

test("options that a model doesn't know keep the whole list from the canvas", async () => {
  const providerOptions = { version: 2, models: {} };
  expect(await call("canvas_update_node", { id: "a", providerOptions })).toBe("fal_options_version");
  const patched = { type: "update_node", id: "a", patch: { metadata: { providerOptions } } };
  // The sound connection stands before the refused patch, to show that it isn't applied halfway.
  const ops = [{ type: "connect_nodes", fromNodeId: "a", toNodeId: "b" }, patched];
  expect(await call("canvas_apply_ops", { ops })).toBe("fal_options_version");
  expect(agent.asked).toEqual([]);
});

test("calls of one turn that change the canvas wait for each other", async () => {
  // Each move is told back as the new snapshot before its receipt. The second call thus starts
  // from 105 and gets to 112; had both started together, it would have read 100 and sent 107.
  const seen: unknown[] = [];
  agent.tell({ nodes: [node("a", "text")] });
  agent.answerWith((op) => {
    seen.push(op.patch);
    const { position } = op.patch as { position: { x: number; y: number } };
    agent.tell({ nodes: [{ ...node("a", "text"), position }] });
    return undefined;
  });
  const move = (dx: number): [string, object] => ["canvas_update_node", { id: "a", patch: { dx } }];
  await agent.call(move(5), move(7));
  expect(seen).toEqual([{ position: { x: 105, y: 200 } }, { position: { x: 112, y: 200 } }]);
});

/**
 * The name differs from the id in its capitals alone, which shows below that a model is found by
 * its exact id, not by its name.
 */
const image = (id: string, inputMode: AgentModelEntry["inputMode"], isDefault = false): AgentModelEntry => ({
  id,
  name: id.toUpperCase(),
  capability: "image",
  channelName: "Own",
  inputMode,
  requiresReference: inputMode === "image",
  isDefault,
});
const film: AgentModelEntry = { id: "film", name: "F", capability: "video", channelName: "Own", isDefault: true };

test("a picture gets the standard model that suits its references, a named one must suit them", async () => {
  agent.tell({ nodes: [node("a", "image"), node("b", "image")] });
  const generate = (args: object) => call("canvas_generate_node", { prompt: "P", ...args });
  const made = () => agent.asked.splice(0).flat()[0]?.metadata;
  // The standard model for pictures needs a reference, so a call without one has to pass it over
  // and take "new".
  agent.page.send(AGENT.setModels.channel, [image("edit", "image", true), image("new", "text"), film]);

  // The blank background is dropped, and -3.7 becomes 3: the sign and the fraction both go.
  await generate({ size: "16:9", background: " ", count: -3.7 });
  expect(made()).toEqual({ generationMode: "image", prompt: "P", model: "new", size: "16:9", count: 3 });
  // "a" is named twice but connected once. Everything goes out in one list, with the run last,
  // after the connections that it builds on.
  const said = await generate({ referenceNodeIds: ["a", "a", "b"] });
  expect(agent.asked[0]?.map(({ type, fromNodeId }) => fromNodeId ?? type)).toEqual([
    "add_node",
    "a",
    "b",
    "run_generation",
  ]);
  // Has to be read before `made` empties the list.
  const id = agent.asked[0]?.[0]?.id;
  expect(said).toContain(`已创建 image 生成节点 ${id} 并开始生成（参考节点：a, b）。`);
  expect(made()).toMatchObject({ model: "edit" });
  // The tool names no model for a video, although there is a standard one.
  await generate({ mode: "video" });
  expect(made()).toEqual({ generationMode: "video", prompt: "P" });

  const refused = async (args: object, text: string) => expect(await generate(args)).toContain(text);
  await refused({ model: "edit" }, "模型 edit 需要参考图；请添加参考节点，或从 models_list 选择文生图模型");
  await refused({ model: "new", referenceNodeIds: ["a"] }, "模型 new 不接受参考图");
  await refused({ model: "NEW" }, "模型 NEW 不存在；请调用 models_list 获取可用列表后逐字复制 id");
  await refused(
    { model: "film" },
    '模型 film 是 video 模型，不是 image 模型；请调用 models_list（capability="image"）',
  );
  await refused({ referenceNodeIds: ["x"] }, "参考节点不存在：x");
  // With the video model alone left, a picture can't be made, and the tool says so instead of
  // choosing it.
  agent.page.send(AGENT.setModels.channel, [film]);
  await refused({}, "当前没有可用于文生图的模型");
  expect(agent.asked).toEqual([]);
  // Outer blanks and capitals don't matter, and the channel counts too: "OW" occurs only in "Own".
  expect(await call("models_list", { keyword: " F OW " })).toBe(JSON.stringify({ models: [film], total: 1 }));
});

test("each 3D node among the references needs one view, also inside a group", async () => {
  // The calls refer to the group alone, so "m" and "n" are found only by looking into it.
  agent.tell({ nodes: [node("g", "group"), node("m", "3d", { groupId: "g" }), node("n", "3d", { groupId: "g" })] });
  const refer = (...views: [nodeId: string, view: string][]) =>
    call("canvas_generate_node", {
      prompt: "P",
      mode: "video",
      referenceNodeIds: ["g"],
      reference3dSelections: views.map(([nodeId, view]) => ({ nodeId, view })),
    });
  expect(await refer(["m", "top"])).toContain("以下 3D 参考节点缺少视角选择：n；请为每个节点传入一项 { nodeId, view }");
  // "n" is missing here and "x" is foreign, but the duplicate is reported first.
  expect(await refer(["m", "top"], ["x", "all"], ["m", "all"])).toBe("reference3dSelections 存在重复 nodeId：m");
  // A foreign node likewise goes before the views that are missing.
  expect(await refer(["x", "all"])).toBe("reference3dSelections 只能包含 referenceNodeIds 中实际引用的 3D 节点：x");
  await refer(["n", "all"], ["m", "top"]);
  expect(agent.asked[0]?.[0]?.metadata).toMatchObject({ reference3dViews: { n: "all", m: "top" } });
});

test("a text without a prompt is only placed; a run names the node that its result comes into", async () => {
  agent.tell({ nodes: [node("t", "text")] });
  expect(await call("canvas_generate_text", { prompt: "  ", x: 100, referenceNodeIds: ["t"] })).toContain(
    "已创建空文本节点",
  );
  // One operation is the whole list: without a prompt, the reference isn't connected and nothing
  // is run.
  expect(agent.asked[0]).toEqual([
    { type: "add_node", id: expect.stringMatching(/^text-.{21}$/), nodeType: "text", position: { x: 100, y: 0 } },
  ]);
  // The page names another node than the one that was run, and the sentence has to pass that on,
  // or the model would look for the result in "t".
  agent.answerWith(() => ({ nodeIds: ["t2"], taskId: "k", taskStatus: "pending" }));
  const said = await call("canvas_run_generation", { nodeId: "t", force: false });
  expect(said).toContain("已触发节点 t 的生成（任务 k，状态 pending）。该节点已有内容，结果写入新节点 t2");
  // `force: false` is the same as none and isn't sent.
  expect(agent.asked[1]).toEqual([{ type: "run_generation", nodeId: "t" }]);
  agent.answerWith(() => ({ notice: "The audio wasn't sent" }));
  expect(await call("canvas_run_generation", { nodeId: "t" })).toMatch(/^The audio wasn't sent。已触发节点 t 的生成/);
  // Here the page's reason stands alone, without the usual opening that the operation had no
  // effect.
  agent.answerWith(() => ({ status: "skipped", reason: "节点 t 已有进行中任务" }));
  expect(await call("canvas_run_generation", { nodeId: "t" })).toBe("节点 t 已有进行中任务");
});

test("a picture of the canvas reaches the model as the page gives it, and a stop ends the waiting", async () => {
  const bytes = Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
    "base64",
  );
  const picture = { nodeId: "i", imageId: "2", title: "Sea", bytes, mimeType: "image/png", width: 1, height: 1 };
  const view = async (answer: object, args: object = {}) => {
    // Not awaited yet: the tool waits for an answer on the port, which is given only further down.
    const seen = call("view_image", { nodeId: " i ", ...args });
    const before = agent.page.portRequests.length;
    await vi.waitFor(() => expect(agent.page.portRequests.length).toBeGreaterThan(before));
    const request = agent.page.portRequests.at(-1);
    request?.answer(answer);
    request?.close();
    return { request: request?.message, said: await seen };
  };
  const image = { ...picture, sizeBytes: bytes.length, transformed: false, oversized: false };
  expect(await view({ ok: true, image }, { detail: "original" })).toEqual({
    request: { scope: CANVAS, nodeId: "i", detail: "original" },
    said: expect.stringContaining(`已读取画布图片「Sea」 i/2（1x1，${bytes.length} B，original）`),
  });
  // The bytes must go to the model unchanged, so the last request is searched for exactly the same
  // picture.
  expect(JSON.stringify(agent.model.requests.at(-1)?.body)).toContain(
    `data:image/png;base64,${bytes.toString("base64")}`,
  );
  // Half a byte is no size: such an answer is replaced by the host's own text, while an error that
  // the page reports properly is passed on word for word.
  const malformed = { ok: true, image: { ...image, sizeBytes: 0.5 } };
  expect((await view(malformed)).said).toBe("renderer 返回了非法画布图片数据");
  expect((await view({ ok: false, error: "没有图片" })).said).toBe("没有图片");

  const { length } = agent.page.portRequests;
  const stopped = call("view_image", { nodeId: "i" });
  // The stop must come while the request is open at the page; earlier, there would be no port to
  // close.
  await vi.waitFor(() => expect(agent.page.portRequests.length).toBeGreaterThan(length));
  await agent.abort();
  // Settles without any answer from the page, and the port must be closed by then.
  await stopped;
  expect(agent.page.portRequests.at(-1)?.isClosed()).toBe(true);
});
