/*
 * Runs the settings pill and the request preview in a real browser and checks both what they show
 * and what they write to a node's metadata. `Pill` stands in for the canvas: it resolves the
 * config from the store and the node, and merges each patch back into the node. Most tests call
 * `show`, open a panel by pressing the pill's summary, and then read the node they got back. The
 * config store and the language are shared between tests, so they are set up before each one and
 * put back after it.
 */
import { useState } from "react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { useAiConfigStore, useLocalAiConfig } from "../../generation/config/ai-config-store.ts";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { registerNodeTypes, unregisterNodeTypes, writesBackToSelf } from "../../project/model/node-registry.ts";
import type { CanvasNode, GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { ownPictureSize, resolveNodeSettingsConfig } from "../node-settings/node-config.ts";
import { createBoard } from "../open/board.ts";
import { CanvasContext } from "../open/canvas-context.ts";
import { openCanvas } from "../open/open-canvas.ts";
import { RequestPreview } from "./request-preview.tsx";
import { SettingsPill } from "./settings-pill.tsx";
import "../../app/styles.css";

/**
 * A model is named by channel id, two colons and the model's own name. The ids "f" and "w" have to
 * match the channels set up below.
 */
const LTX = "f::fal-ai/ltx-2.3/text-to-video";
const FRAMES = "f::fal-ai/veo3.1/first-last-frame-to-video";
const FLUX = "f::fal-ai/flux-2-pro";
const WORKFLOW = "w::minimax_h3_image_audio_to_video";
/**
 * Cuts off the three characters of the prefix, such as "f::", since a channel lists its models by
 * bare name.
 */
const film = (ref: string) => ({ name: ref.slice(3), capability: "video" as const });

beforeEach(async () => {
  // Buttons and fields are found by their English labels.
  setUiLanguage("en-US");
  await page.viewport(900, 900);
  const channels = [
    ...DEFAULT_AI_CONFIG.channels,
    normalizeChannel({
      ...{ id: "f", provider: "fal" },
      models: [film(LTX), film(FRAMES), { name: FLUX.slice(3), capability: "image" }],
    }),
    normalizeChannel({ id: "w", provider: "autodl", models: [film(WORKFLOW)] }),
  ];
  useAiConfigStore.setState({ config: { ...DEFAULT_AI_CONFIG, channels } });
});
afterEach(async () => {
  // "Set as default" writes to this store, so a default chosen in one test would otherwise show up
  // in the next.
  useAiConfigStore.setState({ config: DEFAULT_AI_CONFIG });
  setUiLanguage("zh-CN");
  await page.viewport(414, 896);
});

/** A node's settings, kept as a canvas keeps them. */
function Pill({ node, mode }: { node: CanvasNode; mode: GenerationMode }) {
  const user = useLocalAiConfig();
  const [metadata, setMetadata] = useState(node.metadata);
  // The node is changed in place so that a test can read it directly, and the state is set so that
  // the pill renders again. Each patch builds on the node's latest metadata, so patches add up.
  const change = (patch: NodeMetadata) => {
    node.metadata = { ...node.metadata, ...patch };
    setMetadata(node.metadata);
  };
  // Resolved on each render from the store's config, which is how a new default reaches nodes that
  // have no value of their own.
  const config = resolveNodeSettingsConfig(user, { ...node, metadata }, mode);
  const own = { isSingle: writesBackToSelf(node.type), ownSize: ownPictureSize(config, node.type) };
  return <SettingsPill {...{ mode, metadata, config, ...own }} placement="topLeft" onChange={change} />;
}

/**
 * Draws one pill for each metadata given and returns the nodes in the same order.
 */
async function show(mode: GenerationMode, ...own: NodeMetadata[]) {
  const nodes = own.map((metadata) => createCanvasNode(mode, { x: 0, y: 0 }, metadata));
  await render(
    <div className="flex gap-4">
      {nodes.map((node) => (
        <Pill key={node.id} node={node} mode={mode} />
      ))}
    </div>,
  );
  // The cast says that there is at least one node, so callers can destructure the first without a
  // check. They must pass at least one metadata.
  return nodes as [CanvasNode, ...CanvasNode[]];
}
/**
 * The match is exact because short names such as "1" would also be found within "1:1" or a
 * summary.
 */
const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
/**
 * Number fields have the role `spinbutton`. Filling replaces the whole text, and Enter is what
 * makes the field hand on its value.
 */
async function type(field: string, text: string) {
  await page.getByRole("spinbutton", { name: field }).fill(text);
  await userEvent.keyboard("{Enter}");
}

test("a picture's size follows its quality, or is typed and aligned", async () => {
  const [node] = await show("image", { quality: "medium", size: "16:9" });
  await press("Medium · 16:9 · 3 images");
  await expect.element(page.getByText("Output 2720 × 1536")).toBeVisible();
  await press("Custom size");
  await type("W", "1000");
  // 1000 is no multiple of 16; the aligned width of 1008 is 63 × 16. The height stays at the 1536
  // that came from the quality and ratio.
  expect(node.metadata.size).toBe("1008x1536");
  await page.getByRole("switch", { name: "Align" }).click();
  await type("W", "1000");
  // With aligning switched off the same input is kept as typed.
  expect(node.metadata.size).toBe("1000x1536");
  await type("H", "");
  // An emptied height is no size, so the last one stays.
  expect(node.metadata.size).toBe("1000x1536");
  await press("1");
  await expect.element(page.getByRole("button", { name: /· 1 image$/ })).toBeVisible();
  await press("Reset parameters");
  // A reset drops the node's own quality, size and count, and the defaults show through.
  await expect.element(page.getByRole("button", { name: "Auto · 1:1 · 3 images" })).toBeVisible();
});

test("a new default holds at once where a node has no value of its own", async () => {
  // The first and last node have a quality of their own; the one in between has none and follows
  // the default.
  await show("image", { quality: "high" }, {}, { quality: "low" });
  await press("High · 1:1 · 3 images");
  await expect.element(page.getByText("Default: Auto · 1:1 · 3 images")).toBeVisible();
  await press("Set as default");
  await expect.element(page.getByText("Default: High · 1:1 · 3 images")).toBeVisible();
  // The first pill shows its own quality and the second the new default. It is polled because the
  // second one renders again only after the store has changed.
  await expect.poll(() => page.getByRole("button", { name: "High · 1:1 · 3 images" }).elements()).toHaveLength(2);
  await expect.element(page.getByRole("button", { name: "Low · 1:1 · 3 images" })).toBeVisible();
  // The node's settings now equal the default, so there is nothing left to set.
  await expect.element(page.getByRole("button", { name: "Set as default" })).toBeDisabled();
});

test("the size that a type has of its own is its default, and no default for other pictures", async () => {
  // This type writes its picture back to itself, which is why the summaries count 1 image instead
  // of the usual 3.
  const useBuiltinPanel = { mode: "image", writeBackToSelf: true, pictureSize: { width: 2048, height: 1024 } } as const;
  registerNodeTypes([{ type: "globe", title: "", defaultSize: { width: 1, height: 1 }, useBuiltinPanel }], "test");
  const node = createCanvasNode("globe", { x: 0, y: 0 }, { size: "1:1", quality: "high" });
  await render(<Pill node={node} mode="image" />);
  await press("High · 1:1 · 1 image");
  // The size in the default is the type's own 2048x1024, not the general one.
  await expect.element(page.getByText("Default: Auto · 2048x1024 · 1 image")).toBeVisible();
  await press("Set as default");
  await expect.element(page.getByText("Default: High · 2048x1024 · 1 image")).toBeVisible();
  // Quality becomes a general default, while the size stays as it was: neither the node's 1:1 nor
  // the type's own size may reach other pictures.
  expect(useAiConfigStore.getState().config).toMatchObject({ quality: "high", size: DEFAULT_AI_CONFIG.size });
  await press("Reset parameters");
  // After the reset, "High" comes from the default just set and the size from the type.
  await expect.element(page.getByRole("button", { name: "High · 2048x1024 · 1 image" })).toBeVisible();
  // The registry outlives the test, so the type is taken out under the same owner name it was
  // registered with.
  unregisterNodeTypes("test");
});

test("typed numbers stay within what the services take", async () => {
  const [node] = await show("video", {});
  await press("720p · Landscape · 6s");
  await press("Custom");
  await type("Custom", "25");
  // 25 is over the limit and is brought down to 20, stored as text.
  expect(node.metadata.seconds).toBe("20");
  // The video panel has a "Custom" button too, so it is closed before the audio panel's is looked
  // for.
  await userEvent.keyboard("{Escape}");

  const [speech] = await show("audio", { audioVoice: "Nova" });
  // The pill reads "Alloy" although the node holds "Nova": the label falls back for a voice it
  // doesn't know.
  await press("Alloy · MP3 · 1x");
  await press("Custom");
  await type("Custom", "0.333");
  // 0.333 is rounded to two decimals, and the unknown voice is left untouched by the change of
  // speed.
  expect(speech.metadata).toMatchObject({ audioVoice: "Nova", audioSpeed: "0.33" });
});

test("a workflow offers its own resolutions and says what it can't make", async () => {
  // "720" is not among this workflow's resolutions, so it appears as stored and brings up the
  // alert.
  const [node] = await show("video", { model: WORKFLOW, vquality: "720" });
  await press("720 · 6s");
  await expect.element(page.getByRole("alert")).toHaveTextContent("Choose a resolution supported by this workflow.");
  await press("1080p横");
  expect(node.metadata.vquality).toBe("1080p横");
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument();
});

test("a model's own parameters keep their type", async () => {
  const [node] = await show("video", { model: LTX });
  // A function, because each change replaces the metadata object and a value read once would be
  // out of date.
  const params = () => node.metadata.providerOptions?.models[LTX]?.params;
  await press("Generation parameters");
  await page.getByText("Advanced settings").click();
  await page.getByRole("combobox", { name: "Frame rate" }).click();
  await page.getByRole("option", { name: "48" }).click();
  // The dropdown works with text, yet the option's own number 48 is stored, not "48".
  expect(params()).toEqual({ fps: 48 });
  await page.getByRole("combobox", { name: "Duration" }).click();
  await page.getByRole("option", { name: "10" }).click();
  // Duration is a setting that other models share, so it goes to `seconds` as text and leaves the
  // model's parameters alone.
  expect([node.metadata.seconds, params()]).toEqual(["10", { fps: 48 }]);
});

test("how many pictures are paid for can be chosen with every model", async () => {
  const [node] = await show("image", { model: FLUX });
  await press("Generation parameters");
  await press("1");
  // The count is kept on the node itself, outside the model's parameters.
  expect(node.metadata.count).toBe(1);
});

test("an emptied parameter is the model's own again", async () => {
  const [node] = await show("video", { model: FRAMES });
  const params = () => node.metadata.providerOptions?.models[FRAMES]?.params;
  await press("Generation parameters");
  await page.getByText("Advanced settings").click();
  await type("Seed", "7");
  // The typed text becomes the number 7 before it is stored.
  expect(params()).toEqual({ seed: 7 });
  await type("Seed", "");
  // The emptied field hands on undefined, for which `parameterPatch` removes the key; the model's
  // entry itself remains.
  expect(params()).toEqual({});
});

test("parameters that can't be read are told of and never written over", async () => {
  // A version that the reader of the options refuses; the cast below gets it past the type check.
  const stored = { version: 2, models: {} };
  const [node] = await show("video", { model: FRAMES, providerOptions: stored as never });
  await press("Generation parameters");
  await expect.element(page.getByRole("alert")).toHaveTextContent("fal_options_version");
  await page.getByText("Advanced settings").click();
  await type("Seed", "7");
  // Building the patch fails on the unreadable options before `onChange` is reached, so the stored
  // object stays as it was.
  expect(node.metadata.providerOptions).toEqual(stored);
});

test("the preview shows which picture takes which place, and which has none", async () => {
  const content = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
  const target = createCanvasNode("video", { x: 0, y: 0 }, { model: FRAMES });
  const pictures = ["Dawn", "Noon", "Dusk"].map((title) => ({
    ...createCanvasNode("image", { x: 0, y: 0 }, { content }),
    title,
  }));
  // The order of the connections decides the places: Dawn comes first, Noon second and Dusk third.
  const connections = pictures.map(({ id }) => ({ id, fromNodeId: id, toNodeId: target.id }));
  const canvas = openCanvas({
    ...{ projectId: "p", canvasId: "c", viewport: { x: 0, y: 0, k: 1 } },
    content: { ...createBoard().getState(), nodes: [target, ...pictures], connections },
  });
  const config = resolveNodeSettingsConfig(useAiConfigStore.getState().config, target, "video");
  await render(
    <CanvasContext value={canvas}>
      <RequestPreview node={target} mode="video" config={config} prompt="a day" />
    </CanvasContext>,
  );
  // Reads the page anew on each call, so that it can be polled after an edit.
  const rows = () =>
    page
      .getByRole("listitem")
      .elements()
      .map((row) => row.textContent);
  // The text of a row runs label and title together without a space. The model has two places for
  // pictures, so Dusk is listed as an extra one and the request is refused.
  expect(rows()).toEqual(["First frame · RequiredDawn", "Last frame · RequiredNoon", "Extra image 3 · OptionalDusk"]);
  await expect.element(page.getByRole("alert")).toHaveTextContent("fal_extra_references");

  // Only Dawn stays connected. The edit goes to the board, not through props, so this also checks
  // that the preview follows the canvas.
  canvas.board.edit({ connections: connections.slice(0, 1) });
  await expect.poll(rows).toEqual(["First frame · RequiredDawn", "Last frame · RequiredMissing"]);
  // The last frame is required and now has no picture, so the refusal changes from one too many to
  // one missing.
  await expect.element(page.getByRole("alert")).toHaveTextContent("fal_missing_reference");
  canvas.dispose();
});
