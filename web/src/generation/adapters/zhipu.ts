/*
 * Turns image and video requests into Zhipu's asynchronous tasks: submitting posts a body and
 * returns a task ID, and each later query reads that task's state until it gives media URLs or a
 * failure. Both adapters come from one factory and differ in modality, submit path and body
 * builder. The function that builds the body also serves as the validation, so both refuse a
 * request for the same reasons. Nothing is remembered between calls: a query needs only the
 * configuration and the task ID.
 */
import { missingIn, RequestError, unknownReferences } from "../shared/errors.ts";
import { bearer, JSON_TYPE } from "../shared/http.ts";
import { idOf, list, record, textOf } from "../shared/json.ts";
import type { AdapterContext, RemoteMediaAdapter, RemoteQueryResult } from "./contract.ts";
import { askService, failed, failedForGood, finishedFilm, pending } from "./task-request.ts";

type Modality = "image" | "video";

const IMAGE_SIZES: Record<string, string> = {
  "1:1": "1280x1280",
  "3:2": "1568x1056",
  "2:3": "1056x1568",
  "4:3": "1472x1088",
  "3:4": "1088x1472",
  "16:9": "1728x960",
  "9:16": "960x1728",
};
const LANDSCAPE = "1280x720";
const PORTRAIT = "720x1280";
/**
 * Video knows three frames, so neighbouring ratios share one: "3:2" and "4:3" are both sent as
 * 1280x720.
 */
const VIDEO_SIZES: Record<string, string> = {
  "16:9": LANDSCAPE,
  "3:2": LANDSCAPE,
  "4:3": LANDSCAPE,
  "9:16": PORTRAIT,
  "2:3": PORTRAIT,
  "3:4": PORTRAIT,
  "1:1": "1024x1024",
};

/** Nothing when the service may choose. */
export function zhipuSize(wanted: unknown, modality: Modality): string | undefined {
  const sizes = modality === "image" ? IMAGE_SIZES : VIDEO_SIZES;
  const refused = `Zhipu ${modality} size must be WIDTHxHEIGHT${modality === "image" ? " or" : ", auto, or"} a supported aspect ratio`;
  if (wanted !== undefined && typeof wanted !== "string") throw new RequestError(refused);
  // A missing or blank size counts as "auto", and "auto" gives undefined, which leaves the choice
  // to the caller.
  const size = wanted?.trim() || "auto";
  if (size === "auto") return undefined;
  // Explicit pixels pass unchanged, with no check against the table. "1280x720" passes, while
  // "0x720" and "1280X720" go on to the lookup and are refused there.
  if (/^[1-9]\d*x[1-9]\d*$/.test(size)) return size;
  // The own-property test keeps a word such as "constructor" from finding something inherited by
  // the table object.
  const known = Object.hasOwn(sizes, size) ? sizes[size] : undefined;
  if (!known) throw new RequestError(refused);
  return known;
}

function imageBody({ config, prompt, images, params }: AdapterContext): Record<string, unknown> {
  if (images.length > 0) throw unknownReferences(config.model);
  // An image body always carries a size, so "auto" becomes the square one here. An empty
  // params.size doesn't fall back to config.size, since ?? passes over only null and undefined.
  const size = zhipuSize(params.size ?? config.size, "image") ?? "1280x1280";
  return { model: config.model, prompt, size };
}

function videoBody({ config, prompt, images, params }: AdapterContext): Record<string, unknown> {
  const size = zhipuSize(params.size ?? config.size, "video");
  // Optional fields are spread in only when they have a value, so without a size the key is absent
  // and the service picks one. The audio switch may be a boolean or the text "true", hence the
  // comparison as text.
  return {
    model: config.model,
    prompt,
    ...(images[0] && { image_url: images[0] }),
    with_audio: String(params.generateAudio ?? config.videoGenerateAudio) === "true",
    ...(size && { size }),
  };
}

