/*
 * Writes out the input and output schemas of the image endpoints, keyed by endpoint id. Each
 * family has a function that builds its inputs, told whether they are for editing; pair calls it
 * once for each case and adds the prompt and, for editing, the pictures. The result is what
 * createReviewedFalProfile narrows to the inputs that a descriptor selects, so these schemas may
 * admit more than a profile does.
 */
import type { EndpointSchemas, Json, JsonSchema } from "./profile.ts";
import { choice, endpoint, FILE, flag, orNull, record, SEED, text } from "./schema-parts.ts";

const SHAPES = ["square_hd", "square", "portrait_4_3", "portrait_16_9", "landscape_4_3", "landscape_16_9"];
const RATIOS = ["21:9", "16:9", "3:2", "4:3", "5:4", "1:1", "4:5", "3:4", "2:3", "9:16"];
const STRIPS = ["4:1", "1:4", "8:1", "1:8"];

/**
 * Whole numbers from 1 to 14,142, as the lower bound itself is excluded.
 */
const PIXELS: JsonSchema = { type: "integer", exclusiveMinimum: 0, maximum: 14_142 };
/**
 * Takes either exact pixels or a named size. A profile ends up with the names alone: compileField
 * needs exactly one simple variant in the anyOf and narrows the input to it.
 */
const imageSize = (options: readonly string[], initial: string): JsonSchema => ({
  anyOf: [record({ width: PIXELS, height: PIXELS }), choice(options)],
  default: initial,
});
/**
 * The maximum matters to the schema only, since a profile pins the count to 1.
 */
const numImages = (maximum = 4): JsonSchema => ({ type: "integer", minimum: 1, maximum, default: 1 });
const imageUrls = (more: JsonSchema = {}): JsonSchema => ({ type: "array", items: text(), ...more });
/**
 * The levels are strings, not numbers: upTo(5, "2") allows "1" to "5", so the default must be a
 * string too.
 */
const upTo = (last: number, initial: Json): JsonSchema => ({
  type: "string",
  enum: Array.from({ length: last }, (_, index) => String(index + 1)),
  default: initial,
});

/**
 * Whatever is passed in more also becomes required in the output, next to images. Width and height
 * may be null, but each image needs its url.
 */
const images = (more: Record<string, JsonSchema> = {}): JsonSchema => {
  const image = record({ ...FILE, width: orNull({ type: "integer" }), height: orNull({ type: "integer" }) }, "url");
  return record({ images: { type: "array", items: image }, ...more }, "images", ...Object.keys(more));
};

/** The schemas of making a picture and of editing some: the second takes pictures too. */
function pair(
  id: string,
  editId: string,
  make: (edits: boolean) => Record<string, JsonSchema>,
  output: JsonSchema,
  edit: { imageUrls?: JsonSchema; urlsOptional?: boolean } = {},
): Record<string, EndpointSchemas> {
  // The family's own inputs come last, so one called prompt or image_urls would replace the common
  // one.
  const editing = { prompt: text(), image_urls: imageUrls(edit.imageUrls), ...make(true) };
  // Optional here doesn't mean optional in the profile: a required media slot adds image_urls
  // again.
  const required = edit.urlsOptional ? ["prompt"] : ["prompt", "image_urls"];
  return {
    [id]: endpoint(record({ prompt: text(), ...make(false) }, "prompt"), output),
    [editId]: endpoint(record(editing, ...required), output),
  };
}

/**
 * Has no num_images, so a profile for these endpoints neither admits nor pins a count.
 */
const flux = (edits: boolean) => ({
  image_size: edits ? imageSize(["auto", ...SHAPES], "auto") : imageSize(SHAPES, "landscape_4_3"),
  seed: SEED,
  safety_tolerance: upTo(5, "2"),
  enable_safety_checker: flag(true),
  output_format: choice(["jpeg", "png"], "jpeg"),
});

/**
 * The initial ratio must be among the ratios passed in; the callers that default to auto put it in
 * the list themselves.
 */
const banana = (ratios: readonly string[], initial: string) => ({
  num_images: numImages(),
  seed: SEED,
  aspect_ratio: choice(ratios, initial),
  output_format: choice(["jpeg", "png", "webp"], "png"),
  safety_tolerance: upTo(6, "4"),
});
/**
 * Each list of resolutions has to contain 1K, which is the fixed default.
 */
const bananaPro = (ratios: readonly string[], initial: string, resolutions: readonly string[]) => ({
  ...banana(ratios, initial),
  resolution: choice(resolutions, "1K"),
  system_prompt: text({ maxLength: 50_000, default: "" }),
  enable_web_search: flag(false),
});

/**
 * Making and editing offer the same sizes, auto included; only the default differs.
 */
const gptImage = (edits: boolean) => ({
  image_size: imageSize([...SHAPES, "auto"], edits ? "auto" : "landscape_4_3"),
  quality: choice(["auto", "low", "medium", "high"], "high"),
  background: choice(["auto", "transparent", "opaque"], "auto"),
  num_images: numImages(),
  output_format: choice(["jpeg", "png", "webp"], "png"),
});

/**
 * Ignores the argument that pair passes, so both endpoints get equal inputs.
 */
const seedream = () => ({
  image_size: imageSize([...SHAPES, "auto_1K", "auto_2K"], "auto_2K"),
  num_images: numImages(6),
  enable_safety_checker: flag(true),
  output_format: choice(["jpeg", "png"], "jpeg"),
});

/**
 * One object serves several families. createReviewedFalProfile freezes output schemas in place, so
 * it must not be changed after the first profile is built.
 */
const described = images({ description: text() });

/**
 * The keys must equal the endpoint ids of the descriptors, character for character, for the two to
 * be matched.
 */
export const imageSchemas: Record<string, EndpointSchemas> = {
  ...pair("fal-ai/flux-2-pro", "fal-ai/flux-2-pro/edit", flux, images({ seed: { type: "integer" } })),
  ...pair(
    "fal-ai/nano-banana",
    "fal-ai/nano-banana/edit",
    (edits) => (edits ? banana(["auto", ...RATIOS], "auto") : banana(RATIOS, "1:1")),
    described,
  ),
  ...pair(
    "fal-ai/nano-banana-pro",
    "fal-ai/nano-banana-pro/edit",
    (edits) => bananaPro(["auto", ...RATIOS], edits ? "auto" : "1:1", ["1K", "2K", "4K"]),
    described,
  ),
  ...pair(
    "fal-ai/nano-banana-2",
    "fal-ai/nano-banana-2/edit",
    () => ({
      ...bananaPro(["auto", ...RATIOS, ...STRIPS], "auto", ["0.5K", "1K", "2K", "4K"]),
      thinking_level: orNull(choice(["minimal", "high"])),
    }),
    described,
    { urlsOptional: true },
  ),
  ...pair("openai/gpt-image-2", "openai/gpt-image-2/edit", gptImage, images(), { imageUrls: { maxItems: 16 } }),
  ...pair("bytedance/seedream/v5/pro/text-to-image", "bytedance/seedream/v5/pro/edit", seedream, images()),
};
