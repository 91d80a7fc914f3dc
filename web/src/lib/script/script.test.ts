/*
 * Checks how a stored script becomes a usable record, how prompts are put together from shots and
 * entities, and how pictures and films made by canvas nodes find their way back to a shot or an
 * entity. The tests hand plain objects to the functions and compare what comes back, with `node`
 * and `hero` as shared fixtures. The longer tests are chains: a slot, a record or a description
 * that one step returns goes into the next, so the order of their lines matters.
 */
import { expect, test } from "vitest";
import type { CanvasNode, NodeMetadata } from "../../types/canvas.ts";
import type { ScriptEntity, ScriptShot } from "../../types/script.ts";
import { newRefSlot, readScriptEntity } from "./entities.ts";
import {
  entityRefPatchFromNode,
  failedEntityRefOfNode,
  fillSlot,
  releaseSlot,
  shouldApplyEntityRefPatch,
} from "./entity-refs.ts";
import { imageGenMetadataPatch, videoGenMetadataPatch } from "./generation-templates.ts";
import {
  buildShotVideoPrompt,
  buildStoryboardPrompt,
  composeEntityRefPrompt,
  stripTrailingMention,
} from "./prompts.ts";
import { readScriptRecord } from "./read-record.ts";
import { createScriptShot } from "./record.ts";
import { describeShot, descriptionOf } from "./rich-text.ts";
import { addShotVideoVersion, promoteShotVideoVersion, storyboardImageStateOf } from "./shot-nodes.ts";

/**
 * The default id matters to the slot test: its queued slot waits for a node called "node", which
 * is what the finished, failed and stopped nodes there are all called.
 */
const node = (metadata: NodeMetadata, id = "node"): CanvasNode => ({
  ...{ id, type: "image", title: "", position: { x: 0, y: 0 }, width: 1, height: 1 },
  metadata,
});

test("a script that was stored wrongly is read whole, and only once", () => {
  // Nearly every field here is wrong in its own way: a wrong type, a duplicate, a number out of
  // range, a shot without an id, a film version without a number.
  const stored = {
    instruction: 5,
    entityIds: ["a", "a", 1],
    later: "kept",
    template: { shotCount: 0, imageGen: { size: " 1:1 ", count: -20.7 }, lastStep: 4 },
    output: {
      status: "???",
      storyboardNodes: { one: "image", two: 2 },
      shotVideoVersions: { one: [{ nodeId: "film", no: 1 }, { nodeId: "film" }] },
      shots: [
        { shotId: "one", no: 7, finalPrompt: 12, composed: "yes", duration: Number.NaN, sfxAudio: { name: 1 } },
        { no: 2 },
        {
          ...{ shotId: "two", duration: -5, finalPrompt: "go" },
          descriptionRich: [{ t: "text" }, { t: "ref", entityId: "a" }],
        },
      ],
    },
  };
  const script = readScriptRecord(stored);
  // Bad values give way one by one, and the rest of the record stays. The unknown key `later`
  // survives, and a count of -20.7 is read as 15. The shot without a `shotId` is dropped and the
  // others are numbered by position, so 7 becomes 1 and the third entry becomes shot 2.
  expect(script).toEqual({
    schemaVersion: 1,
    instruction: "",
    globalStyle: "",
    entityIds: ["a"],
    later: "kept",
    template: { imageGen: { size: "1:1", count: 15 } },
    output: {
      status: "idle",
      storyboardNodes: { one: "image" },
      shotVideoVersions: { one: [{ nodeId: "film", no: 1 }] },
      shots: [
        createScriptShot(1, { shotId: "one" }),
        createScriptShot(2, { shotId: "two", descriptionRich: [{ t: "ref", entityId: "a" }], finalPrompt: "go" }),
      ],
    },
  });
  // `toBe` compares identity: the same stored object must give the same result again, and a record
  // that has already been read must come back as itself.
  expect(readScriptRecord(stored)).toBe(script);
  expect(readScriptRecord(script)).toBe(script);
  // An edit of one shot leaves the others the same objects.
  const [first, second] = script.output.shots as [ScriptShot, ScriptShot];
  const shots = [{ ...first, mood: "calm" }, second];
  // The record, its output and the list of shots are all new objects here, so the second shot can
  // only stay the same if shots are recognised one by one.
  expect(readScriptRecord({ ...script, output: { ...script.output, shots } }).output.shots[1]).toBe(second);
});

