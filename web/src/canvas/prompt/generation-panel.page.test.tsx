/*
 * Drives the generation panel in a real browser page: a test puts nodes into a new project, opens
 * a canvas session on it, then types and clicks as a user would. The store, the board and the
 * history are the real ones, while generateFromNode is replaced, so that the prompt can be read
 * from its arguments as well as from the node's metadata. The session is kept in a variable of the
 * module, which `show` fills; the helpers that read it work only after that, and the clean-up
 * closes it after each test.
 */
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { createDefaultScript, createScriptShot } from "../../lib/script/record.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { waitingPicture } from "../../project/model/node-results.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode, Connection, NodeMetadata } from "../../types/canvas.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { Notices } from "../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { ConfigNodePanel } from "../config-node/config-node-panel.tsx";
import { generateFromNode } from "../generation/generate-node.ts";
import { promptOf } from "../generation/prompt-text.ts";
import { changeMetadata } from "../open/actions/change-node.ts";
import { CanvasContext } from "../open/canvas-context.ts";
import { canvasHost } from "../open/canvas-host.ts";
import { type CanvasSession, openSession } from "../open/canvas-session.ts";
import { GenerationPanel } from "./generation-panel.tsx";
import "../../app/styles.css";

/**
 * A data URL loads without a request. As content it also makes a node count as one that already
 * has its picture.
 */
const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///ywAAAAAAQABAAACAUwAOw==";
/**
 * The fixed id comes after the spread, so that it replaces the one from createCanvasNode. It is
 * the title too, by which a test finds the chip of a node.
 */
const node = (id: string, type: string, metadata: NodeMetadata = {}): CanvasNode => ({
  ...createCanvasNode(type, { x: 0, y: 0 }, metadata),
  id,
  title: id,
});

// With `spy` the module keeps its real exports, wrapped as mocks. The next line then makes
// generateFromNode resolve without ordering anything.
vi.mock("../generation/generate-node.ts", { spy: true });
const generate = vi.mocked(generateFromNode).mockResolvedValue();
let session: CanvasSession;
beforeAll(() => {
  setUiLanguage("en-US");
  registerBuiltinNodeTypes();
});
afterEach(() => {
  session.close();
  useProjectStore.setState({ projects: [] });
  // Forgets the calls only; the resolved value set above stays for the next test.
  generate.mockClear();
});

/**
 * Puts the nodes into a new project, with each of `others` connected to the shown node, and
 * renders the panel for it. A configuration node gets its own panel as well.
 */
async function show(shown: CanvasNode, others: CanvasNode[] = []) {
  await page.viewport(1000, 900);
  // The store hydrates asynchronously, so the project is created only once that is over.
  await expect.poll(() => useProjectStore.getState().hydrated).toBe(true);
  const place = useProjectStore.getState().createProject("p");
  // The order of `others` is the order of the labels: the first picture is Image 1, the second
  // Image 2.
  const connections: Connection[] = others.map(({ id }) => ({ id, fromNodeId: id, toNodeId: shown.id }));
  useProjectStore.getState().updateCanvas(place.projectId, place.canvasId, { nodes: [...others, shown], connections });
  const opened = openSession(place.projectId, place.canvasId);
  if (!opened) throw new Error("no canvas");
  session = opened;
  await render(
    <CanvasContext value={session.canvas}>
      {shown.type === "config" && (
        <div style={{ width: 340, height: 240 }}>
          <ConfigNodePanel nodeId={shown.id} />
        </div>
      )}
      <div className="canvas-node">
        <GenerationPanel nodeId={shown.id} />
      </div>
      <Questions />
      <Notices />
    </CanvasContext>,
  );
}
/**
 * A function, since there is no session before `show` has run.
 */
