/*
 * Runs the script tools against a played page and checks the text that the model gets back and the
 * operations that the page was sent. Before each test a fresh agent is told of Mia, who has an
 * empty place for a picture, of Leo, whose place holds picture p, and of an empty script s beside
 * the images p and q. A test then tells other nodes or entities, which replace the earlier ones,
 * and calls tools by name. sent() empties the list that it reads, so each look covers just what
 * was sent since the last one.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { AGENT, type AgentModelEntry, type AgentScriptEntity } from "#lib/desktop/agent.ts";
import type { AgentCanvasNode } from "#lib/desktop/agent-canvas.ts";
import { buildShotVideoPrompt } from "#lib/script/prompts.ts";
import { createDefaultScript, createScriptShot } from "#lib/script/record.ts";
import type { ScriptShot } from "../../../web/src/types/script.ts";
import { CANVAS } from "../sessions/test-agent.ts";
import { type CanvasAgent, node, startCanvasAgent } from "./played-canvas.ts";

let agent: CanvasAgent;

const slot = (id: string, nodeId?: string) => ({
  id,
  label: id,
  state: nodeId ? ("ready" as const) : ("empty" as const),
  ...(nodeId && { nodeId }),
});
const entity = (name: string, ...refs: AgentScriptEntity["refs"]): AgentScriptEntity => ({
  id: `ent_${name}`,
  projectId: CANVAS.projectId,
  group: "character",
  name,
  refs,
});
/**
 * An entity of another project always comes along, so a lookup by name that forgot the project
 * would find Foreign.
 */
const tellEntities = (...entities: AgentScriptEntity[]) =>
  agent.page.send(AGENT.setScriptEntities.channel, [...entities, { ...entity("Foreign"), projectId: "other" }]);

const shot = (shotId: string, more: Partial<ScriptShot> = {}) => createScriptShot(0, { shotId, ...more });
/** A script of these shots, beside two pictures. */
function tellScript(shots: ScriptShot[], more: object = {}, ...others: AgentCanvasNode[]) {
  // Numbers follow the place in the list, from 1. An output given in more replaces this one as a
  // whole, so such a test has to number its shots itself.
  const output = { status: "done", shots: shots.map((one, index) => ({ ...one, no: index + 1 })) };
  const script = { ...createDefaultScript(), output, ...more };
  agent.tell({ nodes: [node("s", "script", { script } as never), node("p", "image"), node("q", "image"), ...others] });
}
beforeEach(async () => {
  agent = await startCanvasAgent();
  tellEntities(entity("Mia", slot("one")), entity("Leo", slot("ready", "p")));
  tellScript([]);
});
afterEach(() => agent.stop());
const call = async (name: string, args: object) => (await agent.call([name, args]))[0];
/** The operations of the one list that was sent. */
const sent = () => agent.asked.splice(0).flat();

