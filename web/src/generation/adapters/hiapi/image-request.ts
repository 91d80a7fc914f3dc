/*
 * Turns a context into the body of an image task. The model's name is settled first, because the
 * reference field and the allowed values are looked up under the final name. The route then
 * decides the shape: beta takes a size in pixels, the others an aspect ratio and a resolution. A
 * request that can't be expressed throws here, before anything is sent.
 */
import { translate } from "../../../ui/i18n/runtime.ts";
import { parsePixelSize } from "../../protocols/image-sizes.ts";
import { RequestError, unknownReferences } from "../../shared/errors.ts";
import type { AdapterContext } from "../contract.ts";
import {
  firstText,
  pickHiapiEnumValue,
  type ReferenceField,
  resolveHiapiReferenceField,
  toAspectRatio,
} from "./catalog-values.ts";
import { type HiapiTaskBody, splitModelRef } from "./task.ts";

/**
 * Further pictures are dropped without an error.
 */
const MAX_REFERENCES = 5;
const LONG_SIDE = 1024;

/** Pictures are made from text and from pictures by models of their own. */
function modelFor(name: string, hasReferences: boolean): string {
  // Only this ending is exchanged; a name without it, such as "nano-banana", stays as it is for
  // both uses.
  if (hasReferences) return name.replace(/\/text-to-image$/i, "/image-to-image");
  if (/\/image-(?:to-image|edit)$/i.test(name)) {
    throw new RequestError(translate("apiErrors.hiapiImageToImageNeedsReference", { model: name }));
  }
  return name;
}

/**
 * Used when the catalogue gives no usable field. The exact names come first because the general
 * pattern at the end would match them too.
 */
function builtinReferenceField(model: string): ReferenceField | undefined {
  const name = model.toLowerCase();
  if (name === "gpt-image-2/image-to-image") return { name: "input_urls", takes: "list" };
  if (name === "grok-imagine-image-2.0/image-to-image") return { name: "image", takes: "one" };
  return /\/image-(?:to-image|edit)$/.test(name) ? { name: "image_urls", takes: "list" } : undefined;
}

function references(model: string, images: readonly string[]): Record<string, unknown> {
  if (images.length === 0) return {};
  const known = resolveHiapiReferenceField(model);
  // Records with roles aren't built for images, so a catalogue field of that kind is passed over
  // for the built-in one.
  const field = known && known.takes !== "media" ? known : builtinReferenceField(model);
  // Dropping the pictures instead would make a result that ignores them.
  if (!field) throw unknownReferences(model);
  return { [field.name]: field.takes === "one" ? images[0] : images.slice(0, MAX_REFERENCES) };
}

function pixelSize(size: string): string {
  if (parsePixelSize(size)) return size;
  const [width = 0, height = 0] = /^\d+:\d+$/.test(size) ? size.split(":").map(Number) : [];
  // Covers text that is no ratio as well as a zero side, which would give an unusable size.
  if (!width || !height) return "auto";
  // The lower bound matters for extreme ratios: 5000:1 would round its short side to 0, and gives
  // 1024x1 instead.
  const side = (part: number) => Math.max(1, Math.round((LONG_SIDE * part) / Math.max(width, height)));
  return `${side(width)}x${side(height)}`;
}

/**
 * Keys are in lower case, as shape prepares them; an empty or unlisted quality ends up as "1K".
 */
const RESOLUTIONS: Record<string, string> = { high: "4K", "4k": "4K", "4": "4K", medium: "2K", "2k": "2K", "2": "2K" };

function shape(model: string, { config, params }: AdapterContext): Record<string, unknown> {
  const ratio = toAspectRatio(firstText(params.ratio, params.size, config.size)) ?? "auto";
  const quality = firstText(params.resolution, params.quality, config.quality).toLowerCase();
  return {
    aspect_ratio: pickHiapiEnumValue(model, "aspect_ratio", ratio),
    resolution: pickHiapiEnumValue(model, "resolution", RESOLUTIONS[quality] ?? "1K"),
  };
}

export function buildHiapiImageRequest(context: AdapterContext): HiapiTaskBody {
  const { config, prompt, images, params } = context;
  const { name, route } = splitModelRef(config.model);
  const model = modelFor(name, images.length > 0);
  const isBeta = route === "beta" || /@beta$/i.test(config.model);
  // Only "high" in the parameters counts; "medium" and the configured quality give "low" on the
  // ext route.
  const isSharp = firstText(params.quality).toLowerCase() === "high";
  return {
    model,
    ...(route && { route }),
    input: {
      prompt,
      ...(isBeta ? { size: pixelSize(firstText(params.size, config.size)) } : shape(model, context)),
      ...(route === "ext" && { quality: isSharp ? "high" : "low" }),
      ...references(model, images),
    },
  };
}