const host = () => canvasHost(session.canvas.canvasId);
const metadata = (id: string) => session.canvas.board.node(id)?.metadata;
/**
 * A string has to be the whole name, so that "Generate" doesn't find "Generate text" too.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: typeof name === "string" });

test("a prompt is kept as it is typed, in the panel and the large editor, and goes out with its lines", async () => {
  await show(node("a", "image"), [node("sun", "image", { content: PIXEL })]);
  await expect.element(button("Generate")).toBeDisabled();
  await button("Expand editor").click();
  // Enter breaks the line here instead of ordering, and the "@" at the end opens the list of
  // references.
  await userEvent.keyboard("one{Enter}two @");
  await page.getByRole("button", { name: "Image 1" }).click();
  // The choice replaces the typed "@" with the label and a space.
  expect(metadata("a")?.prompt).toBe("one\ntwo Image 1 ");
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("textbox")).toHaveFocus();
  await userEvent.keyboard("three");
  // The chip adds no words of its own, and the matcher folds the line break into a space.
  await expect.element(page.getByRole("textbox")).toHaveTextContent("one two three");
  await button("Generate").click();
  expect(generate).toHaveBeenCalledWith(host(), "a", "image", "one\ntwo Image 1 three", expect.anything());
});

test("on a picture the panel tells a change and leaves the prompt that made it", async () => {
  await show(node("a", "image", { content: PIXEL, prompt: "a fox" }));
  const box = page.getByRole("textbox", { name: "Describe how you want to change this image" });
  await box.click();
  await userEvent.keyboard("{Control>}a{/Control}in snow");
  // What is typed goes to composerContent, while `prompt` goes on telling how the present picture
  // was made.
  expect(metadata("a")).toMatchObject({ prompt: "a fox", composerContent: "in snow" });

  // Registered by hand, the controller makes the node look as if it were generating. Enter must do
  // nothing until it is released, and then the same key orders.
  const controller = session.canvas.aborts.register("a", "a");
  await expect.element(button("Stop generation")).toBeVisible();
  await userEvent.keyboard("{Enter}");
  expect(generate).not.toHaveBeenCalled();
  session.canvas.aborts.release("a", controller);
  await userEvent.keyboard("{Enter}");
  expect(generate).toHaveBeenCalledWith(host(), "a", "image", "in snow", expect.anything());
});

test("a prompt for a text that was emptied is there again when the panel opens anew", async () => {
  await show(node("a", "text", { content: "", prompt: "a tale", composerContent: "shorter" }));
  await page.getByRole("textbox").click();
  await userEvent.keyboard("{Control>}a{/Control}a poem");
  // The node has no content to change any more, so promptOf has to return the newly typed words
  // and not the "shorter" that was left from the last change.
  expect(promptOf(metadata("a") ?? {})).toBe("a poem");
});

test("a double click starts once and doesn't ask to stop", async () => {
  await show(node("a", "image", { prompt: "a fox" }));
  // Registers a run as a real start would, so that the button has turned into "Stop generation"
  // when the second click can reach it.
  generate.mockImplementationOnce(async () => void session.canvas.aborts.register("a", "a"));
  await button("Generate").dblClick();
  await expect.element(button("Stop generation")).toBeVisible();
  expect(generate).toHaveBeenCalledOnce();
  // A question here would mean that the second click was taken as a wish to stop.
  expect(page.getByRole("alertdialog").elements()).toEqual([]);
});

test("who types on after a press on Generate writes in the prompt and orders nothing more", async () => {
  await show(node("a", "text", { prompt: "a" }));
  await page.getByRole("textbox").click();
  await userEvent.keyboard("{End} fox");
  await button("Generate").click();
  // Nothing is clicked before this, so the keys must find their way from the button to the text
  // box. The leading space matters: on a focused button it would be a second press, which the
  // count of calls below would show.
  await userEvent.keyboard(" at night");
  expect(promptOf(metadata("a") ?? {})).toBe("a fox at night");
  expect(generate).toHaveBeenCalledOnce();
});

test("a film that is to begin with a storyboard image isn't ordered before that is there", async () => {
  // The shot is done as a script but has no storyboard image, which the template wants first.
  const output = { status: "done" as const, shots: [createScriptShot(1, { shotId: "one" })] };
  const script = { ...createDefaultScript(), template: { storyboardFirst: true }, output };
  // Ties the film to its shot by the script node's id and the shot's own id.
  const shotVideoRef = { scriptNodeId: "s", shotId: "one" };
  await show(node("film", "video", { prompt: "a fox", shotVideoRef }), [node("s", "script", { script })]);
  await page.getByRole("textbox").click();
  await userEvent.keyboard("{Enter}");
  await button("Generate").click();
  await expect.element(page.getByText(/^Storyboard not ready yet/)).toBeVisible();
  // Both ways to order, Enter and the button, have to end at the notice.
  expect(generate).not.toHaveBeenCalled();
});

test("taking a reference out takes its mention along; the others keep their pictures", async () => {
  const pictures = ["sun", "sea"].map((id) => node(id, "image", { content: PIXEL }));
  await show(node("a", "image", { prompt: "Image 1 over Image 2" }), pictures);
  await page.getByRole("button", { name: "Disconnect reference" }).first().click();
  // The labels are numbered anew: the sun's goes with its connection, and the sea, which was Image
  // 2, is now Image 1.
  await expect.poll(() => metadata("a")?.prompt).toBe(" over Image 1");
  await expect.element(page.getByRole("textbox").getByTitle("sea")).toBeVisible();

  // A single undo has to bring back the connection and the text together; otherwise the labels
  // would point to the wrong pictures.
  session.canvas.history.undo();
  await expect.element(page.getByRole("textbox").getByTitle("sun")).toBeVisible();
  expect(metadata("a")?.prompt).toBe("Image 1 over Image 2");
  session.canvas.history.redo();
  await expect.element(page.getByRole("textbox").getByTitle("sun")).not.toBeInTheDocument();
  expect(metadata("a")?.prompt).toBe(" over Image 1");
});

test("the prompt that made a picture names no other one than it did, when its node has fewer", async () => {
  // When this was made, Image 1 was the sea and Image 2 the sun, by the order of the storage keys.
  // Only the sea is still connected.
  const made = { content: PIXEL, prompt: "Image 2 over Image 1", references: ["image:sea", "image:sun"] };
  await show(node("a", "image", made), [node("sea", "image", { content: PIXEL, storageKey: "image:sea" })]);
  await button("Generate").click();
  // The node's own picture now goes first, which moves the sea from 1 to 2 and the sun from 2 to
  // 3. With no third picture there, the sun's label names nothing rather than a wrong one.
  expect(generate).toHaveBeenCalledWith(host(), "a", "image", "Image 3 over Image 2", expect.anything());
});

test.each(["open", "opened anew"])(
  "what was connected after it was named is still meant once it is made, %s",
  async (panel) => {
    const prompt = "Image 1 over Image 2";
    // Only the sun was recorded when it was named; Image 2 was in the text before the sea was
    // connected, so its meaning has to come from the references.
    const mentions = { text: prompt, nodes: { "Image 1": "sun" } };
    const made = { content: PIXEL, references: ["image:sun", "image:sea"] };
    const pictures = ["sun", "sea"].map((id) => node(id, "image", { content: PIXEL, storageKey: `image:${id}` }));
    await show(node("a", "image", { prompt, mentions, ...(panel !== "open" && made) }), pictures);
    // In the first case the result arrives while the panel is open. In the second the node has it
    // from the start, and this writes the same again.
    changeMetadata(session.canvas.board, "a", made);
    await expect
      .element(page.getByRole("textbox", { name: "Describe how you want to change this image" }))
      .toBeVisible();
    await button("Generate").click();
    // The picture that was made is Image 1 from now on, so sun and sea each move up by one.
    expect(generate).toHaveBeenCalledWith(host(), "a", "image", "Image 2 over Image 3", expect.anything());
  },
);

// The sea is connected before the sun. In the empty node this makes the sea Image 1 and the sun
// Image 2, so the labels swap. In the node with a picture of its own that one is Image 1 and the
// sea Image 2, so the text stays as it was.
test.each([
  ["Image 1 over Image 2", undefined, "Image 2 over Image 1"],
  ["Image 2 at night", PIXEL, "Image 2 at night"],
])(
  "a copy's prompt, %s, finds its pictures in whatever order they are connected",
  async (prompt, content, expected) => {
    // Tells which nodes the labels meant where the prompt was copied from, before anything is
    // connected here.
    const mentions = { text: prompt, nodes: { "Image 1": "sun", "Image 2": "sea" } };
    await show(node("a", "image", { prompt, content, mentions }));
    const pictures = ["sun", "sea"].map((id) => node(id, "image", { content: PIXEL }));
    session.canvas.board.edit(({ nodes }) => ({ nodes: [...nodes, ...pictures] }));
    for (const [index, id] of ["sea", "sun"].entries()) {
      session.canvas.board.edit(({ connections }) => ({
        connections: [...connections, { id, fromNodeId: id, toNodeId: "a" }],
      }));
      // Waits until the panel shows this connection, so that each one is taken in by itself and
      // the labels have to hold after the first as well.
      await expect.poll(() => button("Disconnect reference").elements()).toHaveLength(index + 1);
    }
    await button("Generate").click();
    expect(generate).toHaveBeenCalledWith(host(), "a", "image", expected, expect.anything());
  },
);

// Nothing is connected, so "Image 1" is the user's wording and has to go out as it stands. The
// second row also records it as a mention, of a node that isn't on this canvas.
test.each<NodeMetadata>([
  { prompt: "Image 1 of a series" },
  { composerContent: "Image 1 of a series", mentions: { text: "Image 1 of a series", nodes: { "Image 1": "copied" } } },
])("a picture alone keeps all words of its prompt, also when it is a copy: %o", async (metadata) => {
  await show(node("a", "image", { content: PIXEL, ...metadata }));
  await button("Generate").click();
  expect(generate).toHaveBeenCalledWith(host(), "a", "image", "Image 1 of a series", expect.anything());
});

test("a configuration node says what it misses, and runs with what was composed", async () => {
  await show(node("c", "config", { generationMode: "text" }), [node("sun", "image", { content: PIXEL })]);
  await expect.element(button("Generate text")).toBeDisabled();
  await expect.element(page.getByText("Connect a prompt node to generate")).toBeVisible();
  await page.getByRole("textbox").click();
  // Enter takes the candidate that is offered first, here the only picture connected.
  await userEvent.keyboard("What is on @{Enter}");
  // A configuration node keeps a token with the node's id, where the panels of other nodes keep
  // the label.
  expect(metadata("c")?.composerContent).toBe("What is on @[node:sun] ");
  await expect.element(page.getByText("What is on Image 1")).toBeVisible();
  await button("Generate text").click();
  // The token goes out as it is; turning it into a label is only for show.
  expect(generate).toHaveBeenCalledWith(host(), "c", "text", "What is on @[node:sun] ", expect.anything());
});

test.each([0, 5])("a configuration of a film names its references whole, with %i of each", async (count) => {
  const of = (type: string) => Array.from({ length: count }, (_, i) => node(`${type}${i}`, type, { content: PIXEL }));
  await show(node("c", "config", { generationMode: "video" }), [...of("image"), ...of("video")]);
  for (const name of ["Images", "Videos"]) {
    const row = page.getByText(name, { exact: true }).element().parentElement?.children ?? [];
    // A child whose content is wider than its box is cut off. The list of such children must be
    // empty, with no references as well as with five of each kind.
    expect([...row].filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)).toEqual([]);
  }
});

// The last column is how often "3 images" must appear: once for the picture model of the added
// channel, not at all for the other two rows.
test.each([
  ["video", undefined, 0],
  ["image", undefined, 0],
  ["image", "f::fal-ai/flux-2-pro", 1],
])("a reference of a new %s made with %s tells how many of its pictures go out", async (type, model, told) => {
  // Kept to be put back at the end, as the store outlives the test.
  const { config } = useAiConfigStore.getState();
  const models = [{ name: "fal-ai/flux-2-pro", capability: "image" as const }];
  // The channel's id is the part before "::" in the model of the last row.
  const fal = normalizeChannel({ id: "f", provider: "fal", models });
  useAiConfigStore.setState({ config: { ...config, channels: [...config.channels, fal] } });
  const images = ["1", "2", "3"].map((id) => ({ ...waitingPicture(id), content: PIXEL }));
  await show(node("a", type, { model }), [node("sun", "image", { content: PIXEL, images })]);
  // Waits for the reference to be drawn. Without this, the rows that expect no "3 images" would
  // pass on a panel that is still empty.
  await expect.element(page.getByRole("button", { name: "Disconnect reference" })).toBeInTheDocument();
  expect(page.getByText("3 images", { exact: true }).elements()).toHaveLength(told);
  useAiConfigStore.setState({ config });
});
