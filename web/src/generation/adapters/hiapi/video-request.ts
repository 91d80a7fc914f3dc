/*
 * Turns a context into the body of a video task. Each setting is first reduced to a value common
 * among video models, then fitted to the catalogue's options for this model, and left alone if the
 * catalogue doesn't know the field. The first picture is added last, under the field name that the
 * model expects. A picture that no field is known for stops the request before it is sent.
 */
import { unknownReferences } from "../../shared/errors.ts";
import type { AdapterContext } from "../contract.ts";
import {
  firstText,
  isListedValue,
  pickHiapiEnumValue,
  type ReferenceField,
  resolveHiapiReferenceField,
  toAspectRatio,
} from "./catalog-values.ts";
import { type HiapiTaskBody, splitModelRef } from "./task.ts";

/**
 * Asked only when the catalogue names no field. The patterns cover the whole name without its
 * route, so a text-to-video model matches none of them.
 */
const REFERENCE_FIELDS: readonly [RegExp, ReferenceField][] = [
  [/^seedance-2\.0(?:-[\w.-]+)?$/i, { name: "first_frame_url", takes: "one" }],
  [/^seedance-[\w.-]*\/image-to-video$/i, { name: "first_frame_url", takes: "one" }],
  [/^seedance-[\w.-]*\/reference-to-video$/i, { name: "reference_image_urls", takes: "list" }],
  [
    /^(?:kling-[\w.-]*|happyhorse-[\w.-]*|grok-imagine(?:-[\w.-]+)?)\/image-to-video$/i,
    { name: "image_urls", takes: "list" },
  ],
  [/^(?:gemini-omni-flash|happyhorse-[\w.-]*)\/reference-to-video$/i, { name: "reference_image_urls", takes: "list" }],
  [/^(?:veo-[\w.-]*|hailuo-[\w.-]*|gemini-omni-flash)\/image-to-video$/i, { name: "image_url", takes: "one" }],
  [/^wan2\.7-video\/image-to-video$/i, { name: "media", takes: "media" }],
];

/**
 * Only the first picture is ever used, even where the field takes a list.
 */
function firstReference(model: string, image: string | undefined): Record<string, unknown> {
  if (!image) return {};
  const field = resolveHiapiReferenceField(model) ?? REFERENCE_FIELDS.find(([pattern]) => pattern.test(model))?.[1];
  if (!field) throw unknownReferences(model);
  // The same picture in each possible shape; the field picks one, so "list" gives { image_urls:
  // [image] }.
  const values = { one: image, list: [image], media: [{ type: "first_frame", url: image }] };
  return { [field.name]: values[field.takes] };
}

/**
 * "1080P" gives "1080p" and "2160" gives "4k", while anything else, "480p" included, becomes
 * "720p". The catalogue may still replace the result.
 */
function resolutionOf(value: unknown): string {
  const name = String(value || "720")
    .toLowerCase()
    .replace(/p$/, "");
  if (name === "1080") return "1080p";
  return name === "4k" || name === "2160" ? "4k" : "720p";
}

const USUAL_SECONDS = [4, 6, 8];

/** A length that the model is known to make, else the nearest thing to a common one. */
function durationOf(model: string, wanted: unknown): number {
  const seconds = Number(wanted);
  // 10 stays 10 if the model lists it and otherwise becomes 6. Missing or unreadable input becomes
  // NaN or 0 and ends as 6 too. A usual length that the model doesn't list passes here and is
  // fitted later: 8 becomes 5 for a list of 5 and 10.
  return isListedValue(model, "duration", seconds) || USUAL_SECONDS.includes(seconds) ? seconds : 6;
}

/**
 * Sound is on unless something is set; then only true, as a boolean or as text in any case, keeps
 * it on, so 1 and "yes" turn it off.
 */
function hasSound(value: unknown): boolean {
  if (value === undefined || value === null || value === "") return true;
  return String(value).toLowerCase() === "true";
}

export function buildHiapiVideoRequest({ config, prompt, images, params }: AdapterContext): HiapiTaskBody {
  const { name: model, route } = splitModelRef(config.model);
  // Undefined when no ratio can be read; a picture then leads to "auto", and text alone to 16:9.
  const ratio = toAspectRatio(firstText(params.ratio, params.size, config.size));
  const values = {
    aspect_ratio: ratio ?? (images.length > 0 ? "auto" : "16:9"),
    resolution: resolutionOf(params.resolution ?? params.vquality ?? config.vquality),
    duration: durationOf(model, params.seconds ?? params.duration ?? config.videoSeconds),
    generate_audio: hasSound(params.generateAudio ?? config.videoGenerateAudio),
  };
  // Runs after the defaults are chosen, so they too are fitted to what the model lists.
  const fitted = Object.entries(values).map(([field, value]) => [field, pickHiapiEnumValue(model, field, value)]);
  return {
    model,
    ...(route && { route }),
    input: { prompt, ...Object.fromEntries(fitted), ...firstReference(model, images[0]) },
  };
}
