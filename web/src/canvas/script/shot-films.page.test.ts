/*
 * Runs the making of shot films and storyboard frames against a test canvas that records what was
 * asked of the services, the notices and the nodes. A canvas is built with one script, whose shots
 * share a character pictured by the node "cat"; films or frames are then made, and versions,
 * connections and notices are compared. Entities and remote tasks live in stores shared between
 * tests, so they are reset around them. Timers are real, so batches of frames take their actual
 * pauses.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { useRemoteTaskStore } from "../../generation/tasks/task-store.ts";
import { createDefaultScript, createScriptShot } from "../../lib/script/record.ts";
import { shotFilms } from "../../lib/script/shot-nodes.ts";
import { scriptOf, withOutput, withScript } from "../../project/model/script-node.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { RemoteMediaTask } from "../../types/remote-task.ts";
import type { ScriptRecord, ScriptShot } from "../../types/script.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { startStoryboard } from "../agent/start-run.ts";
import { TestCanvas } from "../generation/test-canvas.ts";
import { expandScript } from "./expand-script.ts";
import { generateShotFilm, switchShotFilm } from "./shot-films.ts";
import { generateShotFrames } from "./shot-frames.ts";

// Replaces one function and keeps the rest of the module. Vitest hoists this call above the
// imports, so the code under test gets the replacement too.
vi.mock("../../project/media/project-assets.ts", async (original) => ({
  ...(await original<object>()),
  // The address shows which stored file was used: the key "image:cat" becomes "data:image:cat",
  // which the expected pictures below rely on.
  resolveCanvasAssetUrl: async (ref?: { storageKey: string }) => (ref?.storageKey ? `data:${ref.storageKey}` : ""),
}));

// The notices are compared with their English wording, so the language has to be set before the
// first test.
beforeAll(() => setUiLanguage("en-US"));
afterAll(() => setUiLanguage("zh-CN"));
beforeEach(() => useScriptEntityStore.setState({ entities: [] }));

/**
 * A sound with a stored file but no node on the canvas; making or expanding a film has to place
 * one for it.
 */
const uploaded = (name: string) => ({ name, storageKey: `audio:${name}` });

/** A script of confirmed shots that begins with a picture of the cat. */
function canvasWith(shots: Partial<ScriptShot>[], template: ScriptRecord["template"] = {}): TestCanvas {
  const canvas = new TestCanvas();
  canvas.config = { ...canvas.config, videoModel: "s::film-script" };
  const refs = [{ id: "ref", label: "sheet", state: "ready" as const, source: "canvas" as const, nodeId: "cat" }];
  const id = useScriptEntityStore.getState().upsertEntity({ projectId: "p", group: "character", name: "Tom", refs });
  // The given fields are spread last and win over the defaults: composed: false makes a draft, and
  // an empty entityRefs a shot without references. The third shot gets the prompt "shot 3".
  const all = shots.map((shot, index) =>
    createScriptShot(index + 1, { composed: true, finalPrompt: `shot ${index + 1}`, entityRefs: [id], ...shot }),
  );
  const script = {
    ...createDefaultScript(),
    entityIds: [id],
    template,
    output: { status: "done" as const, shots: all },
  };
  canvas.add("script", "script", { script });
  canvas.add("cat", "image", { content: "data:cat", storageKey: "image:cat", status: "success" });
  return canvas;
}
const outputOf = (canvas: TestCanvas) => {
  const output = scriptOf(canvas.node("script"))?.output;
  if (!output) throw new Error("no script");
  return output;
};
/**
 * Lists the films with the current one first. The map is built from the nodes as they are now, so
 * a film that was deleted drops out of the list.
 */
const filmsOf = (canvas: TestCanvas, shotId: string) =>
  shotFilms(outputOf(canvas), shotId, new Map(canvas.nodes.map((node) => [node.id, node])));
/** Edits all shots of the script as it stands. */
function editShots(canvas: TestCanvas, edit: (shot: ScriptShot, index: number) => ScriptShot): void {
  canvas.nodes = withScript(canvas.nodes, "script", ({ output, ...script }) => ({
    ...script,
    output: { ...output, shots: output.shots.map(edit) },
  }));
}
const make = (canvas: TestCanvas, shotId: string, settings?: CanvasNode["metadata"]) =>
  generateShotFilm(canvas.host, "script", shotId, { services: canvas.services, settings });
/**
 * Lineage lines are left out, because they tell which version came before and not what a film is
 * made from.
 */
