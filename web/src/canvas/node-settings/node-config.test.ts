import { expect, test } from "vitest";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { listFalProfiles } from "../../lib/models/fal/profiles.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import { resolveNodeGenerationConfig, resolveNodeSettingsConfig } from "./node-config.ts";

const settingsOf = (metadata: NodeMetadata, mode: GenerationMode, config: Partial<AiConfig> = {}) =>
  resolveNodeSettingsConfig(
    { ...DEFAULT_AI_CONFIG, ...config },
    createCanvasNode("image", { x: 0, y: 0 }, metadata),
    mode,
  );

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
  expect(settingsOf({ model, size: "" }, "image", config).size).toBe("");
  // A configuration node had it for another kind.
  expect(settingsOf({ model, size: "1792x1024" }, "image", config).size).toBe(
    String(profile?.defaults[field?.name ?? ""] ?? ""),
  );
});