test("a new script comes with its brief, also when a reference has gone; an old one keeps what isn't said", async () => {
  const write = (args: object) => call("canvas_generate_script", { instruction: "I", ...args });
  // The page refuses the connection and applies the rest, which is where the one applied and the
  // one skipped below come from.
  agent.answerWith(({ type }) =>
    type === "connect_nodes" ? { status: "skipped", reason: "节点不存在：x" } : undefined,
  );
  // A blank nodeId counts as none, so a new node is made. The count 3.9 is cut to 3, not rounded
  // to 4.
  const said = await write({
    nodeId: " ",
    shotCount: 3.9,
    imageGen: { model: "c::m-2", count: 2 },
    referenceNodeIds: ["x"],
  });
  const [added] = sent();
  expect(added).toMatchObject({ nodeType: "script", title: "脚本", id: expect.stringMatching(/^script-.{21}$/) });
  expect(added?.metadata).toEqual({
    script: {
      schemaVersion: 1,
      instruction: "I",
      globalStyle: "",
      entityIds: [],
      template: { shotCount: 3, imageGen: { model: "c::m-2", count: 2 } },
      output: { status: "generating", shots: [] },
    },
  });
  // The gone reference x doesn't undo the node: the reason is told next to the success.
  expect(said).toContain("已应用 1 条；跳过 1 条：节点不存在：x。已创建脚本节点");
  expect(said).toContain(`nodeId=${added?.id}，写入全部镜头，镜头数量：3`);
  // The template keeps the whole model id c::m-2, while the model reads only the part after the
  // colons.
  expect(said).toContain("分镜图生图参数已设置（生成分镜图时生效）：model=m-2, count=2。");

  // This script already asks for 7 shots. The call below names no count, so 7 must come back in
  // the answer.
  tellScript([], { template: { shotCount: 7 } });
  tellEntities(entity("Mia"), { ...entity("Bay"), group: "scene" }, entity("Leo"));
  // A false storyboardFirst and a videoGen with a blank model leave no trace in the operation,
  // whereas an empty imageGen is sent as it is.
  const reused = await write({ nodeId: "s", storyboardFirst: false, imageGen: {}, videoGen: { model: " " } });
  expect(sent()).toEqual([
    { type: "script_set_instruction", nodeId: "s", instruction: "I", template: { imageGen: {} } },
  ]);
  expect(reused).toContain("镜头数量：7");
  // Names are gathered by group: Mia and Leo share a line although Bay was told between them.
  // Foreign is not listed.
  expect(reused).toMatch(/只传 scriptNodeId、group 和 name；.*：\ncharacter：Mia、Leo\nscene：Bay\n第二步/);
  // A node of another type is refused before anything is sent.
  expect(await write({ nodeId: "p" })).toBe("节点 p 不是脚本节点，无法复用");
  expect(sent()).toEqual([]);
  // One that the user has just added keeps nothing yet.
  agent.tell({ nodes: [node("added", "script")] });
  // The node has no script in its metadata, so there is no template to carry over and the
  // operation has none.
  await write({ nodeId: "added" });
  expect(sent()).toEqual([{ type: "script_set_instruction", nodeId: "added", instruction: "I" }]);
});

// Mia is in the script only through a shot and Leo only through the script's own entityIds; both
// are read. Zoe is in neither and must be left out.
test("whoever reads a script reads who is in it, and each shot once", async () => {
  const mia = { ...entity("Mia", slot("one")), appearance: "Short hair" };
  tellEntities(mia, entity("Leo"), entity("Zoe"));
  const told = shot("1", {
    description: "Mia waits",
    entityRefs: [mia.id],
    descriptionRich: [{ t: "text", v: "Mia" }],
  });
  tellScript([told], { entityIds: ["ent_Leo"] });
  const { nodes, entities } = JSON.parse((await call("canvas_get_state", {})) ?? "");
  const { id, group, name, appearance } = mia;
  // The picture places and the project of an entity are not part of what the model reads.
  expect(entities).toEqual([{ id, group, name, appearance }, expect.objectContaining({ name: "Leo" })]);
  // The rich description repeats the plain one, so only the plain one is read.
  const { descriptionRich: _, ...read } = told;
  expect(nodes[0].metadata.script.output.shots).toEqual([{ ...read, no: 1 }]);
});

// Each upsert carries in read what the model was last shown or said itself, which can differ from
// what is saved by now. The steps below change the saved words between calls to keep the two
// apart.
test("what is saved about a character is told to whoever takes her, and counts as read from then on", async () => {
  const mia = { ...entity("Mia"), role: "lead", appearance: "Short hair" };
  tellEntities(mia);
  const take = (args: object = {}) =>
    call("canvas_script_asset", { scriptNodeId: "s", group: "character", name: "Mia", ...args });
  const read = () => sent()[0]?.read;
  // The pattern is anchored at the end, so the saved words must close the answer and hold nothing
  // more.
  const saved = (words: object) => new RegExp(`\n「Mia」已保存的内容：${JSON.stringify(words)}$`);
  // The call gives the role itself, so only the appearance is told back.
  expect(await take({ role: "lead" })).toMatch(saved({ appearance: "Short hair" }));
  // Nothing had been read before this call. What its own answer shows counts from the next call
  // on.
  expect(read()).toEqual({});
  tellEntities({ ...mia, appearance: "Long hair" });
  // The page now refuses, and the answer must still bring the saved words, so that the model can
  // try again with them.
  agent.answerWith(() => ({ status: "skipped", reason: "没读过" }));
  const refused = await take({ appearance: "Bald" });
  expect(refused).toContain("操作未生效：没读过");
  expect(refused).toMatch(saved({ role: "lead", appearance: "Long hair" }));
  // Long hair was saved by then, but the model had last read Short hair, and that is what goes
  // out. The difference is what shows that its words were out of date.
  expect(read()).toEqual({ role: "lead", appearance: "Short hair" });
  tellEntities({ ...mia, appearance: "Red hair" });
  // canvas_get_state tells only of entities that are in the script, so Mia has to be bound for
  // this to count as reading her.
  tellScript([], { entityIds: [mia.id] });
  await call("canvas_get_state", {});
  await take();
  expect(read()).toEqual({ role: "lead", appearance: "Red hair" });
});