const sourcesOf = (canvas: TestCanvas, id: string | undefined) =>
  canvas.connections
    .filter(({ toNodeId, lineage }) => toNodeId === id && !lineage)
    .map(({ fromNodeId }) => canvas.node(fromNodeId).title);

test("a shot's films are versions with numbers of their own, each made from its references and settings", async () => {
  const canvas = canvasWith([{ shotId: "one", shotSize: "近景" }], { videoGen: { seconds: "5" } });
  await make(canvas, "one");
  await make(canvas, "one", { seconds: "8" });
  // The first film takes its 5 seconds from the script's template, the second its 8 from the
  // settings passed in.
  expect(canvas.asked.map(({ prompt, pictures, config }) => [prompt, pictures, config.videoSeconds])).toEqual([
    ["shot 1", ["data:image:cat"], "5"],
    ["shot 1", ["data:image:cat"], "8"],
  ]);
  const [second, first] = filmsOf(canvas, "one");
  expect([second?.no, first?.no, second?.node.title]).toEqual([2, 1, "镜头 1 · 近景"]);
  expect(sourcesOf(canvas, second?.node.id)).toEqual(["cat"]);
  // The first film hangs on the script itself. The second is tied to the first by a lineage line
  // instead, so just the cat shows among its sources.
  expect(sourcesOf(canvas, first?.node.id)).toEqual(["script", "cat"]);

  switchShotFilm(canvas.host, "script", "one", first?.node.id ?? "");
  await make(canvas, "one");
  // Version 1 was made current, so the third film copies its 5 seconds and not the 8 of version 2.
  // The new one goes to the front, and the rest keep their order: 3, 1, 2.
  expect(filmsOf(canvas, "one").map(({ no }) => no)).toEqual([3, 1, 2]);
  expect(canvas.asked.at(-1)?.config.videoSeconds).toBe("5");
  expect(outputOf(canvas).expandedShotNodes?.one).toBe(filmsOf(canvas, "one")[0]?.node.id);
});

test("a film that can't begin leaves nothing behind, and one that is refused can be asked for again", async () => {
  const canvas = canvasWith([{ shotId: "one" }, { shotId: "draft", composed: false }]);
  const before = canvas.nodes;
  const { config } = canvas;
  canvas.config = { ...config, channels: [] };
  await make(canvas, "one");
  await make(canvas, "draft");
  // The settings open once, for the confirmed shot without a channel; the draft is turned away
  // before a model is looked for.
  expect([canvas.settingsOpened, canvas.nodes, canvas.asked]).toEqual([1, before, []]);

  canvas.config = config;
  canvas.answers = [new Error("refused")];
  // The first call has placed no film yet when the second begins, so the node can't show that work
  // is under way. The claim from expectForShot holds the second one back.
  await Promise.all([make(canvas, "one"), make(canvas, "one")]);
  expect(canvas.asked).toHaveLength(1);
  expect(filmsOf(canvas, "one").map(({ node }) => node.metadata.status)).toEqual(["error"]);
  // The refused film counts as an empty place, so the retry fills it and stays number 1.
  await make(canvas, "one");
  expect(filmsOf(canvas, "one").map(({ no, node }) => [no, node.metadata.status])).toEqual([[1, "success"]]);
});

test.each([
  ["takes the place of one that its service has given up", true, [1]],
  ["leaves one alone that its service may still have", false, [2, 1]],
])("a new film %s", async (_, hasNoResult, versions) => {
  const canvas = canvasWith([{ shotId: "one" }]);
  await expandScript(canvas.host, "script");
  const place = filmsOf(canvas, "one")[0]?.node.id;
  const task = { id: "task", status: "failed" as const, submittedAt: 1 };
  // The node and this record share the id "task". Both cases have a failed node, and hasNoResult
  // alone decides whether its place may be reused.
  const record = { ...task, capability: "video", remoteTaskId: "there", hasNoResult } as RemoteMediaTask;
  useRemoteTaskStore.setState({ tasks: [record] });
  canvas.nodes = canvas.nodes.map((node) =>
    node.id === place ? { ...node, metadata: { ...node.metadata, status: "error", remoteTask: task } } : node,
  );
  await make(canvas, "one");
  expect(filmsOf(canvas, "one").map(({ no }) => no)).toEqual(versions);
  expect(filmsOf(canvas, "one")[0]?.node.metadata.status).toBe("success");
  // The store outlives this test, and beforeEach empties just the entities.
  useRemoteTaskStore.setState({ tasks: [] });
});

