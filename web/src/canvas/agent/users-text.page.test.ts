/*
 * Checks that an agent's operations leave alone what the user has written and the agent hasn't
 * read. The cases go through `applyAgentOps` on an open canvas and compare the outcome of each
 * operation with what then stands on the board or in the entity store. They cover a text node, a
 * character of the script and single shots. The order of typing, reading and asking matters
 * throughout, since the guard compares their times.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createDefaultScript, createScriptShot } from "../../lib/script/record.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { scriptOf, withScript } from "../../project/model/script-node.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { ScriptShot } from "../../types/script.ts";
import { writeText } from "../open/actions/change-node.ts";
import { lentCanvas } from "../open/canvas-host.ts";
import { type CanvasSession, openSession } from "../open/canvas-session.ts";
import { applyAgentOps } from "./apply-agent-ops.ts";
import { noteRead } from "./users-text.ts";

beforeAll(registerBuiltinNodeTypes);

let canvasId = "";
let session: CanvasSession | null = null;
/**
 * Stands in for the field the user types in: with the focus here he is still writing, and `blur`
 * means he has left.
 */
const box = document.createElement("textarea");
/**
 * The shot ids come back in the name of the typed field below. The cast is needed because `map`
 * gives an array of unknown length.
 */
const [first, second] = ["one", "two"].map((shotId) => createScriptShot(0, { shotId, finalPrompt: "" })) as [
  ScriptShot,
  ScriptShot,
];

beforeEach(async () => {
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  const { createProject, updateCanvas } = useProjectStore.getState();
  const { projectId, canvasId: id } = createProject("p");
  canvasId = id;
  const script = { ...createDefaultScript(), output: { status: "done", shots: [first, second] } };
  // The type serves as id, so the nodes are called "text" and "script" in the operations.
  const node = (type: string, metadata = {}) => ({ ...createCanvasNode(type, { x: 0, y: 0 }, metadata), id: type });
  updateCanvas(projectId, id, { nodes: [node("text"), node("script", { script })] });
  session = openSession(projectId, id);
  document.body.append(box);
  box.focus();
});
afterEach(() => {
  session?.close();
  box.remove();
  // The character test takes the first project in the store for its own, so none may be left over.
  useProjectStore.setState({ projects: [] });
});

/**
 * Looked up at each call, because every test opens a canvas of its own.
 */
const board = () => lentCanvas(canvasId)?.board as NonNullable<ReturnType<typeof lentCanvas>>["board"];
/**
 * Gives "applied" or else the reason, so that one list shows which operations went through and why
 * others didn't.
 */
const apply = async (...ops: object[]) =>
  (await applyAgentOps(canvasId, ops)).map(({ status, reason }) => (status === "applied" ? status : reason));
const isWriting = expect.stringContaining("用户正在编辑");

test("the agent leaves a text alone in which the user writes, until it has read it or he has left", async () => {
  const write = { type: "update_node", id: "text", metadata: { content: "the agent's" } };
  const move = { type: "update_node", id: "text", patch: { position: { x: 9, y: 9 } } };
  expect(await apply(write)).toEqual(["applied"]);
  writeText(board(), "text", "mine");
  // Each operation is judged by whether the typed text differs after it. Moving the node leaves
  // the text as it was and passes; deleting the node takes the text away and is refused.
  expect(await apply(write, move, { type: "delete_node", ids: ["text"] })).toEqual([isWriting, "applied", isWriting]);
  expect(board().node("text")).toMatchObject({ position: { x: 9 }, metadata: { content: "mine" } });
  // From here his text counts as read, so the agent may replace it although the focus is still in
  // the box.
  noteRead(canvasId, performance.now());
  expect(await apply(write)).toEqual(["applied"]);
  // Taken before the user writes again, so that his new text falls after the asking.
  const askedAt = performance.now();
  writeText(board(), "text", "mine again");
  box.blur();
  // The focus is gone, so only the time of asking still protects the text. The same write without
  // that time goes through below.
  const [late] = await applyAgentOps(canvasId, [write], askedAt);
  expect(late?.reason, "asked before he wrote it").toEqual(isWriting);
  expect(await apply(write)).toEqual(["applied"]);
});

