/*
 * Checks how a node's own settings, the user's general ones and the defaults of a model combine
 * into what a node runs with. The tests go from plain channels over a fal endpoint and a
 * registered node type to the plan. Some look at the settings as a panel has them, others at the
 * final configuration for a generation, where a film's ratio has become a size in pixels. The node
 * registry, the managed catalog and the global window are shared state, so whatever a test puts
 * there it also takes away again.
 */
import { expect, test, vi } from "vitest";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { useManagedCatalog } from "../../generation/sources/managed-catalog.ts";
import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import { listFalProfiles } from "../../lib/models/fal/profiles.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { registerNodeTypes, unregisterNodeTypes } from "../../project/model/node-registry.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import { modelChangePatch } from "./model-change.ts";
import { resolveNodeGenerationConfig, resolveNodeSettingsConfig } from "./node-config.ts";
import { planShapeOf } from "./plan-settings.ts";

/**
 * The node is an image node whatever the mode: the mode that is passed decides which settings are
 * resolved, not the node's type.
 */
const settingsOf = (metadata: NodeMetadata, mode: GenerationMode, config: Partial<AiConfig> = {}) =>
  resolveNodeSettingsConfig(
    { ...DEFAULT_AI_CONFIG, ...config },
    createCanvasNode("image", { x: 0, y: 0 }, metadata),
    mode,
  );

// A row holds the node's settings, the mode, changes to the default configuration and the part of
// the result that is compared. In the third, a film takes "2" from count and ignores the canvas's
// "4"; in the fourth, 40 texts are cut to 15. In the last, the node's text model can't make
// pictures, so the general image model steps in.
test.each<[string, NodeMetadata, GenerationMode, Partial<AiConfig>, Partial<AiConfig>]>([
  ["each key by itself", { size: "16:9" }, "image", { quality: "high" }, { size: "16:9", quality: "high", count: "3" }],
  [
    "an empty value is none, but for the background",
    { size: "", background: "" },
    "image",
    { background: "transparent" },
    { size: "1:1", background: "" },
  ],
  ["only pictures count as the canvas does", {}, "video", { canvasImageCount: "4", count: "2" }, { count: "2" }],
  ["the canvas's number of texts is kept within bounds", {}, "text", { canvasTextCount: "40" }, { textCount: "15" }],
  ["a model of another kind gives way", { model: "default::gpt-5.5" }, "image", {}, { model: "default::gpt-image-2" }],
])("%s", (_, metadata, mode, config, expected) => {
  expect(settingsOf(metadata, mode, config)).toMatchObject(expected);
});

// The node's own size goes before the general one, even where it has no film shape: "1:1" on the
// node gives the wide "1280x720", although the general "9:16" would give an upright film. A size
// in pixels passes unchanged.
test.each([
  [{}, "1:1", "1280x720"],
  [{}, "9:16", "720x1280"],
  [{ size: "1:1" }, "9:16", "1280x720"],
  [{ size: "1024x1024" }, "9:16", "1024x1024"],
])("a film with %j takes its shape, where pictures are %s, as its panel shows it: %s", (metadata, size, expected) => {
  const node = createCanvasNode("video", { x: 0, y: 0 }, metadata);
  expect(resolveNodeGenerationConfig({ ...DEFAULT_AI_CONFIG, size }, node, "video").size).toBe(expected);
});

test("a fal model runs with its own defaults, not with the user's general settings", () => {
  // The profile is searched for by what it has, and the expected size is read from its defaults,
  // so the test holds for whichever endpoint comes first.
  const profile = listFalProfiles().find(
    ({ modality, fields }) => modality === "image" && fields.some((one) => one.common === "size"),
  );
  const endpointId = profile?.endpointId ?? "";
  const field = profile?.fields.find(({ common }) => common === "size");
  const channel = {
    ...DEFAULT_AI_CONFIG.channels[0],
    id: "f",
    provider: "fal",
    models: [{ name: endpointId, capability: "image" }],
  };
  const config = { channels: [channel] as AiConfig["channels"], size: "9:16" };
  const model = `f::${endpointId}`;
  expect(settingsOf({ model }, "image", config).size).toBe(String(profile?.defaults[field?.name ?? ""] ?? ""));
  // An empty size is kept for an endpoint, where a plain model would fall back on the general one:
  // falCommonConfigFromMetadata takes "" without asking the field.
  expect(settingsOf({ model, size: "" }, "image", config).size).toBe("");
  // A configuration node had it for another kind.
  expect(settingsOf({ model, size: "1792x1024" }, "image", config).size).toBe(
    String(profile?.defaults[field?.name ?? ""] ?? ""),
  );
});