test("a film keeps the place that the user gave it, and what he connected, but no sound that its shot has lost", async () => {
  const sfxAudio = { name: "rain", audioNodeId: "rain" };
  const canvas = canvasWith([{ shotId: "one", sfxAudio }]);
  canvas.add("rain", "audio", { content: "data:rain", status: "success" });
  canvas.add("moves", "text", { content: "slowly" });
  await expandScript(canvas.host, "script");
  const place = filmsOf(canvas, "one")[0]?.node.id ?? "";
  // It was put on top of something, into a group.
  const { position } = canvas.node("moves");
  // The middle is compared, not the corner, since a film may change its height: y 0 with height
  // 200 and y 50 with height 100 both have their middle at 100.
  const middle = () => canvas.node(place).position.y + canvas.node(place).height / 2;
  canvas.nodes = canvas.nodes.map((node) =>
    node.id === place ? { ...node, position, metadata: { ...node.metadata, groupId: "group" } } : node,
  );
  canvas.connect(`moves>${place}`);
  const before = middle();
  expect(sourcesOf(canvas, place)).toEqual(["script", "cat", "rain", "moves"]);
  // The rain node stays on the canvas; it is its line into the film that has to go.
  editShots(canvas, (shot) => ({ ...shot, sfxAudio: undefined }));

  await make(canvas, "one");
  expect(canvas.node(place).metadata).toMatchObject({ status: "success", groupId: "group" });
  expect(middle()).toBe(before);
  expect(sourcesOf(canvas, place).sort()).toEqual(["cat", "moves", "script"]);
  await make(canvas, "one");
  // The place is filled by now, so this is a second version: lineage replaces the line from the
  // script, while the user's own text is carried over.
  expect(sourcesOf(canvas, filmsOf(canvas, "one")[0]?.node.id).sort()).toEqual(["cat", "moves"]);

  // What the studio shows once the newest one is deleted is the current film for all that follows.
  canvas.nodes = canvas.nodes.filter(({ id }) => id !== filmsOf(canvas, "one")[0]?.node.id);
  // With version 2 gone, version 1 is the current film again, so expanding updates it and creates
  // nothing.
  await expandScript(canvas.host, "script");
  expect(canvas.notices.at(-1)).toBe("Updated 1 video node, created 0");
  expect(filmsOf(canvas, "one").map(({ no, node }) => [no, node.id])).toEqual([[1, place]]);
});

test("with storyboards first a film waits for its frame, and begins with it", async () => {
  const canvas = canvasWith([{ shotId: "one" }], { storyboardFirst: true });
  await make(canvas, "one");
  expect(canvas.asked).toEqual([]);
  expect(canvas.notices).toEqual([expect.stringContaining("Storyboard not ready yet")]);
  const shotVideoRef = { scriptNodeId: "script", shotId: "one" };
  // This film is started through its group and not through the shot, and has to wait for the frame
  // just the same.
  canvas.add("film", "video", { groupId: "group", prompt: "shot 1", shotVideoRef });
  await canvas.startFilms("group");
  expect([canvas.notices.at(-1), canvas.asked]).toEqual([expect.stringContaining("1 shot skipped"), []]);
  await canvas.draw("script", "one", { services: canvas.services });
  await make(canvas, "one");
  // The frame stands in for the cat's picture: once it is ready, the character's picture is no
  // longer sent.
  expect(canvas.asked.at(-1)).toMatchObject({ what: "film", pictures: ["data:kept:data:edit-1"] });
});

test("the footer gives each confirmed shot its film with its sounds once, and leaves them alone the next time", async () => {
  const canvas = canvasWith([
    { shotId: "one", sfxAudio: uploaded("rain") },
    { shotId: "two", dialogueAudio: uploaded("hello") },
    { shotId: "draft", composed: false },
  ]);
  await make(canvas, "one");
  await make(canvas, "two");
  // Both films and their sounds exist already, so the footer updates two nodes and must not add a
  // second rain or hello.
  expect(await expandScript(canvas.host, "script")).toBe(true);
  expect(canvas.notices.at(-1)).toBe("Updated 2 video nodes, created 0");
  const sounds = () => canvas.nodes.filter(({ type }) => type === "audio").map(({ title }) => title);
  const sources = () => ["one", "two"].map((shotId) => sourcesOf(canvas, filmsOf(canvas, shotId)[0]?.node.id));
  expect([sounds(), sources()]).toEqual([
    ["rain", "hello"],
    [
      ["script", "cat", "rain"],
      ["script", "cat", "hello"],
    ],
  ]);

  // Another sound, a new prompt, and a shot that is confirmed now.
  const edits = [{ sfxAudio: uploaded("wind") }, { finalPrompt: "new" }, { composed: true }];
  // Edits go by position: shot one gets the wind, two the new prompt, and the draft is confirmed.
  editShots(canvas, (shot, index) => ({ ...shot, ...edits[index] }));
  await expandScript(canvas.host, "script");
  expect(canvas.notices.at(-1)).toBe("Updated 2 video nodes, created 1, 1 audio");
  expect([sounds(), sources()[0]]).toEqual([
    ["wind", "hello"],
    ["script", "cat", "wind"],
  ]);
  // A new prompt is written into a finished film without making it again, which is why the count
  // of requests below stays at two.
  expect(filmsOf(canvas, "two")[0]?.node.metadata).toMatchObject({ prompt: "new", status: "success" });
  expect(filmsOf(canvas, "draft")[0]?.node.metadata).toMatchObject({ prompt: "shot 3", status: "idle" });
  expect(canvas.asked).toHaveLength(2);
});