test("an asset is one entity by its name, whose free places take pictures of the canvas", async () => {
  const asset = (name: string, args: object = {}) =>
    call("canvas_script_asset", { scriptNodeId: "s", group: "character", name, ...args });
  // The spaces around the name are dropped, so the saved Mia is found and no second one is made.
  expect(await asset(" Mia ", { role: "lead", refNodeIds: ["p"] })).toContain("已绑定 1 个画布参考图");
  const mia = { id: "ent_Mia", projectId: CANVAS.projectId, group: "character", name: "Mia", role: "lead" };
  // The order matters: the entity is saved before the script is bound to it and before its place
  // takes a picture.
  expect(sent()).toEqual([
    { type: "script_entity_upsert", entity: mia, read: {} },
    { type: "script_bind_entity", nodeId: "s", entityId: "ent_Mia" },
    { type: "script_assign_entity_ref", entityId: "ent_Mia", refId: "one", nodeId: "p" },
  ]);
  // Mia has one free place for two pictures. The call is refused instead of filling the one.
  expect(await asset("Mia", { refNodeIds: ["p", "q"] })).toContain("空参考槽不足：空槽 1 个 < 待绑节点 2 个");
  expect(await asset("Mia", { refNodeIds: ["s"] })).toContain("refNodeIds 含不存在或不能作为图片参考的节点：s");
  // Leo's place is taken, so no picture is made with or without generate; only the wording
  // differs. The new appearance adds the warning that frames will still use the old picture.
  for (const [generate, found] of [
    [true, "；已有参考图，跳过生成。"],
    [false, "；已有参考图。"],
  ] as const) {
    const said = await asset("Leo", { generate, appearance: "Red coat" });
    expect(said).toContain(found);
    expect(said).toContain("实体名「Leo」。分镜图仍会使用旧参考图。要换造型：");
  }
  // Throws away the operations of the calls above, so that the next look starts with Foreign.
  sent();

  // The known Foreign belongs to another project, so this one is new: it gets an id of its own and
  // one empty place called sheet. The count 99 is held to 15.
  const said = await asset("Foreign", { generate: true, imagePrompt: "Hero", count: 99 });
  // The list runs: save, bind, add the picture node, connect it, start it. The second and fourth
  // are passed over here.
  const [upsert, , picture, , run] = sent();
  const made = upsert?.entity as { id: string; refs: { id: string }[] };
  expect(made.refs).toEqual([{ id: expect.stringMatching(/^ref_.{8}$/), label: "sheet", state: "empty" }]);
  const prompt = "【角色：Foreign】\nHero";
  const scriptEntityRef = { entityId: made.id, refId: made.refs[0]?.id };
  expect(picture?.metadata).toEqual({ prompt, scriptEntityRef, count: 15 });
  expect(run).toEqual({ type: "run_generation", nodeId: picture?.id, mode: "image", prompt });
  expect(said).toContain(`并开始生成参考图（图片节点 ${picture?.id}）`);

  // Picture r is loading for Mia's place, so a second order is held back while saving and binding
  // still go out.
  tellScript([], {}, node("r", "image", { status: "loading", scriptEntityRef: { entityId: "ent_Mia", refId: "one" } }));
  expect(await asset("Mia", { generate: true })).toContain("参考图正在生成（图片节点 r），未重复提交");
  expect(sent().map(({ type }) => type)).toEqual(["script_entity_upsert", "script_bind_entity"]);

  tellScript([]);
  tellEntities({ ...entity("Mia", slot("one")), role: "lead", appearance: "Red coat" });
  // An empty role keeps the saved lead in the prompt, while the new appearance wins over Red coat.
  // Without an imagePrompt the appearance is the prompt, and without a count one picture is made.
  await asset("Mia", { generate: true, role: "", appearance: "Blue coat" });
  const order = { type: "run_generation", prompt: "【角色：Mia · lead】\nBlue coat" };
  expect(sent().slice(2)).toMatchObject([{ metadata: { count: 1 } }, { type: "connect_nodes" }, order]);
});