/** What a node asks for that shows one wide picture of its own. */
function settingsOfGlobe(config: AiConfig, metadata?: NodeMetadata): AiConfig {
  const useBuiltinPanel = { mode: "image", writeBackToSelf: true, pictureSize: { width: 2048, height: 1024 } } as const;
  // The type must be registered before the node is created and stay so until its settings are
  // resolved. It is removed under the same owner, "test", so that later tests don't find it.
  registerNodeTypes([{ type: "globe", title: "", defaultSize: { width: 1, height: 1 }, useBuiltinPanel }], "test");
  const settings = resolveNodeGenerationConfig(config, createCanvasNode("globe", { x: 0, y: 0 }, metadata), "image");
  unregisterNodeTypes("test");
  return settings;
}

test("a node that makes a picture for itself makes one, in a shape that fits unless the user has chosen another", () => {
  const config = { ...DEFAULT_AI_CONFIG, canvasImageCount: "3" };
  // The general count of 3 gives way to 1, and pictureSize is written as "2048x1024".
  expect(settingsOfGlobe(config)).toMatchObject({ size: "2048x1024", count: "1" });
  // The user's shape replaces that of the type, but his count of 4 doesn't: the node has room for
  // one result.
  expect(settingsOfGlobe(config, { size: "1:1", count: 4 })).toMatchObject({ size: "1:1", count: "1" });
});

test("on the plan a node runs with what its model offers, and keeps the settings that are its own", () => {
  const duration = { min: 5, max: 15, default: 6, integer: true };
  const spec = { quality: "768p", duration };
  const film = { capability: "video", execution: "remote_task" } as const;
  const models: ManagedModelDescriptor[] = [
    { id: "short", name: "Short", ...film, video_specs: [{ ...spec, resolution: "480p", orientation: "square" }] },
    {
      ...{ id: "wide", name: "Wide", ...film },
      video_specs: [
        { ...spec, resolution: "768p横", orientation: "landscape" },
        { ...spec, resolution: "768p竖", orientation: "portrait" },
      ],
    },
    { id: "p", name: "P", capability: "image", execution: "direct", spec: { resolutions: ["1K", "2K"] } },
  ];
  // The plan applies only while the window offers managedModels; the credential modes below aren't
  // enough by themselves, as the end of this test shows.
  vi.stubGlobal("window", { lumavane: { managedModels: {} } });
  useManagedCatalog.setState({ snapshot: { status: "ready", models, fetchedAt: 1 } });
  // The general values are ones that the plan's models don't offer, such as 20 seconds where 15 is
  // the most, so a result that still held them would stand out.
  const plan: AiConfig = {
    ...DEFAULT_AI_CONFIG,
    ...{ videoSeconds: "20", size: "1280x720", quality: "high" },
    credentialModes: { agent: "byok", text: "byok", audio: "byok", image: "lumavane", video: "lumavane" },
    managedModels: { ...DEFAULT_AI_CONFIG.managedModels, video: "wide" },
  };
  const resolve = (mode: "image" | "video", metadata: NodeMetadata) =>
    resolveNodeGenerationConfig(plan, createCanvasNode(mode, { x: 0, y: 0 }, metadata), mode);
  expect(resolve("video", {})).toMatchObject({ model: "wide", vquality: "768p横", videoSeconds: "6" });
  // The upright resolution also sets the shape, "720x1280", against the general "1280x720". 9
  // seconds lie between 5 and 15 and stay.
  expect(resolve("video", { vquality: "768p竖", seconds: "9" })).toMatchObject({ size: "720x1280", videoSeconds: "9" });
  expect(resolve("video", { model: "short" })).toMatchObject({ model: "short", vquality: "480p" });
  // "720" isn't among the model's resolutions, but it is the node's own and is kept.
  expect(resolve("video", { vquality: "720" })).toMatchObject({ vquality: "720" });
  expect(resolve("image", {})).toMatchObject({ model: "p", size: "1:1", quality: "1K" });
  // 4000 by 2400 is about 1.67, and the plan's shape for it is 16:9, about 1.78. The picture of
  // 2048 by 1024 below, with 2.0, gets the same one.
  expect(planShapeOf(plan, { width: 4000, height: 2400 })).toBe("16:9");
  expect(settingsOfGlobe(plan)).toMatchObject({ size: "16:9", count: "1" });
  const change = {
    mode: "video",
    config: plan,
    metadata: { vquality: "768p竖", seconds: "9" },
    model: "short",
  } as const;
  // The next model has no "768p竖", so that is cleared. Its range allows 9 seconds, so the patch
  // leaves them alone.
  expect(modelChangePatch(change)).toEqual({ model: "short", vquality: undefined });

  // Back with his own keys, the plan's names mean nothing to the other services.
  vi.unstubAllGlobals();
  useManagedCatalog.setState({ snapshot: null });
  // The configuration still names the plan for films, but without the window's part the general
  // video model and its "720" hold again.
  expect(resolve("video", { vquality: "768p竖" })).toMatchObject({ vquality: "720", model: plan.videoModel });
});
