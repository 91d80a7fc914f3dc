import { parsePixelSize } from "../../protocols/image-sizes.ts";
import { findHiapiInput, findHiapiModel } from "./catalog.ts";

const wordOf = (value: string | number) => String(value).trim().toLowerCase();

/** "1K" is 1024, and "720p" as good as 720. */
function sizeOf(value: string | number): number {
  const [, digits, unit] = /^(\d+(?:\.\d+)?)(k|p)?$/.exec(wordOf(value)) ?? [];
  return Number(digits) * (unit === "k" ? 1024 : 1);
}

/** The listed value that means what is wanted. */
function listed(options: readonly (string | number)[], wanted: string | number): string | number | undefined {
  const exact = options.find((option) => wordOf(option) === wordOf(wanted));
  return exact ?? options.find((option) => sizeOf(option) === sizeOf(wanted));
}

/** Fits a value to what the catalogue lists for the model; one that it doesn't know is sent as it is. */
export function pickHiapiEnumValue(model: string, field: string, wanted: unknown): unknown {
  const input = findHiapiInput(model, field);
  const isMissing = wanted === undefined || wanted === null || wanted === "";
  if (!input) return wanted;
  const { enum: options = [], default: initial } = input;
  if (options.length === 0) return isMissing ? initial : wanted;
  if (isMissing) return initial ?? options[0];
  if (typeof wanted !== "string" && typeof wanted !== "number") return wanted;
  return listed(options, wanted) ?? options[0];
}

export const isListedValue = (model: string, field: string, wanted: number): boolean =>
  listed(findHiapiInput(model, field)?.enum ?? [], wanted) !== undefined;

/** Where a model takes its references: one address, a list of them, or a list of records with their roles. */
export interface ReferenceField {
  name: string;
  takes: "one" | "list" | "media";
}

const SINGLE = ["first_frame_url", "last_frame_url", "image", "image_url", "input_url"];
const LISTS = ["reference_image_urls", "image_urls", "input_urls"];

export function resolveHiapiReferenceField(model: string): ReferenceField | undefined {
  const inputs = findHiapiModel(model)?.input ?? [];
  const typeOf = (name: string) => inputs.find((input) => input.name === name)?.type;
  const single = SINGLE.find((name) => ![undefined, "string[]"].includes(typeOf(name)));
  if (single) return { name: single, takes: "one" };
  if (["object[]", "array"].includes(typeOf("media") ?? "")) return { name: "media", takes: "media" };
  const many = LISTS.find((name) => typeOf(name));
  return many ? { name: many, takes: "list" } : undefined;
}

/** The first text that says something. */
export const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === "string" && value.trim() !== "")?.trim() ?? "";

const divisor = (a: number, b: number): number => (b === 0 ? a : divisor(b, a % b));

/** A ratio out of a ratio, "auto" or a size in pixels. */
export function toAspectRatio(size: string): string | undefined {
  if (size === "auto" || /^\d+:\d+$/.test(size)) return size;
  const pixels = parsePixelSize(size);
  const shared = pixels && divisor(pixels.width, pixels.height);
  return shared ? `${pixels.width / shared}:${pixels.height / shared}` : undefined;
}