test("what is said about a character stands until the agent has read it, and no picture shows another", async () => {
  const { upsertEntity, mergeEntities, entitiesByProject } = useScriptEntityStore.getState();
  const projectId = useProjectStore.getState().projects[0]?.id ?? "";
  const id = upsertEntity({ projectId, group: "character", name: "Mia", appearance: "short hair" });
  // `read` is what the agent believes to stand there; it is compared with what does.
  const say = (entity: object, read?: object) => ({ type: "script_entity_upsert", entity: { id, ...entity }, read });
  const write = (read?: object) => say({ appearance: "long hair" }, read);
  // These build on the new description: once that is refused, they must not run on their own,
  // least of all the paid picture.
  const others = [
    { type: "script_bind_entity", nodeId: "script", entityId: id },
    { type: "add_node", id: "picture", nodeType: "image" },
    { type: "run_generation", nodeId: "picture", mode: "image", prompt: "long hair" },
  ];
  // Asked at time 0, so the character entered above counts as said after the asking.
  const asked = async (...ops: object[]) => (await applyAgentOps(canvasId, ops, 0)).map(({ status }) => status);
  const before = board().getState().nodes;
  // The agent claims to have read "no hair" where "short hair" stands, so its write is refused,
  // and the three that follow with it.
  expect(await asked(write({ appearance: "no hair" }), ...others)).toEqual(Array(4).fill("skipped"));
  // The very same array, so not even the new node was added for a moment and left.
  expect(board().getState().nodes).toBe(before);
  // What is left blank is free, and what stays as it is.
  expect(await asked(say({ appearance: "short hair", role: "lead" }), ...others.slice(0, 1))).toEqual(
    Array(2).fill("applied"),
  );
  // Now `read` matches what stands, and the write goes through.
  expect(await asked(write({ appearance: "short hair" }))).toEqual(["applied"]);
  // The role set earlier is kept: an operation changes only the fields it names.
  expect(entitiesByProject(projectId)).toMatchObject([{ role: "lead", appearance: "long hair" }]);
  // Without a time of asking there is nothing to compare with, so neither `read` nor a wait is
  // needed.
  expect(await apply(say({ appearance: "a plug-in's" }))).toEqual(["applied"]);
  // `afterEach` empties only the projects; the characters are in another store.
  mergeEntities(() => []);
});

test("of a script's shots only the text that the user writes is left alone", async () => {
  const shots = () => scriptOf(board().node("script"))?.output.shots.map(({ finalPrompt }) => finalPrompt);
  const polish = (shot: ScriptShot, finalPrompt = "polished") => ({
    ...{ type: "script_upsert_shot", nodeId: "script" },
    shot: { ...shot, finalPrompt },
  });
  const mine = { ...first, finalPrompt: "mine" };
  // `typedInto` marks the edit as the user's typing. Its name is node id, shot id and field, which
  // is how the guard finds the text again.
  board().edit(
    ({ nodes }) => ({
      nodes: withScript(nodes, "script", (now) => ({ ...now, output: { ...now.output, shots: [mine, second] } })),
    }),
    { typedInto: "script:one:finalPrompt" },
  );
  const replace = { type: "script_replace_shots", nodeId: "script", shots: [second] };
  // The last one touches the very shot he writes in, but only its mood: with the prompt still
  // "mine" it passes. Replacing the shots would drop shot "one" and its text.
  expect(await apply(polish(first), polish(second), replace, polish({ ...mine, mood: "calm" }, "mine"))).toEqual([
    ...[isWriting, "applied", isWriting, "applied"],
  ]);
  expect(shots()).toEqual(["mine", "polished"]);
  const refs = { type: "script_resolve_shot_refs", nodeId: "script", shotId: "two", names: [] };
  expect(await apply(refs)).toEqual(["applied"]);
  // The references passed alone just before; behind a refused replacement in the same batch they
  // are held back too.
  expect(await apply(replace, refs)).toEqual([isWriting, isWriting]);
});
