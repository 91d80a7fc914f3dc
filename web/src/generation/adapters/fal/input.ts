/*
 * Builds the JSON body for a fal endpoint from its profile and a node's request, and refuses
 * whatever the profile has no place for. Defaults come first, then the prompt, the common settings
 * under the endpoint's own field names, the advanced values and the pictures in their slots. The
 * merged result is checked against the input schema last, so defaults and given values are judged
 * together. The small converters are exported because previews and preparation need the same
 * rules.
 */
import type { FalField, FalMediaSlot, FalProfile, Json } from "../../../lib/models/fal/profile.ts";
import { isJson, isPlainRecord } from "../../../lib/models/fal/provider-options.ts";
import { type SchemaError, schemaErrors } from "../../../lib/models/fal/schema-check.ts";
import type { AdapterContext } from "../contract.ts";

export type FalInput = Record<string, Json>;
export type FalRequest = Pick<AdapterContext, "prompt" | "images" | "audios" | "videos" | "params">;

const invalid = (detail: string) => new Error(`fal_input_invalid: ${detail}`);
const unsupported = () => new Error("fal_unsupported_parameter");

const NUMBER = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)$/;
/**
 * Takes plain decimals such as "6", "+1.5" or ".5", with blanks around them. Number alone would
 * also accept "1e3" and "0x10" and read a blank text as 0; here these give undefined, as do
 * infinite values.
 */
export function numberOf(value: unknown): number | undefined {
  const isNumeric = typeof value === "number" || (typeof value === "string" && NUMBER.test(value.trim()));
  const number = isNumeric ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

export function formatSeconds(seconds: number, format: FalField["secondsFormat"]): string | number {
  if (format === "number") return seconds;
  return format === "seconds-suffix" ? `${seconds}s` : String(seconds);
}

/** What the service calls a size of the settings. */
export const sizeName = ({ valueMap }: FalField, value: unknown): unknown =>
  typeof value === "string" && valueMap && Object.hasOwn(valueMap, value) ? valueMap[value] : value;

function commonValue(field: FalField, value: unknown): unknown {
  if (field.common === "size") return sizeName(field, value);
  // "auto" goes through only where the field lists it as an option; elsewhere it fails below like
  // any other text that isn't a number.
  if (field.common !== "seconds" || (value === "auto" && field.options?.includes("auto"))) return value;
  const seconds = numberOf(value);
  if (seconds === undefined) throw invalid("/duration: expected finite seconds");
  if (!field.secondsFormat) throw new Error("fal_profile_invalid: missing seconds conversion");
  return formatSeconds(seconds, field.secondsFormat);
}

function demandJson(value: unknown): Json {
  if (!isJson(value)) throw invalid("invalid parameter value");
  // The copy keeps the built input apart from the nested objects of the caller's params.
  return structuredClone(value);
}

function commonValues({ fields }: FalProfile, params: Record<string, unknown>): FalInput {
  const given = Object.entries(params).filter(([name]) => name !== "providerParams");
  return Object.fromEntries(
    given.map(([name, value]) => {
      // Params arrive under common names and leave under the endpoint's own; a single name without
      // a field refuses the whole request.
      const field = fields.find(({ common }) => common === name);
      if (!field) throw unsupported();
      return [field.name, demandJson(commonValue(field, value))];
    }),
  );
}

function advancedValues({ fields }: FalProfile, params: Record<string, unknown>): FalInput {
  const given = Object.hasOwn(params, "providerParams") ? params.providerParams : {};
  if (!isPlainRecord(given)) throw invalid("providerParams must be an object");
  return Object.fromEntries(
    Object.entries(given).map(([name, value]) => {
      // A field that has a common name can't be set this way, so an advanced value can't silently
      // override the setting shown for it.
      if (!fields.some((field) => field.name === name && field.advanced && !field.common)) throw unsupported();
      return [name, demandJson(value)];
    }),
  );
}

/** Gives the references to the slots in their order; what is left over has no place. */
export function fillMediaSlots<T>(slots: readonly FalMediaSlot[], images: readonly T[]) {
  // splice takes pictures away, so it works on a copy. A "many" slot takes all that remain and
  // leaves later slots empty; three pictures for two single slots fill one each and leave an extra
  // of 1.
  const rest = [...images];
  const filled = slots.map((slot) => ({ slot, images: rest.splice(0, slot.mode === "many" ? rest.length : 1) }));
  return { filled, extra: rest.length };
}

function mediaValues({ media }: FalProfile, images: readonly string[]): FalInput {
  const { filled, extra } = fillMediaSlots(media, images);
  const missing = filled.find(({ slot, images: taken }) => slot.required && taken.length === 0);
  if (missing) throw new Error(`fal_missing_reference:${missing.slot.field}`);
  if (extra > 0) throw new Error("fal_extra_references");
  return Object.fromEntries(
    filled.flatMap(({ slot, images: [first, ...others] }) =>
      first === undefined ? [] : [[slot.field, slot.mode === "many" ? [first, ...others] : first]],
    ),
  );
}

/**
 * JSON Pointer escaping, where "a/b~c" becomes "a~1b~0c". The tilde has to go first, or the "~1"
 * made from a slash would be escaped again.
 */
const escapeName = (name: string) => name.replaceAll("~", "~0").replaceAll("/", "~1");

function describe({ instancePath, params, message }: SchemaError): string[] {
  const { requiredProperties = [], additionalProperties = [] } = params as Record<string, string[]>;
  const names = [...requiredProperties, ...additionalProperties];
  // An error about missing or surplus properties yields one line per name, such as "/prompt: ...",
  // because its own path points only to the object around them.
  const places = names.length > 0 ? names.map((name) => `${instancePath}/${escapeName(name)}`) : [instancePath || "/"];
  return places.map((place) => `${place}: ${message || "invalid value"}`);
}

export function validateFalInput({ inputSchema }: FalProfile, input: FalInput): void {
  const errors = schemaErrors(inputSchema, input);
  if (errors.length > 0) throw invalid(errors.flatMap(describe).join("; "));
}

/** What an endpoint is sent: nothing but what its reviewed profile knows, and all of it as its schema wants it. */
export function buildFalInput(profile: FalProfile, request: FalRequest): FalInput {
  const { prompt, images, audios = [], videos = [], params } = request;
  if (audios.length > 0 || videos.length > 0) throw new Error("fal_unsupported_media");
  // Later spreads win, so whatever the node gives replaces a default. The defaults are cloned to
  // keep the shared profile out of the input.
  const input: FalInput = {
    ...structuredClone(profile.defaults),
    prompt,
    ...commonValues(profile, params),
    ...advancedValues(profile, params),
    ...mediaValues(profile, images),
  };
  validateFalInput(profile, input);
  return input;
}