test("settings for a model are taken as far as they are settings", () => {
  // A count of 0 is raised to 1, while a blank model and a size that is a number are left out
  // instead of being replaced by a default.
  expect(imageGenMetadataPatch({ count: 0, model: "  ", size: 3, quality: "high" })).toEqual({
    count: 1,
    quality: "high",
  });
  // Text is not converted to a number: "3" is dropped, not read as 3.
  expect(imageGenMetadataPatch({ count: "3" })).toEqual({});
  // For films it is the other way round: the number 5 and the boolean `true` are dropped, and the
  // text "false" is kept as text.
  expect(videoGenMetadataPatch({ seconds: 5, generateAudio: true, watermark: "false" })).toEqual({
    watermark: "false",
  });
  expect(videoGenMetadataPatch(null)).toEqual({});
});

const hero = { id: "hero", name: "小明", group: "character" } as ScriptEntity;

test("the prompt of a storyboard image names what the shot has", () => {
  const shot = createScriptShot(1, {
    ...{ shotSize: "近景", movement: "推镜", duration: 5, mood: "紧张" },
    ...{ description: "@小明 推门 @ ", entityRefs: ["gone", "hero"] },
  });
  // The camera movement is missing from the first line, though the shot has one; the film's prompt
  // further down does name it. The "gone" reference matches no entity and adds nothing, and the
  // lone "@" at the end of the description disappears.
  expect(buildStoryboardPrompt(shot, [hero], "赛博朋克")).toBe(
    "【近景 · 5s · 氛围:紧张】\n@小明 推门\n参考实体：[角色:小明]\n风格：赛博朋克",
  );
  // With no description and no known entity, a fixed sentence asks for a still moment of the
  // action.
  expect(buildStoryboardPrompt(createScriptShot(1, { entityRefs: ["gone"] }), [hero], "")).toBe(
    "静态关键帧：呈现该镜头动作的进行中瞬间",
  );
  // A prompt of the shot's own replaces the built one entirely: its spaces stay, and neither the
  // entity nor the style "x" is added.
  expect(buildStoryboardPrompt({ ...shot, storyboardPrompt: " own " }, [hero], "x")).toBe(" own ");
  expect(stripTrailingMention("a @ b@ @c @")).toBe("a b @c");
});

test("the prompt of a reference image holds everything that was filled in", () => {
  expect(composeEntityRefPrompt({ group: "scene", name: " 仓库 " })).toBe("【场景：仓库】");
  const described = { ...hero, role: "主角", appearance: "短发", imagePrompt: "全身像", consistency: " " };
  // The blank `consistency` leaves no line behind, and the image prompt stands before the
  // appearance.
  expect(composeEntityRefPrompt(described)).toBe("【角色：小明 · 主角】\n全身像\n定义：短发");
});

test("a storyboard image is waited for only while it is being made", () => {
  const task = { id: "t", submittedAt: 0 };
  const file = { status: "success", assetRef: { backend: "indexeddb", storageKey: "k" } };
  // A stored picture outweighs the status: the second case is an error, yet "ready", because one
  // of its images has a file. A pending remote task likewise turns "idle" into "generating".
  const cases: [NodeMetadata, string][] = [
    [{ ...file, status: "success" } as NodeMetadata, "ready"],
    [{ status: "error", images: [{ id: "1" }, file] } as NodeMetadata, "ready"],
    [{ status: "idle", storageKey: "k" }, "ready"],
    [{ status: "loading" }, "generating"],
    [{ status: "idle", remoteTask: { ...task, status: "pending" } }, "generating"],
    [{ status: "idle" }, "none"],
    [{ status: "error" }, "error"],
  ];
  for (const [metadata, state] of cases)
    expect(storyboardImageStateOf({ metadata }), JSON.stringify(metadata)).toBe(state);
  expect(storyboardImageStateOf(undefined)).toBe("none");
});

