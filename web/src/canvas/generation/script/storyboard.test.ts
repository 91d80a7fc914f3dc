/*
 * Checks generateShotStoryboard through TestCanvas, whose draw and retry stand for the user's
 * presses. Characters live in the shared entity store, while shots and their current images live
 * in the script node, so a test fills both before it draws. The canvas records what was asked, the
 * notices and the settings that were opened; queued answers make a run fail. Contents such as
 * "data:edit-4" count the requests, refused ones included.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createScriptShot } from "../../../lib/script/record.ts";
import { findStoryboardNode } from "../../../lib/script/shot-nodes.ts";
import { scriptOf } from "../../../project/model/script-node.ts";
import { useScriptEntityStore } from "../../../project/store/script-entity-store.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { EntityRefSource, ScriptShot } from "../../../types/script.ts";
import { setUiLanguage } from "../../../ui/i18n/runtime.ts";
import { TestCanvas } from "../test-canvas.ts";

/** Shows every picture but those that are gone. */
class FakeImage extends EventTarget {
  naturalWidth = 1000;
  naturalHeight = 500;
  set src(url: string) {
    // The event comes in a microtask, so listeners added right after src is set still hear it.
    queueMicrotask(() => this.dispatchEvent(new Event(url.includes("gone") ? "error" : "load")));
  }
}

beforeAll(() => {
  vi.stubGlobal("localStorage", { setItem() {}, getItem: () => null });
  vi.stubGlobal("Image", FakeImage);
  // Notices and titles are compared as English text below.
  setUiLanguage("en-US");
});
afterAll(() => {
  setUiLanguage("zh-CN");
  vi.unstubAllGlobals();
});
// The store outlives a test, and characters left in it would be found by the next one.
beforeEach(() => useScriptEntityStore.setState({ entities: [] }));

/** A character with one picture. */
function character(name: string, source: EntityRefSource): string {
  const refs = [{ id: "ref", label: "sheet", ...source }];
  return useScriptEntityStore.getState().upsertEntity({ projectId: "project", group: "character", name, refs });
}
const onCanvas = (nodeId: string): EntityRefSource => ({ state: "ready", source: "canvas", nodeId });

function canvasWith(...shots: Partial<ScriptShot>[]): TestCanvas {
  const canvas = new TestCanvas();
  const output = { status: "done" as const, shots: shots.map((shot, index) => createScriptShot(index + 1, shot)) };
  canvas.add("script", "script", {
    script: { schemaVersion: 1, instruction: "", globalStyle: "", entityIds: [], output },
  });
  canvas.add("cat", "image", { content: "data:cat", status: "success" });
  return canvas;
}
/**
 * Reads the id that the script names, even if that node has failed. findStoryboardNode, used
 * further down, can answer with an earlier image instead.
 */
const frameOf = (canvas: TestCanvas, shotId: string): CanvasNode | undefined => {
  const id = scriptOf(canvas.node("script"))?.output.storyboardNodes?.[shotId];
  return canvas.nodes.find((node) => node.id === id);
};

test("a storyboard image is made from the shot's characters, and a new one from them again", async () => {
  const entityRefs = [character("Tom", onCanvas("cat"))];
  const canvas = canvasWith({ shotId: "one", entityRefs, description: "runs", shotSize: "近景" });
  canvas.nodes = canvas.nodes.map((node) => ({ ...node, position: { x: 0, y: 0 } }));
  const placed: string[] = [];
  const onPlaced = (id: string) => {
    // Added before the check, so the length less one is the number of requests made earlier: 0 for
    // the first image, 1 for the second.
    placed.push(id);
    // Whoever is told finds it in the script, and nothing was asked yet.
    expect([frameOf(canvas, "one")?.id, canvas.asked.length]).toEqual([id, placed.length - 1]);
  };
  await canvas.draw("script", "one", { onPlaced });
  const first = frameOf(canvas, "one");
  expect(first).toMatchObject({
    title: "Storyboard 1",
    metadata: { status: "success", shotStoryboardRef: { scriptNodeId: "script", shotId: "one" } },
  });
  expect(canvas.connections.map(({ fromNodeId, toNodeId }) => [fromNodeId, toNodeId])).toEqual([
    ["script", first?.id],
    ["cat", first?.id],
  ]);
  // Settings given here replace those of the script's template. The pictures and the prompt stay
  // the same, so the second image is again made from the cat and not from the first image.
  await canvas.draw("script", "one", { onPlaced, settings: { quality: "high" } });
  expect(canvas.asked.map(({ pictures, prompt }) => [pictures, prompt])).toEqual(
    Array(2).fill([["data:cat"], "【近景】\nruns\n参考实体：[角色:Tom]"]),
  );
  expect(canvas.asked.map(({ config }) => config.quality)).toEqual(["auto", "high"]);
  const second = frameOf(canvas, "one");
  // The first node holds a picture and is no empty place, so the new image gets a node of its own,
  // placed below it.
  expect(second?.id).not.toBe(first?.id);
  expect(canvas.node(first?.id ?? "").metadata.content).toBe("data:edit-1");
  expect(second?.position.y).toBeGreaterThan((first?.position.y ?? 0) + (first?.height ?? 0));
});

