import type { FalField, FalProfile, Json } from "./profile.ts";
import { getFalProfile } from "./profiles.ts";

type Params = Record<string, Json>;
interface ProviderOptionsEntry {
  provider: "fal";
  profileId: string;
  profileVersion: 1;
  params: Params;
}
/** The advanced parameters that a node keeps for each model that it was used with, by the model's reference. */
export interface ProviderOptions {
  version: 1;
  models: Record<string, ProviderOptionsEntry>;
}

type Code = "fal_options_version" | "fal_options_profile" | "fal_options_invalid" | "fal_unsupported_parameter";
function demand(condition: unknown, code: Code): asserts condition {
  if (!condition) throw new Error(code);
}

export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** True for what JSON can carry unchanged. A value may stand in several places, but not inside itself. */
export function isJson(value: unknown, within: readonly object[] = []): value is Json {
  if (value === null || typeof value === "string" || typeof value === "boolean") return true;
  if (typeof value === "number") return Number.isFinite(value);
  if (typeof value !== "object" || within.includes(value)) return false;
  if (!Array.isArray(value) && !isPlainRecord(value)) return false;
  const inside = [...within, value];
  return Object.values(value).every((part) => isJson(part, inside));
}

export function checkOptions(options: unknown): asserts options is ProviderOptions | undefined {
  if (options === undefined) return;
  demand(isPlainRecord(options) && options.version === 1 && isPlainRecord(options.models), "fal_options_version");
}

/** A model's reference is its channel's id, "::" and the endpoint. */
export function checkIdentity(channelModelId: string, profile: FalProfile): void {
  const channelEnd = channelModelId.indexOf("::");
  const named = channelEnd > 0 && channelModelId.slice(channelEnd + 2) === profile.endpointId;
  const registered = getFalProfile(profile.id, profile.version);
  demand(named && registered?.endpointId === profile.endpointId, "fal_options_profile");
}

const advancedField = (profile: FalProfile, name: string): FalField | undefined =>
  profile.fields.find((field) => field.name === name && field.advanced);

export function checkParams(params: unknown, profile: FalProfile): asserts params is Params {
  demand(isPlainRecord(params) && isJson(params), "fal_options_invalid");
  const known = Object.keys(params).every((name) => advancedField(profile, name));
  demand(known, "fal_unsupported_parameter");
}

function readEntry(options: ProviderOptions, channelModelId: string): { profile: FalProfile; params: Params } {
  const entry: unknown = options.models[channelModelId];
  demand(isPlainRecord(entry) && entry.provider === "fal" && entry.profileVersion === 1, "fal_options_profile");
  const { profileId, params } = entry;
  const profile = typeof profileId === "string" ? getFalProfile(profileId) : undefined;
  demand(profile, "fal_options_profile");
  checkIdentity(channelModelId, profile);
  checkParams(params, profile);
  return { profile, params };
}

/** A copy of what a node keeps for one model; entries of other models are not looked at. */
export function readProviderParams(options: unknown, channelModelId: string): Params {
  checkOptions(options);
  if (!options || !Object.hasOwn(options.models, channelModelId)) return {};
  return structuredClone(readEntry(options, channelModelId).params);
}

/** The options with further values for one model; everything else in them stays as it was. */
export function buildFalProviderOptions(
  options: unknown,
  channelModelId: string,
  profile: FalProfile,
  params: unknown,
): ProviderOptions {
  checkOptions(options);
  checkIdentity(channelModelId, profile);
  checkParams(params, profile);
  const entry: ProviderOptionsEntry = {
    provider: "fal",
    profileId: profile.id,
    profileVersion: profile.version,
    params: { ...readProviderParams(options, channelModelId), ...structuredClone(params) },
  };
  return { version: 1, models: { ...options?.models, [channelModelId]: entry } };
}

const hasOnly = (value: object, names: readonly string[]) => Object.keys(value).every((name) => names.includes(name));

function suits(field: FalField | undefined, value: Json): boolean {
  if (typeof value === "string" && /^data:/i.test(value)) return false;
  return field?.options ? field.options.includes(value) : typeof value === field?.kind;
}

/** The strict check of options that were written by an agent: every entry is looked at, and nothing unknown passes. */
export function validateProviderOptions(value: unknown): ProviderOptions {
  demand(isPlainRecord(value) && isJson(value) && hasOnly(value, ["version", "models"]), "fal_options_invalid");
  checkOptions(value);
  const options = value as unknown as ProviderOptions;
  for (const [channelModelId, entry] of Object.entries(options.models)) {
    const { profile, params } = readEntry(options, channelModelId);
    const fits = Object.entries(params).every(([name, param]) => suits(advancedField(profile, name), param));
    demand(fits && hasOnly(entry, ["provider", "profileId", "profileVersion", "params"]), "fal_options_invalid");
  }
  return structuredClone(options);
}