test("a new film is the current version, and an older one can be it again", () => {
  // Number 2 is missing on purpose: the next number is max(3, 1) + 1 = 4, whereas counting the two
  // entries would give 3 a second time.
  const versions = addShotVideoVersion(
    [
      { nodeId: "c", no: 3 },
      { nodeId: "a", no: 1 },
    ],
    "d",
  );
  expect(versions.map(({ no }) => no)).toEqual([4, 3, 1]);
  // Only the order changes. The chosen film moves to the front, and the others keep their sequence
  // behind it.
  expect(promoteShotVideoVersion(versions, "a")?.map(({ nodeId }) => nodeId)).toEqual(["a", "d", "c"]);
  expect(promoteShotVideoVersion(versions, "gone")).toBeUndefined();
});

test("a slot takes the picture that was made for it, and loses none that fails", () => {
  const scriptEntityRef = { entityId: "hero", refId: "slot" };
  const made = node({ scriptEntityRef, status: "success", storageKey: "image:new" });
  const failed = node({ scriptEntityRef, status: "error" });
  const stopped = node({ scriptEntityRef, status: "idle" });
  const old = {
    ...newRefSlot("sheet"),
    state: "ready",
    source: "canvas",
    nodeId: "old",
    storageKey: "image:old",
  } as const;
  const queued = fillSlot(old, { state: "queued", source: "generated", nodeId: "node" });
  const { patch } = entityRefPatchFromNode(made) ?? {};
  expect(patch).toEqual({ state: "ready", source: "generated", nodeId: "node", storageKey: "image:new" });
  expect(shouldApplyEntityRefPatch(queued, made)).toBe(true);
  // A node that was stopped counts as failed just like one with an error, unless the second
  // argument is `true`. A loading one is not reported.
  expect([failed, stopped].map((one) => failedEntityRefOfNode(one))).toEqual([scriptEntityRef, scriptEntityRef]);
  expect(failedEntityRefOfNode(stopped, true)).toBeUndefined();
  expect(failedEntityRefOfNode(node({ scriptEntityRef, status: "loading" }))).toBeUndefined();

  // Asked for twice: what it held first is what comes back.
  const again = fillSlot(queued, { state: "queued", source: "generated", nodeId: "node" });
  const released = releaseSlot(again);
  expect(released).toEqual({ ...old, failedNodeId: "node" });
  // The failed node is remembered in `failedNodeId`, so a picture that it delivers late is still
  // accepted.
  expect(shouldApplyEntityRefPatch(released, made)).toBe(true);
  // Meanwhile other nodes tell of the pictures that were made for it.
  const told = fillSlot(released, { state: "ready", source: "generated", nodeId: "first" });
  expect(told).toMatchObject({ nodeId: "first", failedNodeId: "node" });
  // Chosen by the user since, it is left alone.
  const chosen = fillSlot(released, { state: "ready", source: "canvas", nodeId: "third" });
  expect(shouldApplyEntityRefPatch(chosen, made)).toBe(false);
  // A slot that names no node, neither as its current nor as its failed one, takes no picture.
  expect(shouldApplyEntityRefPatch({ ...old, nodeId: undefined }, made)).toBe(false);
});

test("a character of the older form keeps its picture", () => {
  const entity = readScriptEntity({
    id: "e",
    name: "n",
    slots: { sheet: { state: "ready", source: "canvas", nodeId: "n1" } },
  });
  // The key of the older `slots` becomes the label of a reference, and the portrait that was not
  // stored is added as an empty one.
  expect(entity?.refs).toMatchObject([
    { label: "sheet", state: "ready", source: "canvas", nodeId: "n1" },
    { label: "portrait", state: "empty" },
  ]);
  expect(entity).not.toHaveProperty("slots");
  expect(readScriptEntity({ name: "nobody" })).toBeUndefined();
});

