/*
 * Checks how films are recorded as versions of a shot in the script's output. The first test makes
 * films from a film through the canvas's own generate and retry, so numbers and order come out of
 * a whole run. The second adds film nodes and connections by hand and calls noteFilmOfFrame
 * directly. Both read the result back from the script node, where expandedShotNodes names the
 * current film and shotVideoVersions lists the versions, current one first.
 */
import { expect, test } from "vitest";
import { createDefaultScript, createScriptShot } from "../../../lib/script/record.ts";
import { shotFilms } from "../../../lib/script/shot-nodes.ts";
import { scriptOf } from "../../../project/model/script-node.ts";
import type { ScriptOutput } from "../../../types/script.ts";
import { connectionBetween } from "../lineage.ts";
import { TestCanvas } from "../test-canvas.ts";
import { noteFilmOfFrame } from "./note-film.ts";

test("a film that is made from one of a shot is another version, and takes the place of no film that is there", async () => {
  const canvas = new TestCanvas();
  canvas.config = { ...canvas.config, videoModel: "s::film-script" };
  const shots = [createScriptShot(1, { shotId: "one" })];
  // There is no shotVideoVersions here, so the first note has to start the list from
  // expandedShotNodes: "first" becomes number 1 and the new film number 2.
  const output: ScriptOutput = { status: "done", shots, expandedShotNodes: { one: "first" } };
  canvas.add("script", "script", { script: { ...createDefaultScript(), output } });
  for (const [id, shotId] of Object.entries({ first: "one", "of a deleted shot": "gone" })) {
    canvas.add(id, "video", { content: "data:film", shotVideoRef: { scriptNodeId: "script", shotId } });
  }
  const outputNow = () => scriptOf(canvas.node("script"))?.output ?? output;
  const versions = () =>
    shotFilms(outputNow(), "one", new Map(canvas.nodes.map((node) => [node.id, node]))).map(({ no }) => no);
  canvas.answers = [new Error("busy")];
  // The queued error goes to this run. Its film stays in the list as number 2, since a failed film
  // can be retried in its node.
  const [second] = await canvas.generate("first", "video", "closer");
  const [third] = await canvas.generate("first", "video", "further away");
  // A new film is noted at the front, then the ready current one is promoted again: [3, 1, 2]
  // becomes [1, 3, 2].
  expect(versions()).toEqual([1, 3, 2]);
  await canvas.retry(second?.id ?? "");
  expect(versions()).toEqual([1, 3, 2]);
  expect(outputNow().expandedShotNodes).toEqual({ one: "first" });

  // With the node of number 1 gone, shotFilms begins with number 3, which now counts as the
  // current film. The entry still holds its number, so the next film gets 4 and not a number used
  // before.
  canvas.nodes = canvas.nodes.filter(({ id }) => id !== "first");
  await canvas.generate(second?.id ?? "", "video", "from above");
  expect(versions()).toEqual([3, 4, 2]);
  canvas.nodes = canvas.nodes.map((node) =>
    node.id === third?.id ? { ...node, metadata: { ...node.metadata, content: "", status: "error" } } : node,
  );
  // The current film has failed, so it isn't promoted again and the new number 5 keeps the front.
  await canvas.generate(second?.id ?? "", "video", "from below");
  expect(versions()).toEqual([5, 3, 4, 2]);

  // The script has no shot "gone", so noteFilmOfFilm returns before it writes, and no list appears
  // under that id.
  await canvas.generate("of a deleted shot", "video", "closer");
  expect(Object.keys(outputNow().shotVideoVersions ?? {})).toEqual(["one"]);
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
  // Turns shot-to-frame pairs round into frame and shot. "old one" also refers to shot "one", so
  // its reference alone doesn't tell it from the present frame.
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
  // The cat has no shotStoryboardRef and isn't counted as a frame, which leaves "frame two" as the
  // single one.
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
  // The order is that of the canvas's nodes, not of the versions. Films that were turned away get
  // no shotVideoRef either.
  const bound = canvas.nodes.filter(({ metadata }) => metadata.shotVideoRef).map(({ id }) => id);
  expect(bound).toEqual(["first", "with the cat", "again"]);
});
