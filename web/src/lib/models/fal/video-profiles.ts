import type {
  FalFieldDescriptor,
  FalMediaConstraints,
  FalMediaSlot,
  FalProfileDescriptor,
  JsonSchema,
} from "./profile.ts";

const seconds = (secondsFormat: FalFieldDescriptor["secondsFormat"]): FalFieldDescriptor => ({
  name: "duration",
  common: "seconds",
  secondsFormat,
});
const SIZE: FalFieldDescriptor = { name: "aspect_ratio", common: "size" };
const RESOLUTION: FalFieldDescriptor = { name: "resolution", common: "resolution" };
const AUDIO: FalFieldDescriptor = { name: "generate_audio", common: "generateAudio" };
const advanced = (...names: string[]): FalFieldDescriptor[] => names.map((name) => ({ name }));

const slot = (
  field: string,
  role: "first" | "last",
  required: boolean,
  constraints?: FalMediaConstraints,
): FalMediaSlot => ({ field, mode: "one", role, required, ...(constraints && { constraints }) });
const first = (field = "image_url", constraints?: FalMediaConstraints) => slot(field, "first", true, constraints);
const last = (field = "end_image_url", constraints?: FalMediaConstraints) => slot(field, "last", false, constraints);

type Rest = Omit<FalProfileDescriptor, "endpointId" | "submitPath" | "resultPath" | "media"> & {
  media?: readonly FalMediaSlot[];
};
const profile = (
  endpointId: string,
  { media = [], ...rest }: Rest,
  submitPath = `/${endpointId}`,
): FalProfileDescriptor => ({
  endpointId,
  submitPath,
  resultPath: `${submitPath}/requests/{request_id}`,
  media,
  ...rest,
});

function kling(tier: "pro" | "standard"): FalProfileDescriptor[] {
  const duration = seconds("string");
  const more = advanced("cfg_scale", "shot_type", "negative_prompt");
  const limits = { maxBytes: 10_485_760, minDimension: 300, minAspectRatio: 0.4, maxAspectRatio: 2.5 };
  const propertyConstraints = { prompt: { type: "string", minLength: 1, maxLength: 2500 } };
  return [
    profile(`fal-ai/kling-video/v3/${tier}/text-to-video`, {
      defaults: { duration: "5", aspect_ratio: "16:9", generate_audio: false },
      fields: [duration, SIZE, AUDIO, ...more],
      propertyConstraints,
    }),
    profile(`fal-ai/kling-video/v3/${tier}/image-to-video`, {
      defaults: { duration: "5", generate_audio: false },
      fields: [duration, AUDIO, ...more],
      media: [first("start_image_url", limits), last("end_image_url", limits)],
      propertyConstraints,
    }),
  ];
}

function veo(base: string): FalProfileDescriptor[] {
  const fields = [
    seconds("seconds-suffix"),
    SIZE,
    RESOLUTION,
    AUDIO,
    ...advanced("auto_fix", "safety_tolerance", "seed", "negative_prompt"),
  ];
  const defaults = { duration: "8s", aspect_ratio: "16:9", resolution: "720p", generate_audio: false };
  const fromFrames = { ...defaults, aspect_ratio: "auto" };
  return [
    profile(base, { defaults, fields }),
    profile(`${base}/image-to-video`, { defaults: fromFrames, fields, media: [first()] }),
    profile(`${base}/first-last-frame-to-video`, {
      defaults: fromFrames,
      fields,
      media: [first("first_frame_url"), slot("last_frame_url", "last", true)],
    }),
  ];
}

function seedance(speed: "" | "fast/"): FalProfileDescriptor[] {
  const shared = {
    defaults: { duration: "auto", aspect_ratio: "auto", resolution: "720p", generate_audio: false },
    fields: [seconds("string"), SIZE, RESOLUTION, AUDIO, ...advanced("bitrate_mode")],
  };
  const limits = { maxBytes: 30_000_000, mimeTypes: ["image/jpeg", "image/png", "image/webp"] };
  const at = (kind: string, rest: Rest) =>
    profile(`bytedance/seedance-2.0/${speed}${kind}`, rest, `/fal-ai/seedance-2/${speed}${kind}`);
  return [
    at("text-to-video", shared),
    at("image-to-video", { ...shared, media: [first("image_url", limits), last("end_image_url", limits)] }),
  ];
}

