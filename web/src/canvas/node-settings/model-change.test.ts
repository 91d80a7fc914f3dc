/*
 * Checks what a node keeps when another model is chosen for it, and what it runs with afterwards.
 * The models come from fal endpoints, from an autodl workflow and from the default channel,
 * because each of these takes another path through modelChangePatch. The settings in force are
 * resolved first and then handed over as the state before the change.
 */
import { expect, test } from "vitest";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import { modelChangePatch, newNodeSettings } from "./model-change.ts";
import { resolveNodeSettingsConfig } from "./node-config.ts";

const KLING = "f::fal-ai/kling-video/v3/pro/text-to-video";
const VEO = "f::fal-ai/veo3.1";
const FLUX = "f::fal-ai/flux-2-pro";
const BANANA = "f::fal-ai/nano-banana";
const BANANA_2 = "f::fal-ai/nano-banana-2";
const WORKFLOW = "w::minimax_h3_lightx2v_v5";
const PLAIN_VIDEO = "default::grok-imagine-video";
const PLAIN_IMAGE = "default::gpt-image-2";

/**
 * Cuts off a one-letter channel id and its "::", so "f::fal-ai/veo3.1" becomes "fal-ai/veo3.1". A
 * longer id would leave a part of itself in the name.
 */
const model = (ref: string, capability: "image" | "video") => ({ name: ref.slice(3), capability });
const CONFIG: AiConfig = {
  ...DEFAULT_AI_CONFIG,
  channels: [
    ...DEFAULT_AI_CONFIG.channels,
    normalizeChannel({
      id: "f",
      provider: "fal",
      models: [
        ...[KLING, VEO].map((ref) => model(ref, "video")),
        ...[FLUX, BANANA, BANANA_2].map((ref) => model(ref, "image")),
      ],
    }),
    normalizeChannel({ id: "w", provider: "autodl", models: [model(WORKFLOW, "video")] }),
  ],
};
const settingsOf = (metadata: NodeMetadata, mode: GenerationMode, config = CONFIG) =>
  resolveNodeSettingsConfig(config, createCanvasNode(mode, { x: 0, y: 0 }, metadata), mode);

// A row holds the mode, the node's settings, the next model and the patch without its model. In
// the first, "9:16" is taken by the next endpoint, but "5" seconds isn't and gives way to its
// default "8". In the fifth, "portrait_16_9" is looked up among the values of the old endpoint's
// valueMap, and its key "9:16" is what stays.
test.each<[string, GenerationMode, NodeMetadata, string, NodeMetadata]>([
  [
    "an endpoint keeps what it takes and replaces what it would refuse",
    "video",
    { model: KLING, size: "9:16", seconds: "5" },
    VEO,
    { size: "9:16", seconds: "8", vquality: "720p", generateAudio: "false" },
  ],
  [
    "general settings aren't carried to an endpoint",
    "image",
    { model: PLAIN_IMAGE, quality: "low" },
    BANANA,
    { size: "1:1" },
  ],
  [
    "a workflow takes its own values for what it doesn't know",
    "video",
    { model: PLAIN_VIDEO, vquality: "720", seconds: "6.5" },
    WORKFLOW,
    { vquality: "768p竖", seconds: "5" },
  ],
  ["a shape that only an endpoint names stays as a ratio", "image", { model: FLUX }, PLAIN_IMAGE, {}],
  ["and so does one that was chosen", "image", { model: FLUX, size: "portrait_16_9" }, PLAIN_IMAGE, { size: "9:16" }],
  [
    "a workflow's resolution is nothing to others",
    "video",
    { model: WORKFLOW, vquality: "768p竖" },
    PLAIN_VIDEO,
    { vquality: undefined },
  ],
])("%s", (_, mode, metadata, next, expected) => {
  // The config has to be the resolved one: modelChangePatch reads the model before the change from
  // it, and the values that the node itself doesn't hold.
  const change = { mode, metadata, config: settingsOf(metadata, mode), model: next };
  expect(modelChangePatch(change)).toEqual({ model: next, ...expected });
});

test("a node without settings of its own runs with its workflow's, whatever the general ones are", () => {
  const config = { ...CONFIG, videoModel: WORKFLOW, videoSeconds: "20" };
  expect(settingsOf({}, "video", config)).toMatchObject({ vquality: "768p竖", videoSeconds: "5" });
  // A resolution set on the node stays as it is, though the workflow has other names; the general
  // settings are what gives way.
  expect(settingsOf({ vquality: "720" }, "video", config).vquality).toBe("720");
});

test("the resolution of a node's pictures is none for its films, whatever model is chosen for them", () => {
  const pictures = { model: BANANA_2, vquality: "2K" };
  const films = settingsOf(pictures, "video");
  // "2K" is a resolution that the picture endpoint takes, so it is left out for films and the
  // general "720" holds. "480" isn't one, so it counts as the film's own and stays.
  expect(films.vquality).toBe("720");
  expect(settingsOf({ ...pictures, vquality: "480" }, "video").vquality).toBe("480");
  const change = { mode: "video", metadata: pictures, config: films, model: PLAIN_VIDEO } as const;
  expect(modelChangePatch(change)).toEqual({ model: PLAIN_VIDEO, vquality: undefined });
  // For pictures the old resolution is still offered to the next endpoint, but this one has no
  // such field, so the key is just cleared.
  const other = { mode: "image", metadata: pictures, config: settingsOf(pictures, "image"), model: FLUX } as const;
  expect(modelChangePatch(other)).toMatchObject({ model: FLUX, vquality: undefined });
});

test("what a node keeps for one endpoint is nothing to a model of its other kind", () => {
  // "auto" is no length to a plain model, so the general 6 seconds hold.
  expect(settingsOf({ model: PLAIN_VIDEO, seconds: "auto" }, "video").videoSeconds).toBe("6");
  // Its pictures were asked of an endpoint, until a model for films was chosen.
  expect(settingsOf({ model: PLAIN_VIDEO, size: "landscape_4_3" }, "image").size).toBe("1:1");
});

test("new nodes start with the settings of an endpoint that has its own", () => {
  const config = { ...CONFIG, imageModel: FLUX };
  // A configuration node starts with the image model. The endpoint's default shape is written into
  // the node, as the general size would otherwise be taken for its own.
  expect(newNodeSettings(config, "config")).toEqual({ model: FLUX, size: "landscape_4_3" });
  // The general video model has no fal profile, so there is nothing to write down.
  expect(newNodeSettings(config, "video")).toEqual({});
});