test("new shots take the places of old ones, and one unknown name keeps all of them out", async () => {
  const replace = (...shots: object[]) => call("canvas_script_replace_shots", { nodeId: "s", shots });
  const ids = () => ((sent()[0]?.shots ?? []) as ScriptShot[]).map(({ shotId }) => shotId);
  tellScript([shot("a"), shot("b"), shot("c")]);
  // No shot says which one it replaces, so a, b and c are taken over by place. The summary names
  // entities shot by shot, hence Mia twice.
  expect(await replace({ duration: 4.6 }, { entityRefs: ["Mia", "Leo"] }, { entityRefs: ["Mia"] })).toBe(
    "已替换脚本节点 s 全部分镜（共 3 条，沿用 3 条旧镜头身份，引用实体：Mia、Leo、Mia）。镜头已写入，生成态将由系统解除",
  );
  const [replaced, ...references] = sent();
  // A duration of 4.6 is rounded to 5.
  expect(replaced?.shots).toMatchObject([{ shotId: "a", duration: 5 }, { shotId: "b" }, { shotId: "c" }]);
  // The first shot names nobody, so only b and c get an operation for their references.
  expect(references).toEqual([
    {
      type: "script_resolve_shot_refs",
      nodeId: "s",
      shotId: "b",
      names: ["Mia", "Leo"],
      entityIds: ["ent_Mia", "ent_Leo"],
    },
    { type: "script_resolve_shot_refs", nodeId: "s", shotId: "c", names: ["Mia"], entityIds: ["ent_Mia"] },
  ]);
  // As soon as one shot names the one it replaces, the others are no longer matched by place. The
  // snapshot still holds b and c, yet the first and third shots get new ids.
  await replace({}, { replacesShotId: " a " }, {});
  expect(ids()).toEqual([expect.stringMatching(/^shot_/), "a", expect.stringMatching(/^shot_/)]);

  // Zoe is named twice but reported once, and the list of usable entities leaves out Foreign.
  expect(await replace({ entityRefs: ["Zoe", "Mia", "Zoe"] })).toMatch(
    /^实体引用未找到：Zoe。.*当前项目可用实体：Mia（角色）、Leo（角色）。$/,
  );
  expect(await replace({ replacesShotId: "a" }, { replacesShotId: "a" })).toContain(
    "replacesShotId a 被多条镜头重复使用",
  );
  expect(await replace({ replacesShotId: "z" })).toContain("replacesShotId z 在该脚本节点不存在");
  // While the script is generating, an empty list is refused.
  tellScript([], { output: { status: "generating", shots: [] } });
  expect(await replace()).toContain("生成中的脚本节点不接受空分镜");
  // Not one of the refused calls above sent an operation, not even for the names that were known.
  expect(sent()).toEqual([]);
});

