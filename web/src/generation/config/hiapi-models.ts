/**
 * Names the HiAPI models by kind, gives the patterns that recognise an image or video family, and
 * picks the models for a new channel. A helper turns one base into its two operations: "veo-3.1"
 * gives "veo-3.1/text-to-video" and "veo-3.1/image-to-video". The patterns are put together from
 * strings and are not derived from the lists, so a new family has to be added to both, while a new
 * version of a known family often matches already.
 */
const both = (mode: "image" | "video", ...bases: string[]) =>
  bases.flatMap((base) => [`${base}/text-to-${mode}`, `${base}/image-to-${mode}`]);

export const HIAPI_IMAGE_MODELS: readonly string[] = [
  ...both("image", "gpt-image-2", "grok-imagine", "grok-imagine-image-2.0", "grok-imagine-quality"),
  ...both("image", "seedream-4.5", "seedream-5.0-lite", "seedream-5.0-pro"),
  "nano-banana",
  "nano-banana-2",
  "nano-banana-2-lite",
  "nano-banana-pro",
  ...both("image", "flux-2-klein-4b", "flux-2-klein-9b", "flux-2"),
  "flux-1.1-pro",
  "flux-schnell/text-to-image",
  "qwen-image-2.0",
  "qwen-image-2.0-pro",
  ...both("image", "qwen-image-3.0", "qwen-image-3.0-pro"),
  "z-image",
  "wan2.7-image/text-to-image",
  "ideogram-v4",
];

export const HIAPI_VIDEO_MODELS: readonly string[] = [
  ...both("video", "veo-3.1", "veo-3.1-fast"),
  "seedance-2.0",
  "seedance-2.0-mini",
  "seedance-2.0-fast",
  ...both("video", "seedance-2.5"),
  "seedance-2.5/reference-to-video",
  ...both("video", "gemini-omni-flash"),
  "gemini-omni-flash/reference-to-video",
  "flux-3",
  ...both("video", "grok-imagine"),
  "grok-imagine-1.5/image-to-video",
  "happyhorse-1.0",
  ...both("video", "happyhorse-1.1"),
  "happyhorse-1.1/reference-to-video",
  "heygen-avatar-v",
  ...both("video", "hailuo-2.3"),
  "hailuo-2.3-fast/image-to-video",
  "minimax-h3",
  ...both("video", "kling-3.0-turbo", "kling-3.0-omni"),
  "wan3.0-video",
  ...both("video", "wan2.7-video"),
];

export const HIAPI_SPEECH_MODELS: readonly string[] = [
  "elevenlabs/text-to-dialogue",
  "qwen-audio-3.0-tts-plus",
  "qwen-audio-3.0-tts-flash",
];

/**
 * Music and speech have lists but no family pattern here.
 */
export const HIAPI_MUSIC_MODELS: readonly string[] = ["minimax-music-1.5", "minimax-music-2.6", "minimax-music-3"];

/**
 * Takes neither a slash nor "@", so a version can't swallow the suffixes that follow it.
 */
const CHARS = String.raw`[\w.-]+`;
/**
 * The group keeps the alternatives together: without it a "|" would split the whole pattern, and a
 * "?" after it would apply to the last character alone.
 */
const oneOf = (...parts: string[]) => `(?:${parts.join("|")})`;

const IMAGE_BASE = oneOf(
  "gpt-image-2",
  String.raw`grok-imagine(?:-image-2\.0|-quality)?`,
  `seedream-${CHARS}`,
  `nano-banana(?:-${CHARS})?`,
  // "flux-3" itself makes films.
  `flux-(?!3(?:$|[/@]))${CHARS}`,
  `qwen-image-${CHARS}`,
  "z-image",
  String.raw`wan2\.7-image`,
  "ideogram-v4",
);
/**
 * Both suffixes are optional but their order is fixed: "flux-2/text-to-image@beta" matches,
 * "flux-2@beta/text-to-image" doesn't. The anchors refuse names that merely contain a family.
 */
export const HIAPI_IMAGE_FAMILY = new RegExp(
  `^${IMAGE_BASE}${oneOf("/text-to-image", "/image-to-image")}?${oneOf("@default", "@beta", "@ext")}?$`,
  "i",
);

const VIDEO_BASE = oneOf(
  `${oneOf("veo", "seedance", "happyhorse", "hailuo", "kling")}-${CHARS}`,
  "gemini-omni-flash",
  "flux-3",
  `grok-imagine(?:-${CHARS})?`,
  "heygen-avatar-v",
  "minimax-h3",
  String.raw`wan2\.7-video`,
  String.raw`wan3\.0-video`,
);
/**
 * Without a suffix a name can fit both patterns, as "grok-imagine" does, so the order in which
 * they are tried matters; "grok-imagine/text-to-video" fits only this one.
 */
export const HIAPI_VIDEO_FAMILY = new RegExp(
  `^${VIDEO_BASE}${oneOf("/text-to-video", "/image-to-video", "/reference-to-video")}?$`,
  "i",
);

/** What a new channel starts with. */
export const HIAPI_PRESET = {
  image: [
    ...both("image", "gpt-image-2", "grok-imagine", "grok-imagine-quality"),
    ...both("image", "seedream-4.5", "seedream-5.0-lite", "seedream-5.0-pro"),
    "nano-banana-2",
    "nano-banana-pro",
    ...both("image", "flux-2", "qwen-image-3.0"),
    "z-image",
    "wan2.7-image/text-to-image",
    "ideogram-v4",
  ],
  video: [
    ...both("video", "veo-3.1", "veo-3.1-fast"),
    "seedance-2.0",
    ...both("video", "seedance-2.5", "grok-imagine", "happyhorse-1.1", "hailuo-2.3", "kling-3.0-turbo", "wan2.7-video"),
  ],
  audio: [
    "qwen-audio-3.0-tts-plus",
    "qwen-audio-3.0-tts-flash",
    "elevenlabs/text-to-dialogue",
    "minimax-music-1.5",
    "minimax-music-2.6",
  ],
} as const;