test("a refused image leaves the one before in its place, until a retry brings it", async () => {
  const canvas = canvasWith({ shotId: "one", entityRefs: [character("Tom", onCanvas("cat"))] });
  // While the new image is loading it is the current one. Once it has failed, the search falls
  // back to the last good image, though storyboardNodes still names the failed node.
  const current = () => {
    const { output } = scriptOf(canvas.node("script")) ?? {};
    return output && findStoryboardNode(output, "one", (id) => canvas.nodes.find((node) => node.id === id));
  };
  await canvas.draw("script", "one");
  const first = current()?.id;
  const refuse = () => {
    canvas.answers = [new Error("refused")];
    return canvas.draw("script", "one", { onPlaced: () => expect(current()?.metadata.status).toBe("loading") });
  };
  await refuse();
  await refuse();
  const failed = frameOf(canvas, "one")?.id ?? "";
  expect([current()?.id, canvas.node(failed).metadata.status]).toEqual([first, "error"]);
  // The second refusal used the failed node again: one good image and one failed node, not three.
  expect(canvas.nodes.filter(({ metadata }) => metadata.shotStoryboardRef)).toHaveLength(2);

  await canvas.retry(failed);
  // One good request and two refused ones came before, so the retry is the fourth.
  expect(current()).toMatchObject({ id: failed, metadata: { content: "data:edit-4" } });
});

test("a run that can't begin changes nothing", async () => {
  const lost = character("Jerry", { state: "ready", source: "library", storageKey: "image:gone" });
  const canvas = canvasWith({ shotId: "none" }, { shotId: "lost", entityRefs: [lost] });
  // Kept from before the runs, to show at the end that no node was added or altered.
  const { nodes } = canvas;
  await canvas.draw("script", "none");
  // The library picture fails to load, and the error thrown for it ends as a notice that names the
  // character.
  await canvas.draw("script", "lost");
  expect(canvas.notices).toEqual([
    "This shot's assets have no ready reference images yet — generate them in Prepare Assets first",
    "Missing or unavailable reference: Jerry",
  ]);
  canvas.config = { ...canvas.config, channels: [] };
  // The configuration is checked before the pictures. With no channel the settings open, although
  // this shot has no pictures either.
  await canvas.draw("script", "none");
  expect([canvas.settingsOpened, canvas.asked, canvas.nodes, canvas.connections]).toEqual([1, [], nodes, []]);
});

test("pressed twice, an image is paid once; what failed is made again in its place", async () => {
  const canvas = canvasWith({ shotId: "one", entityRefs: [character("Tom", onCanvas("cat"))] });
  canvas.answers = [new Error("busy")];
  // The first call enters its key in the set of beginning runs before it first waits, so the
  // second finds it there and just tells the user.
  await Promise.all([canvas.draw("script", "one"), canvas.draw("script", "one")]);
  expect([canvas.asked.length, canvas.notices]).toEqual([1, ["Generating storyboard…", "busy"]]);
  const failed = frameOf(canvas, "one");
  expect(failed?.metadata.status).toBe("error");
  await canvas.draw("script", "one");
  // The failed node is an empty place and is filled again under the same id, by the second
  // request.
  expect(frameOf(canvas, "one")).toMatchObject({ id: failed?.id, metadata: { content: "data:edit-2" } });
  // The lines from the script and the cat are there once, although the node was drawn twice.
  expect(canvas.connections).toHaveLength(2);
});