test("a film's prompt says how the shot is taken, who is in it and in which style", () => {
  const ming = { id: "ming", name: "小明", group: "character" } as ScriptEntity;
  // Nobody is called "gone", so that token adds no name and the line break before it is trimmed
  // away. Its id stays in `entityRefs` all the same.
  const described = describeShot("@[entity:ming] 推门而入\n@[entity:gone]", [ming]);
  const taken = { shotSize: "近景", angle: "平视", movement: "推镜", duration: 5, mood: "紧张" };
  const shot = createScriptShot(1, { ...taken, ...described });
  expect(shot).toMatchObject({ description: "小明 推门而入", entityRefs: ["ming", "gone"] });
  const nameOf = (id: string) => ({ ming: "小明", tom: "Tom" })[id];
  // `holdsNames` accepts this shot: the texts before the first and after the last reference are
  // empty, and the 7 characters of the description leave room for two names. The runs are
  // therefore used as they are.
  expect(descriptionOf(shot, nameOf)).toBe("@[entity:ming] 推门而入\n@[entity:gone]");
  expect(buildShotVideoPrompt(shot, [ming], "赛博朋克").split("\n")).toEqual([
    "【近景 · 平视 · 推镜 · 5s · 氛围:紧张】",
    "小明 推门而入",
    "",
    "— 实体绑定 —",
    "  [角色:小明]",
    "",
    "— 全局风格 —",
    "赛博朋克",
  ]);
  const secondLine = (said: Partial<ScriptShot>, name: string) =>
    buildShotVideoPrompt({ ...shot, ...said }, [{ ...ming, name }], "").split("\n")[1];
  const again = describeShot("夜里 @[entity:ming] 推门", [ming]);
  // The stored description still says 小明, so the new name can only come from the reference in the
  // runs.
  expect(secondLine(again, "小红")).toBe("夜里 小红 推门");
  // The agent writes names into its text, and lists them behind it.
  const ref = { t: "ref", entityId: "ming" } as const;
  const written = { description: "小明推门\n", descriptionRich: [{ t: "text", v: "小明推门\n" } as const, ref] };
  // The name is already in the text, so the reference listed behind it must not add it a second
  // time.
  expect(secondLine(written, "小明")).toBe("小明推门");
  // Whoever edits such a text finds them in their places, and changes nothing else.
  const edited = descriptionOf({ ...shot, ...written }, nameOf);
  expect(edited).toBe("@[entity:ming]推门\n");
  expect(describeShot(edited, [ming]).description).toBe("小明推门");
  const tomorrow = [{ t: "text", v: "Tomorrow" } as const, { t: "ref", entityId: "tom" } as const];
  // "Tom" is followed by a letter in "Tomorrow", so `placeOf` finds no place and the reference
  // goes to the end after a space.
  expect(descriptionOf({ ...shot, description: "Tomorrow", descriptionRich: tomorrow }, nameOf)).toBe(
    "Tomorrow @[entity:tom]",
  );
  // What was typed beside somebody who is gone stays as it is.
  const alone = describeShot("x@[entity:gone]", [ming]);
  // `holdsNames` says no, since "x" has 1 character and 1 + 0 + 1 are needed. `putInPlace` then
  // finds no name for the reference and returns the runs unchanged.
  expect(descriptionOf({ ...shot, ...alone }, nameOf)).toBe("x@[entity:gone]");
  // The text run has a gap where the name belongs, with the reference behind it; the plain
  // description, which has the name in its place, is what counts.
  expect(secondLine({ ...again, descriptionRich: [{ t: "text", v: "夜里  推门" }, ref] }, "小明")).toBe(
    "夜里 小明 推门",
  );
  const empty = createScriptShot(1, { sfx: "雨", dialogue: "走" });
  expect(buildShotVideoPrompt(empty, [], "", { storyboardFirst: true })).toBe(
    "从首帧开始：\n音效：雨\n台词：「走」\n\n— 实体绑定 —\n  （无）\n\n— 全局风格 —\n（未设置）",
  );
});