function wan(): FalProfileDescriptor[] {
  const duration = seconds("string");
  const more = advanced("negative_prompt", "multi_shots", "seed", "enable_prompt_expansion", "enable_safety_checker");
  const propertyConstraints = { prompt: { maxLength: 1500 }, negative_prompt: { maxLength: 500 } };
  const fromText: Rest = {
    defaults: { duration: "5", aspect_ratio: "16:9", resolution: "1080p" },
    fields: [duration, SIZE, RESOLUTION, ...more],
    propertyConstraints,
  };
  const fromImage: Rest = {
    defaults: { duration: "5", resolution: "1080p" },
    fields: [duration, RESOLUTION, ...more],
    media: [first("image_url", { minDimension: 240, maxDimension: 7680 })],
    propertyConstraints,
  };
  return [
    profile("wan/v2.6/text-to-video", fromText, "/fal-ai/wan-26-t2v/text-to-video"),
    profile("wan/v2.6/image-to-video", fromImage, "/fal-ai/wan-26-i2v"),
  ];
}

function hailuo(tier: "pro" | "standard"): FalProfileDescriptor[] {
  const timed = tier === "standard";
  const shared: Rest = {
    defaults: timed ? { duration: "6" } : {},
    fields: [...(timed ? [seconds("string")] : []), ...advanced("prompt_optimizer")],
  };
  return [
    profile(`fal-ai/minimax/hailuo-2.3/${tier}/text-to-video`, shared),
    profile(`fal-ai/minimax/hailuo-2.3/${tier}/image-to-video`, { ...shared, media: [first()] }),
  ];
}

/** The fast endpoints make long films at one frame rate and resolution only. */
const LONG_FILMS: JsonSchema = {
  allOf: [
    {
      if: { required: ["duration"], properties: { duration: { exclusiveMinimum: 10 } } },
      // biome-ignore lint/suspicious/noThenProperty: the keyword of the schema language
      then: { required: ["fps", "resolution"], properties: { fps: { const: 25 }, resolution: { const: "1080p" } } },
    },
  ],
};
const LTX_TYPES = ["image/png", "image/jpeg", "image/webp", "image/avif", "image/heif"];

function ltx(): FalProfileDescriptor[] {
  const fields = [seconds("number"), SIZE, RESOLUTION, AUDIO, ...advanced("fps")];
  const defaults = { duration: 6, aspect_ratio: "16:9", resolution: "1080p", generate_audio: false, fps: 25 };
  const fromText: Rest = { defaults, fields };
  const fromImage = { defaults: { ...defaults, aspect_ratio: "auto" }, fields };
  const fast = { inputConstraints: LONG_FILMS };
  return [
    profile("fal-ai/ltx-2.3/text-to-video", fromText),
    profile("fal-ai/ltx-2.3/text-to-video/fast", { ...fromText, ...fast }),
    profile("fal-ai/ltx-2.3/image-to-video", { ...fromImage, media: [first(), last()] }),
    profile("fal-ai/ltx-2.3/image-to-video/fast", {
      ...fromImage,
      ...fast,
      media: [first("image_url", { mimeTypes: LTX_TYPES }), last()],
    }),
  ];
}

export const videoProfileDescriptors: readonly FalProfileDescriptor[] = [
  ...kling("pro"),
  ...kling("standard"),
  ...veo("fal-ai/veo3.1"),
  ...veo("fal-ai/veo3.1/fast"),
  ...seedance(""),
  ...seedance("fast/"),
  ...wan(),
  ...hailuo("pro"),
  ...hailuo("standard"),
  ...ltx(),
];