function messageOf(body: Record<string, unknown>, fallback: string): string {
  const { error, error_message, message } = body;
  // An error given as text ends the search: when it is blank the fallback is used, and the other
  // message fields aren't looked at.
  if (typeof error === "string") return error.trim() || fallback;
  return textOf(record(error).message) || textOf(error_message) || textOf(message) || fallback;
}

function finished(body: Record<string, unknown>, modality: Modality): RemoteQueryResult {
  const addresses = (value: unknown) => list(value).map((one) => textOf(record(one).url));
  if (modality === "video") {
    const [film] = addresses(body.video_result);
    if (film) return finishedFilm(film);
    throw missingIn(body, "Zhipu did not return a video result URL");
  }
  // Entries without a URL are dropped, so one usable image among several is enough for success.
  const sources = addresses(body.image_result).filter(Boolean);
  if (sources.length === 0) throw missingIn(body, "Zhipu did not return an image result URL");
  return { status: "succeeded", result: { kind: "image", sources } };
}

function readTask(answer: unknown, modality: Modality): RemoteQueryResult {
  const body = record(answer);
  // The identity check relies on record handing back the same object when the answer is a usable
  // one; anything else is no task payload.
  if (body !== answer) return failed("Zhipu returned an invalid media task payload");
  const failure = messageOf(body, `Zhipu ${modality} task failed`);
  const { task_status: status } = body;
  // A task that has failed tells why beside its status.
  if (body.error && !status) return failed(failure);
  if (status === undefined || status === null || status === "") {
    return failed("Zhipu did not return a media task status");
  }
  if (typeof status !== "string") return failed("Zhipu returned an invalid media task status");
  // The match is exact and in capitals. A failure stated by the service ends in failedForGood,
  // while answers that can't be understood go through failed.
  switch (status) {
    case "PROCESSING":
      return pending("running");
    case "SUCCESS":
      return finished(body, modality);
    case "FAIL":
    case "FAILED":
      return failedForGood(failure);
    default:
      return failed(body.error ? failure : "Zhipu returned an unsupported media task status");
  }
}

const urlOf = (baseUrl: string, path: string) => `${baseUrl.trim().replace(/\/+$/, "")}${path}`;

function zhipu(
  modality: Modality,
  path: string,
  bodyOf: (context: AdapterContext) => Record<string, unknown>,
): RemoteMediaAdapter {
  return {
    id: `zhipu.${modality}`,
    version: 1,
    modality,
    execution: "remote_task",
    takesOneImage: modality === "video",
    // Building the body is the whole check: it throws on a bad request, and the body itself is
    // thrown away.
    validate: (context) => void bodyOf(context),
    async submit(context) {
      const { config, signal } = context;
      const url = urlOf(config.baseUrl, path);
      const headers = { ...bearer(config.apiKey), ...JSON_TYPE };
      const answer = record(await askService({ method: "post", url, headers, data: bodyOf(context), signal }));
      // Looked at before the ID, so that the service's own explanation is reported rather than a
      // missing task ID.
      if (answer.error) throw new RequestError(messageOf(answer, `Zhipu ${modality} submission failed`));
      const taskId = idOf(answer.id);
      const article = modality === "image" ? "an" : "a";
      if (!taskId) throw missingIn(answer, `Zhipu did not return ${article} ${modality} task ID`);
      return { taskId };
    },
    async query({ config, taskId, signal }) {
      // Both modalities are queried at the same path. Encoding keeps an ID that contains a slash
      // within one path segment.
      const url = urlOf(config.baseUrl, `/async-result/${encodeURIComponent(taskId)}`);
      const headers = { ...bearer(config.apiKey), ...JSON_TYPE };
      return readTask(await askService({ url, headers, signal }), modality);
    },
  };
}

export const zhipuImage = zhipu("image", "/async/images/generations", imageBody);
export const zhipuVideo = zhipu("video", "/videos/generations", videoBody);
