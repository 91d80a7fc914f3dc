import { buildFalInput } from "../../generation/adapters/fal/input.ts";
import { falRequestParams, NOT_READ_YET, toFalFieldValue } from "../../generation/adapters/fal/prepare.ts";
import { formatGenerationError } from "../../generation/tasks/errors.ts";
import type { FalField, FalProfile, Json } from "../../lib/models/fal/profile.ts";
import { buildFalProviderOptions, readProviderParams } from "../../lib/models/fal/provider-options.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import type { GenerationRequestContext } from "../generation/reference-input.ts";
import { FAL_COMMON_FIELD_KEYS, FAL_COMMON_METADATA_KEYS, falDefaultValueText } from "../node-settings/fal-config.ts";

export interface ParameterSource {
  profile: FalProfile;
  /** The settings that hold for the node. */
  config: AiConfig;
  /** The node's `providerOptions`, from wherever they came. */
  options: unknown;
}

/** The values that the form shows, by field. Parameters that can't be read give way to the endpoint's own values. */
export function shownParameters({ profile, config, options }: ParameterSource): ReadonlyMap<string, unknown> {
  let own: Record<string, Json> = {};
  try {
    own = readProviderParams(options, config.model);
  } catch {
    // What is wrong with them stands under the form.
  }
  const initial = ({ name }: FalField) =>
    profile.defaults[name] ?? profile.inputSchema.properties?.[name]?.default ?? undefined;
  return new Map(
    profile.fields.map((field) => {
      const text = field.common && config[FAL_COMMON_FIELD_KEYS[field.common]];
      if (text) return [field.name, toFalFieldValue(field, text)];
      return [field.name, Object.hasOwn(own, field.name) ? own[field.name] : initial(field)];
    }),
  );
}

/** Fails when the endpoint would refuse the request; the pictures themselves are looked at when they are sent. */
export function checkRequest({ profile, config, options }: ParameterSource, context: GenerationRequestContext): void {
  buildFalInput(profile, {
    prompt: context.prompt || "Preview",
    images: context.referenceImages.map(() => NOT_READ_YET),
    audios: context.referenceAudios.map(({ url }) => url),
    videos: context.referenceVideos.map(({ url }) => url),
    params: falRequestParams(profile, config, options),
  });
}

/** Fails when the endpoint would refuse the settings, whatever the prompt and the pictures are. */
export function checkParameters({ profile, config, options }: ParameterSource): void {
  const images = profile.media.filter(({ required }) => required).map(() => NOT_READ_YET);
  buildFalInput(profile, { prompt: "Preview", images, params: falRequestParams(profile, config, options) });
}

/** The user's words for what fails, or nothing. */
export function failureOf(work: () => void): string | undefined {
  try {
    work();
    return undefined;
  } catch (error) {
    return formatGenerationError(error);
  }
}

/** What a node keeps of a changed field: settings that other models know too as text, the others for this model. */
export function parameterPatch(
  { profile, config, options }: ParameterSource,
  field: FalField,
  value: Json | undefined,
): NodeMetadata {
  if (field.common) return { [FAL_COMMON_METADATA_KEYS[field.common]]: falDefaultValueText(field, value) };
  const changed = value === undefined ? {} : { [field.name]: value };
  const providerOptions = buildFalProviderOptions(options, config.model, profile, changed);
  if (value === undefined) delete providerOptions.models[config.model]?.params[field.name];
  return { providerOptions };
}
