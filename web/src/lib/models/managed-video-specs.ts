import type { ManagedVideoSpec } from "../desktop/managed-models.ts";
import { type Fields, isFields } from "../fields.ts";

const MAX_SPECS = 32;
const ORIENTATIONS = ["landscape", "portrait", "square"];

/** An object that has these members and no others. */
const isExactly = (value: unknown, keys: readonly string[]): value is Fields =>
  isFields(value) && Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key));

const isLabel = (value: unknown): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= 128 && value.trim() === value;

function isDuration(value: unknown): boolean {
  if (!isExactly(value, ["min", "max", "default", "integer"]) || typeof value.integer !== "boolean") return false;
  const seconds = [value.min, value.default, value.max] as number[];
  const [least = 0, usual = 0, most = 0] = seconds;
  const isValid = value.integer ? Number.isInteger : Number.isFinite;
  return seconds.every((count) => isValid(count) && count > 0) && least <= usual && usual <= most;
}

const isSpec = (value: unknown): value is ManagedVideoSpec =>
  isExactly(value, ["resolution", "orientation", "quality", "duration"]) &&
  isLabel(value.resolution) &&
  isLabel(value.quality) &&
  ORIENTATIONS.includes(value.orientation as string) &&
  isDuration(value.duration);

/** The films that a model of the cloud's catalogue makes. Nothing when one of them is wrong: no half of a list is used. */
export function parseManagedVideoSpecs(value: unknown): ManagedVideoSpec[] | null {
  if (!Array.isArray(value) || value.length > MAX_SPECS || !value.every(isSpec)) return null;
  if (new Set(value.map(({ resolution }) => resolution)).size !== value.length) return null;
  return value.map((spec) => ({ ...spec, duration: { ...spec.duration } }));
}