test("one shot changes where it was told to, with the canvas's sounds", async () => {
  const ref = { t: "ref" as const, entityId: "ent_Mia" };
  const sound = node("v", "audio", { assetRef: { backend: "indexeddb", storageKey: "k" } as never, durationMs: 9 });
  tellScript([shot("a", { mood: "calm", descriptionRich: [ref], sfxAudio: { name: "old" } })], {}, sound);
  const update = (args: object) => call("canvas_script_update_shot", { nodeId: "s", shotId: "a", ...args });
  // An empty node id takes the sound away, and the id of an audio node puts its sound in. A field
  // that isn't given, such as mood, stays.
  expect(await update({ description: "New", sfxAudioNodeId: "", dialogueAudioNodeId: "v" })).toBe("已更新镜头 a");
  const changed = sent()[0]?.shot as ScriptShot;
  // The new text replaces the rich text, and the reference to Mia is kept behind it.
  expect(changed).toMatchObject({ mood: "calm", description: "New", descriptionRich: [{ t: "text", v: "New" }, ref] });
  expect(changed.sfxAudio).toBeUndefined();
  expect(changed.dialogueAudio).toMatchObject({ name: "v", audioNodeId: "v", durationMs: 9 });

  // Node p exists but is a picture, so it is refused by its type.
  expect(await update({ sfxAudioNodeId: "p" })).toBe("节点 p 不是音频节点");
  expect(await update({ shotId: "z" })).toBe("未找到镜头 z（节点 s）");
  expect(sent()).toEqual([]);
  // The answer shows 40 of the 50 characters and an ellipsis. The duration -3 becomes 0.
  const added = await call("canvas_script_add_shot", { nodeId: "s", description: "D".repeat(50), duration: -3 });
  expect(added).toBe(`已追加镜头（描述：${"D".repeat(40)}…）`);
  expect(sent()[0]?.shot).toMatchObject({ duration: 0, origin: "manual", composed: false });
});

test("the words and sounds of a film outlive a change of their shot, but not the user's yes to them", async () => {
  // Neither can be derived from the shot, so a change must not lose them.
  const kept = { finalPrompt: "by hand", dialogueAudio: { name: "voice", storageKey: "k" } };
  // Shot b gets exactly the prompt that buildShotVideoPrompt makes of it, which marks that prompt
  // as put together and not written by hand.
  const own = shot("b", { mood: "calm", composed: true });
  tellScript([
    shot("a", { ...own, ...kept, shotId: "a", entityRefs: ["ent_Mia"] }),
    { ...own, finalPrompt: buildShotVideoPrompt(own, [], "") },
  ]);
  const update = (shotId: string, args: object) => call("canvas_script_update_shot", { nodeId: "s", shotId, ...args });
  // Neither change touches the film: the mood is the same, the name Mia leads to the id already
  // there, and storyboardPrompt is for the still. So composed stays true.
  for (const same of [{ mood: "calm", entityRefs: ["Mia"] }, { storyboardPrompt: "still" }]) {
    expect(await update("a", same)).not.toContain("finalPrompt");
    expect(sent()[0]?.shot).toMatchObject({ ...kept, composed: true });
  }
  // Another mood or other characters do change the film. The prompt by hand is kept, composed
  // falls back to false and the answer names the shot.
  for (const other of [{ mood: "wild" }, { entityRefs: ["Leo"] }]) {
    expect(await update("a", other)).toMatch(/保留了原来的 finalPrompt.*：a$/);
    expect(sent()[0]?.shot).toMatchObject({ ...kept, composed: false });
  }
  // What the page has put together itself it puts together anew.
  expect(await update("b", { mood: "wild" })).toBe("已更新镜头 b");
  // The old prompt of b is taken out instead of kept, and the answer has no warning.
  const anew = { finalPrompt: undefined, composed: false };
  expect(sent()[0]?.shot).toMatchObject(anew);
  // Both shots change their mood, but only a has a prompt by hand and a voice. Its dialogue
  // changes too, so the answer warns of both for a and of nothing for b.
  const shots = [{ mood: "wild", dialogue: "Other words" }, { mood: "wild" }];
  const replaced = await call("canvas_script_replace_shots", { nodeId: "s", shots });
  expect(replaced).toMatch(/保留了原来的 finalPrompt.*：a。.*音频仍是原来的.*：a$/);
  expect(sent()[0]?.shots).toEqual([
    expect.objectContaining({ ...kept, composed: false }),
    expect.not.objectContaining({ finalPrompt: expect.anything() }),
  ]);
});

