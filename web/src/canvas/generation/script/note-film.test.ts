import { expect, test } from "vitest";
import { createDefaultScript, createScriptShot } from "../../../lib/script/record.ts";
import { scriptOf } from "../../../project/model/script-node.ts";
import { connectionBetween } from "../lineage.ts";
import { TestCanvas } from "../test-canvas.ts";
import { noteFilmOfFrame } from "./note-film.ts";

test("a film that is made from one of a shot is the shot's newest version, and made again in its place it stays that", async () => {
  const canvas = new TestCanvas();
  canvas.config = { ...canvas.config, videoModel: "s::film-script" };
  const shots = [createScriptShot(1, { shotId: "one" })];
  const output = { status: "done" as const, shots, expandedShotNodes: { one: "first" } };
  canvas.add("script", "script", { script: { ...createDefaultScript(), output } });
  for (const [id, shotId] of Object.entries({ first: "one", "of a deleted shot": "gone" })) {
    canvas.add(id, "video", { content: "data:film", shotVideoRef: { scriptNodeId: "script", shotId } });
  }
  canvas.answers = [new Error("busy")];
  const [second] = await canvas.generate("first", "video", "closer");
  const [third] = await canvas.generate("first", "video", "further away");
  await canvas.retry(second?.id ?? "");
  await canvas.generate("of a deleted shot", "video", "closer");

  expect(canvas.asked).toHaveLength(4);
  expect(scriptOf(canvas.node("script"))?.output).toMatchObject({
    expandedShotNodes: { one: third?.id },
    shotVideoVersions: {
      one: [
        { nodeId: third?.id, no: 3 },
        { nodeId: second?.id, no: 2 },
        { nodeId: "first", no: 1 },
      ],
    },
  });
  expect(Object.keys(scriptOf(canvas.node("script"))?.output.shotVideoVersions ?? {})).toEqual(["one"]);
});

test("a film of one shot's present storyboard image is the shot's newest version, any other film is none", () => {
  const canvas = new TestCanvas();
  const shots = ["one", "two"].map((shotId, index) => createScriptShot(index + 1, { shotId }));
  const storyboardNodes = { one: "frame one", two: "frame two" };
  const earlierStoryboardNodes = { one: ["old one"] };
  const output = { status: "done" as const, shots, storyboardNodes, earlierStoryboardNodes };
  canvas.add("script", "script", { script: { ...createDefaultScript(), output } });
  const picture = { content: "data:x", storageKey: "image:x", status: "success" as const };
  canvas.add("cat", "image", picture);
  for (const [id, shotId] of [...Object.entries(storyboardNodes), ["one", "old one"]].map(([shot, frame]) => [
    frame,
    shot,
  ])) {
    canvas.add(`${id}`, "image", { ...picture, shotStoryboardRef: { scriptNodeId: "script", shotId } });
  }
  const film = (id: string, ...frames: string[]) => {
    canvas.add(id, "video", {});
    canvas.connections = [...canvas.connections, ...frames.map((frame) => connectionBetween(frame, id))];
    noteFilmOfFrame(canvas.host, id);
  };
  film("first", "frame one");
  film("of both", "frame one", "frame two");
  film("of the old one", "old one");
  film("of the cat", "cat");
  film("with the cat", "cat", "frame two");
  film("again", "frame one");
  // Where it has failed it is made anew in the same node.
  noteFilmOfFrame(canvas.host, "again");

  expect(scriptOf(canvas.node("script"))?.output).toMatchObject({
    expandedShotNodes: { one: "again", two: "with the cat" },
    shotVideoVersions: {
      one: [
        { nodeId: "again", no: 2 },
        { nodeId: "first", no: 1 },
      ],
      two: [{ nodeId: "with the cat", no: 1 }],
    },
  });
  const bound = canvas.nodes.filter(({ metadata }) => metadata.shotVideoRef).map(({ id }) => id);
  expect(bound).toEqual(["first", "with the cat", "again"]);
});