test("the frames that are missing are made together, but one that its service may still have is fetched", async () => {
  const canvas = canvasWith([{ shotId: "one" }, { shotId: "two" }, { shotId: "bare", entityRefs: [] }], {
    storyboardFirst: true,
  });
  canvas.add("frame", "image", { status: "error" });
  // Binds shot one to the failed frame, so the batch tries to fetch that before it would order
  // another.
  canvas.nodes = withOutput(canvas.nodes, "script", () => ({ storyboardNodes: { one: "frame" } }));
  canvas.recovers = true;
  const { services } = canvas;
  await generateShotFrames(canvas.host, "script", ["one", "two", "bare"], { services, isBatch: true });
  // Bare shots are told first, since they are left out before the queue is counted. The count of 2
  // includes the frame that is merely fetched.
  expect(canvas.notices).toEqual([
    expect.stringContaining("No reference images for shot 3"),
    "Started generating storyboards for 2 shots",
  ]);
  expect(canvas.asked).toHaveLength(1);
  expect(outputOf(canvas).storyboardNodes).toEqual({ one: "frame", two: expect.stringMatching(/^image-/) });
  // Whoever asks for this one gets another.
  await generateShotFrames(canvas.host, "script", ["one"], { services });
  // Without isBatch neither a present frame nor a fetch is considered, so a new picture is ordered
  // at once.
  expect(canvas.asked).toHaveLength(2);
});

test("a frame that the user or the agent has had made meanwhile isn't made again for the other", async () => {
  const canvas = canvasWith([{ shotId: "one" }, { shotId: "two" }, { shotId: "three" }], { storyboardFirst: true });
  const { services, host } = canvas;
  const agentAskedAt = performance.now();
  let finish = (_: string) => {};
  canvas.answers = [
    new Promise((resolve) => {
      // A promise runs its executor immediately, so finish is the real resolver before anything is
      // drawn. It keeps the third frame unfinished until the test lets it go.
      finish = resolve;
    }),
  ];
  const third = canvas.draw("script", "three", { services });
  // The third frame has to be under way before the batch starts.
  await vi.waitFor(() => expect(canvas.asked).toHaveLength(1));
  const together = generateShotFrames(host, "script", ["one", "two", "three"], { services, isBatch: true });
  // Shot two has its turn 800 ms into the batch. Drawn during that pause, it is found ready and
  // skipped; shot three, due at 1600 ms, is found generating.
  await canvas.draw("script", "two", { services });
  await together;
  finish("data:three");
  await third;
  // One request for each shot: three and two were drawn on their own, and the batch ordered just
  // one. The notice still says 3, as it is sent before the turns come.
  expect(canvas.asked).toHaveLength(3);
  expect(canvas.notices).toEqual(["Started generating storyboards for 3 shots"]);

  // Whatever is begun for the agent now can't be: no model is set up.
  canvas.config = { ...canvas.config, channels: [] };
  // Without a channel, a request that gets past the check for the user's frame ends with the
  // missing model, so the reason shows how far it came.
  const forAgent = async (shotId: string, askedAt: number) =>
    (await startStoryboard(host, { type: "script_generate_storyboard", nodeId: "script", shotId }, askedAt)).reason;
  // The batch noted shot one as the user's after the agent had asked, so that request is turned
  // down. A later one gets through, as does the one for shot two, which was drawn outside the
  // batch.
  expect(await forAgent("one", agentAskedAt)).toContain("用户刚刚已自行准备好");
  expect(await forAgent("one", performance.now())).toContain("模型尚未配置");
  expect(await forAgent("two", agentAskedAt)).toContain("模型尚未配置");
});