test("compiled prompts are written where there are any, and the others are named", async () => {
  tellScript([shot("a", { storyboardPrompt: "still", composed: true }), shot("b"), shot("c")]);
  // Shot a gets a trimmed prompt and keeps its still, because a blank storyboardPrompt changes
  // nothing. Shot b is skipped for a blank finalPrompt, and c is written: two written, one named.
  const prompts = [
    { shotId: "a", finalPrompt: " A ", storyboardPrompt: " " },
    { shotId: "b", finalPrompt: " " },
    { shotId: "c", finalPrompt: "C" },
  ];
  expect(await call("canvas_script_compile_prompts", { nodeId: "s", prompts })).toBe(
    "已回写 2 条；跳过（未找到镜头或 finalPrompt 为空）：b（finalPrompt 为空）",
  );
  // The new prompt also takes back composed, which was true before.
  expect(sent()[0]?.shot).toMatchObject({ finalPrompt: "A", storyboardPrompt: "still", composed: false });
});

test("key frames are made of the shots that lack one, with their characters' pictures, and only told when begun", async () => {
  const template = { storyboardFirst: true, imageGen: { model: "old", size: "1:1" } };
  const [mia, leo] = [{ entityRefs: ["ent_Mia"] }, { entityRefs: ["ent_Leo"] }];
  const shots = [shot("a", leo), shot("b", leo), shot("c", leo), shot("d", mia)];
  const output = { status: "done", shots: shots.map((one, index) => ({ ...one, no: index + 1 })) };
  // Shot a has a finished frame and b one in the making. The node of c is no longer on the canvas
  // and d has none, so c and d are the two that lack a frame.
  const storyboardNodes = { a: "ready", b: "running", c: "gone" };
  const frames = [
    node("ready", "image", { status: "success", storageKey: "k" }),
    node("running", "image", { status: "loading" }),
  ];
  tellScript([], { template, output: { ...output, storyboardNodes } }, ...frames);
  const make = (args: object = {}) => call("canvas_script_generate_storyboards", { scriptNodeId: "s", ...args });

  // Mia has no picture yet, which stops d. Shot c would be ready, but it is held back as well:
  // nothing is sent.
  expect(await make()).toContain("以下镜头没有就绪资产参考图，未提交分镜关键帧：#4。");
  expect(await make({ shotIds: ["a", "z"] })).toBe("镜头不存在：z");
  expect(sent()).toEqual([]);
  tellEntities(entity("Mia", slot("x", "q")), entity("Leo", slot("x", "p")));
  const managed: AgentModelEntry = {
    id: "m",
    name: "M",
    capability: "image",
    channelName: "",
    isDefault: true,
    provider: "lumavane",
  };
  agent.page.send(AGENT.setModels.channel, [managed]);
  // The page begins c and refuses d, so that the answer has to tell them apart.
  agent.answerWith(({ shotId }) =>
    shotId === "c" ? { nodeIds: ["frame"] } : { status: "skipped", reason: "已有进行中任务" },
  );
  // An empty size leaves out the 1:1 of the script's template, and the count 20 is held to 15.
  const said = await make({ size: "", count: 20 });
  // The template's model old is not among the models told, so the default m is taken.
  expect(sent()).toEqual(
    ["c", "d"].map((shotId) => ({
      type: "script_generate_storyboard",
      nodeId: "s",
      shotId,
      settings: { metadata: { model: "m", count: 15 }, managedImageModel: "m" },
    })),
  );
  // Only c counts as begun, and only its picture node is named.
  expect(said).toContain("已应用 1 条；跳过 1 条：已有进行中任务。已提交 1 个镜头的分镜关键帧生成。图片节点：frame。");
  agent.answerWith(() => ({ status: "skipped", reason: "目标白板未打开" }));
  // If no shot was begun, the answer says just that and claims no submission.
  expect(await make()).toBe("操作未生效：目标白板未打开");
  sent();

  // Her picture stands on another canvas, and the script has a model of its own.
  tellEntities(entity("Mia", slot("x", "elsewhere")));
  // Now old is known, so the script's own model goes before the default.
  agent.page.send(AGENT.setModels.channel, [managed, { ...managed, id: "old", provider: "fal", isDefault: false }]);
  await make({ shotIds: ["d"] });
  // A picture place counts as ready although its node is not on this canvas.
  expect(sent()).toMatchObject([{ shotId: "d", settings: { metadata: { model: "old", size: "1:1" } } }]);
});
