/*
 * Lists the image endpoints on offer and which of their inputs a user may set, as descriptors in
 * the form that createReviewedFalProfile takes. Shared field constants tie an input to a node's
 * setting, and family turns one description into two descriptors, one for making and one for
 * editing. A field named here must also stand in the endpoint's input schema, or compiling the
 * descriptor throws.
 */
import type { FalFieldDescriptor, FalMediaSlot, FalProfileDescriptor, Json } from "./profile.ts";

const SIZE_NAMES = {
  "1:1": "square_hd",
  "4:3": "landscape_4_3",
  "3:4": "portrait_4_3",
  "16:9": "landscape_16_9",
  "9:16": "portrait_16_9",
};
/**
 * A node's 16:9 goes out as landscape_16_9, while a size outside the map, such as auto, passes
 * unchanged.
 */
const SIZE: FalFieldDescriptor = { name: "image_size", common: "size", valueMap: SIZE_NAMES };
/**
 * Needs no map, because this input takes ratios such as 16:9 as they are written.
 */
const RATIO: FalFieldDescriptor = { name: "aspect_ratio", common: "size" };
const RESOLUTION: FalFieldDescriptor = { name: "resolution", common: "resolution" };
const QUALITY: FalFieldDescriptor = { name: "quality", common: "quality" };
/**
 * Without a common setting compileField marks these fields as advanced.
 */
const advanced = (...names: string[]): FalFieldDescriptor[] => names.map((name) => ({ name }));

/**
 * Shared by the editing endpoints. Being required, it puts image_urls among the needed inputs even
 * where the published schema leaves it optional.
 */
const REFERENCES: FalMediaSlot = { field: "image_urls", mode: "many", role: "references", required: true };

type Family = Pick<FalProfileDescriptor, "fields"> & {
  /**
   * Used for making, and for editing as well unless editDefaults has the same key.
   */
  defaults: Record<string, Json>;
  /** What editing sends in place of the defaults. */
  editDefaults?: Record<string, Json>;
  /**
   * Reaches the editing descriptor alone, for limits on inputs that making doesn't have, such as
   * image_urls.
   */
  editConstraints?: FalProfileDescriptor["propertyConstraints"];
};

/** Most families make pictures at one endpoint and edit them at a second. */
function family(
  [id, path]: readonly [string, string],
  [editId, editPath]: readonly [string, string],
  { fields, defaults, editDefaults, editConstraints }: Family,
): FalProfileDescriptor[] {
  // The braces around request_id are literal text, a placeholder that stays in the path; just
  // submitPath is filled in here.
  const result = (submitPath: string) => `${submitPath}/requests/{request_id}`;
  return [
    { endpointId: id, submitPath: path, resultPath: result(path), defaults, fields, media: [] },
    {
      endpointId: editId,
      submitPath: editPath,
      resultPath: result(editPath),
      defaults: { ...defaults, ...editDefaults },
      fields,
      media: [REFERENCES],
      ...(editConstraints && { propertyConstraints: editConstraints }),
    },
  ];
}
/**
 * The path follows from the id unless given: fal-ai/nano-banana gives /fal-ai/nano-banana, while
 * openai/gpt-image-2 has to name /fal-ai/gpt-image-2 itself.
 */
const at = (id: string, path = `/${id}`) => [id, path] as const;

const banana = [RATIO, ...advanced("output_format", "seed", "safety_tolerance")];
/**
 * Compiled fields keep this order, which is why advanced is called twice around RESOLUTION.
 */
const bananaPro = [
  RATIO,
  ...advanced("output_format"),
  RESOLUTION,
  ...advanced("seed", "safety_tolerance", "system_prompt", "enable_web_search"),
];

export const imageProfileDescriptors: readonly FalProfileDescriptor[] = [
  ...family(at("fal-ai/flux-2-pro"), at("fal-ai/flux-2-pro/edit"), {
    fields: [SIZE, ...advanced("output_format", "seed", "safety_tolerance", "enable_safety_checker")],
    defaults: { image_size: "landscape_4_3", output_format: "jpeg" },
    editDefaults: { image_size: "auto" },
  }),
  ...family(at("fal-ai/nano-banana"), at("fal-ai/nano-banana/edit"), {
    fields: banana,
    defaults: { aspect_ratio: "1:1", output_format: "png", num_images: 1 },
    editDefaults: { aspect_ratio: "auto" },
  }),
  ...family(at("fal-ai/nano-banana-pro"), at("fal-ai/nano-banana-pro/edit"), {
    fields: bananaPro,
    defaults: { aspect_ratio: "1:1", output_format: "png", resolution: "1K", num_images: 1 },
    editDefaults: { aspect_ratio: "auto" },
  }),
  ...family(at("fal-ai/nano-banana-2"), at("fal-ai/nano-banana-2/edit"), {
    fields: [...bananaPro, ...advanced("thinking_level")],
    defaults: { aspect_ratio: "auto", output_format: "png", resolution: "1K", num_images: 1 },
  }),
  ...family(
    at("openai/gpt-image-2", "/fal-ai/gpt-image-2"),
    at("openai/gpt-image-2/edit", "/fal-ai/gpt-image-2/edit"),
    {
      fields: [SIZE, ...advanced("output_format"), QUALITY, ...advanced("background")],
      defaults: { image_size: "landscape_4_3", output_format: "png", quality: "high", num_images: 1 },
      editDefaults: { image_size: "auto" },
    },
  ),
  ...family(
    at("bytedance/seedream/v5/pro/text-to-image", "/fal-ai/seedream-5-pro/text-to-image"),
    at("bytedance/seedream/v5/pro/edit", "/fal-ai/seedream-5-pro/edit"),
    {
      fields: [SIZE, ...advanced("output_format", "enable_safety_checker")],
      defaults: { image_size: "auto_2K", output_format: "jpeg", num_images: 1 },
      editConstraints: { image_urls: { maxItems: 10 } },
    },
  ),
];
