import type { EndpointSchemas, JsonSchema } from "./profile.ts";
import { choice, count, endpoint, FILE, flag, orNull, record, SEED, text } from "./schema-parts.ts";

type Properties = Record<string, JsonSchema>;

const fromTo = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => String(first + index));

const file = record(FILE, "url");
const integer = orNull({ type: "integer" });
const number = orNull({ type: "number" });
const videoFile = record(
  { ...FILE, width: integer, height: integer, num_frames: integer, fps: number, duration: number },
  "url",
);
const VIDEO = record({ video: file }, "video");
const SEEDED = record({ video: file, seed: { type: "integer" } }, "video", "seed");
const WAN_OUTPUT = record(
  { video: videoFile, seed: { type: "integer" }, actual_prompt: orNull(text()) },
  "video",
  "seed",
);
const LTX_OUTPUT = record({ video: videoFile }, "video");

const kling = (start: boolean): EndpointSchemas => {
  const shared: Properties = {
    prompt: orNull(text({ maxLength: 2500 })),
    duration: choice(fromTo(3, 15), "5"),
    generate_audio: flag(true),
    shot_type: choice(["customize", "intelligent"], "customize"),
    negative_prompt: text({ maxLength: 2500, default: "blur, distort, and low quality" }),
    cfg_scale: { type: "number", minimum: 0, maximum: 1, default: 0.5 },
  };
  const input = start
    ? record({ ...shared, start_image_url: text(), end_image_url: orNull(text()) }, "start_image_url")
    : record({ ...shared, aspect_ratio: choice(["16:9", "9:16", "1:1"], "16:9") });
  return endpoint(input, VIDEO);
};

const veo = (...frames: string[]): EndpointSchemas => {
  const ratios = frames.length > 0 ? choice(["auto", "16:9", "9:16"], "auto") : choice(["16:9", "9:16"], "16:9");
  const input: Properties = {
    prompt: text({ maxLength: 20_000 }),
    ...Object.fromEntries(frames.map((frame) => [frame, text()])),
    aspect_ratio: ratios,
    duration: choice(["4s", "6s", "8s"], "8s"),
    negative_prompt: orNull(text()),
    resolution: choice(["720p", "1080p", "4k"], "720p"),
    generate_audio: flag(true),
    seed: SEED,
    auto_fix: flag(frames.length === 0),
    safety_tolerance: choice(fromTo(1, 6), "4"),
  };
  return endpoint(record(input, "prompt", ...frames), VIDEO);
};

const seedance = (speed: "standard" | "fast", start: boolean): EndpointSchemas => {
  const resolutions = speed === "fast" ? ["480p", "720p"] : ["480p", "720p", "1080p", "4k"];
  const input: Properties = {
    prompt: text(),
    ...(start && { image_url: text(), end_image_url: orNull(text()) }),
    resolution: choice(resolutions, "720p"),
    duration: choice(["auto", ...fromTo(4, 15)], "auto"),
    aspect_ratio: choice(["auto", "21:9", "16:9", "4:3", "1:1", "3:4", "9:16"], "auto"),
    generate_audio: flag(true),
    bitrate_mode: choice(["standard", "high"], "standard"),
  };
  return endpoint(record(input, "prompt", ...(start ? ["image_url"] : [])), SEEDED);
};

const wan = (start: boolean): EndpointSchemas => {
  const input: Properties = {
    prompt: text({ minLength: 1 }),
    ...(start ? { image_url: text() } : { aspect_ratio: choice(["16:9", "9:16", "1:1", "4:3", "3:4"], "16:9") }),
    resolution: choice(["720p", "1080p"], "1080p"),
    duration: choice(["5", "10", "15"], "5"),
    negative_prompt: orNull(text(), ""),
    enable_prompt_expansion: flag(true),
    multi_shots: flag(!start),
    seed: SEED,
    enable_safety_checker: flag(true),
  };
  return endpoint(record(input, "prompt", ...(start ? ["image_url"] : [])), WAN_OUTPUT);
};

const hailuo = (tier: "pro" | "standard", start: boolean): EndpointSchemas => {
  const input: Properties = {
    prompt: text({ minLength: 1, maxLength: 2000 }),
    ...(start && { image_url: text() }),
    ...(tier === "standard" && { duration: choice(["6", "10"], "6") }),
    prompt_optimizer: flag(true),
  };
  return endpoint(record(input, "prompt", ...(start ? ["image_url"] : [])), VIDEO);
};

const ltx = (speed: "standard" | "fast", start: boolean): EndpointSchemas => {
  const durations = speed === "fast" ? [6, 8, 10, 12, 14, 16, 18, 20] : [6, 8, 10];
  const input: Properties = {
    prompt: text({ minLength: 1, maxLength: 5000 }),
    ...(start && { image_url: text(), end_image_url: orNull(text()) }),
    duration: count(durations, 6),
    resolution: choice(["1080p", "1440p", "2160p"], "1080p"),
    aspect_ratio: start ? choice(["auto", "16:9", "9:16"], "auto") : choice(["16:9", "9:16"], "16:9"),
    fps: count([24, 25, 48, 50], 25),
    generate_audio: flag(true),
  };
  return endpoint(record(input, "prompt", ...(start ? ["image_url"] : [])), LTX_OUTPUT);
};

export const videoSchemas: Record<string, EndpointSchemas> = {
  "fal-ai/kling-video/v3/pro/text-to-video": kling(false),
  "fal-ai/kling-video/v3/pro/image-to-video": kling(true),
  "fal-ai/kling-video/v3/standard/text-to-video": kling(false),
  "fal-ai/kling-video/v3/standard/image-to-video": kling(true),
  "fal-ai/veo3.1": veo(),
  "fal-ai/veo3.1/image-to-video": veo("image_url"),
  "fal-ai/veo3.1/first-last-frame-to-video": veo("first_frame_url", "last_frame_url"),
  "fal-ai/veo3.1/fast": veo(),
  "fal-ai/veo3.1/fast/image-to-video": veo("image_url"),
  "fal-ai/veo3.1/fast/first-last-frame-to-video": veo("first_frame_url", "last_frame_url"),
  "bytedance/seedance-2.0/text-to-video": seedance("standard", false),
  "bytedance/seedance-2.0/image-to-video": seedance("standard", true),
  "bytedance/seedance-2.0/fast/text-to-video": seedance("fast", false),
  "bytedance/seedance-2.0/fast/image-to-video": seedance("fast", true),
  "wan/v2.6/text-to-video": wan(false),
  "wan/v2.6/image-to-video": wan(true),
  "fal-ai/minimax/hailuo-2.3/pro/text-to-video": hailuo("pro", false),
  "fal-ai/minimax/hailuo-2.3/pro/image-to-video": hailuo("pro", true),
  "fal-ai/minimax/hailuo-2.3/standard/text-to-video": hailuo("standard", false),
  "fal-ai/minimax/hailuo-2.3/standard/image-to-video": hailuo("standard", true),
  "fal-ai/ltx-2.3/text-to-video": ltx("standard", false),
  "fal-ai/ltx-2.3/text-to-video/fast": ltx("fast", false),
  "fal-ai/ltx-2.3/image-to-video": ltx("standard", true),
  "fal-ai/ltx-2.3/image-to-video/fast": ltx("fast", true),
};
