/**
 * Turns a descriptor and an endpoint's published schemas into a frozen profile, and keeps finished
 * profiles in a registry. The descriptor picks the inputs; createReviewedFalProfile compiles each
 * into a simple control, drops the inputs that weren't picked and tightens the media inputs. The
 * registry then copies the profiles it is given and finds them by endpoint id. Contradictions,
 * such as a picked input that the schema lacks, throw while a profile is built or registered, not
 * when it is used.
 */
export type Json = null | string | number | boolean | readonly Json[] | { readonly [name: string]: Json };

export interface JsonSchema {
  type?: string;
  enum?: readonly Json[];
  anyOf?: readonly JsonSchema[];
  properties?: Record<string, JsonSchema>;
  required?: readonly string[];
  items?: JsonSchema;
  /**
   * Keywords without a line above, such as pattern or minItems, are allowed but come back as
   * unknown.
   */
  [keyword: string]: unknown;
}
/** What a service publishes for one of its endpoints. */
export interface EndpointSchemas {
  inputSchema: JsonSchema;
  outputSchema: JsonSchema;
}

export type FalCommonSetting = "size" | "resolution" | "seconds" | "generateAudio" | "quality";
export interface FalFieldDescriptor {
  name: string;
  /** The setting of a node that drives this input; without one the input is an advanced parameter. */
  common?: FalCommonSetting;
  /** What a node's size is called here; a size that isn't listed is sent as it is. */
  valueMap?: Readonly<Record<string, string>>;
  secondsFormat?: "number" | "string" | "seconds-suffix";
}
export interface FalField extends FalFieldDescriptor {
  labelKey: `fal.fields.${string}`;
  kind: "enum" | "number" | "string" | "boolean";
  options?: readonly Json[];
  /**
   * True when no setting of a node drives the field.
   */
  advanced: boolean;
}

export interface FalMediaConstraints {
  maxBytes?: number;
  mimeTypes?: readonly string[];
  minDimension?: number;
  maxDimension?: number;
  minAspectRatio?: number;
  maxAspectRatio?: number;
}
export interface FalMediaSlot {
  field: string;
  /** "many" takes all references that are left. */
  mode: "one" | "many";
  role: "references" | "first" | "last";
  required: boolean;
  constraints?: FalMediaConstraints;
}

export type FalModality = "image" | "video";
export interface FalProfileDescriptor {
  endpointId: string;
  submitPath: string;
  resultPath: string;
  defaults: Readonly<Record<string, Json>>;
  /**
   * Their order is kept in the compiled profile.
   */
  fields: readonly FalFieldDescriptor[];
  media: readonly FalMediaSlot[];
  /** Merged over a property after everything else. */
  propertyConstraints?: Readonly<Record<string, JsonSchema>>;
  /** Assigned onto the whole input schema. */
  inputConstraints?: JsonSchema;
}

export interface FalProfile
  extends Pick<FalProfileDescriptor, "endpointId" | "submitPath" | "resultPath" | "defaults" | "media"> {
  id: string;
  version: 1;
  modality: FalModality;
  inputSchema: JsonSchema;
  outputSchema: JsonSchema;
  fields: readonly FalField[];
}

const invalid = (detail: string) => new Error(`fal_profile_invalid: ${detail}`);

/** Freezes a value with everything in it. */
export function freezeDeep<T>(value: T): T {
  // A frozen object counts as done and its parts aren't visited, which also makes shared parts
  // cheap. Parts are frozen before their owner, so the value must not contain itself.
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    for (const part of Object.values(value)) freezeDeep(part);
    Object.freeze(value);
  }
  return value;
}

const SIMPLE = ["string", "integer", "number", "boolean"] as const;
/**
 * Gives undefined for objects, arrays, null and a missing type, so it serves as a filter too.
 */
const simpleType = ({ type }: JsonSchema) => SIMPLE.find((simple) => simple === type);

/**
 * Writes the narrowed property back into properties, so the caller must pass a copy that it owns.
 */
function compileField(field: FalFieldDescriptor, properties: Record<string, JsonSchema>): FalField {
  const property = properties[field.name];
  if (!property) throw invalid("missing selected field");
  // A property without anyOf is its own single variant. Null and object variants fall away: pixels
  // or a named size leaves the named size, while a choice of string or number leaves two and
  // throws.
  const [variant, ...others] = (property.anyOf ?? [property]).filter(simpleType);
  const type = variant && simpleType(variant);
  if (!type || others.length > 0) throw invalid("selected field is not a simple control");
  const options = variant.enum;
  // The anyOf stays, but the type set beside it must hold as well, so a value of a dropped variant
  // no longer passes.
  properties[field.name] = { ...property, type, ...(options && { enum: options }) };
  return {
    ...field,
    labelKey: `fal.fields.${field.name}`,
    kind: options ? "enum" : type === "integer" ? "number" : type,
    ...(options && { options }),
    advanced: !field.common,
  };
}

// A test of the beginning alone: a picture of many megabytes stands behind it.
const MEDIA_URI: JsonSchema = { type: "string", format: "uri", pattern: "^(https://|data:image/)" };

/** Turns an endpoint's published schema into one that admits nothing but what its descriptor selects. */
export function createReviewedFalProfile(
  descriptor: FalProfileDescriptor,
  schemas: EndpointSchemas | undefined,
  modality: FalModality,
): FalProfile {
  // Cloned because the steps below write into it. Missing schemas clone to undefined and are
  // caught by the next check.
  const input = structuredClone(schemas?.inputSchema);
  if (!schemas || !input?.properties) throw invalid("missing input properties");
  const { endpointId, submitPath, resultPath, defaults, media } = descriptor;
  const published = input.properties;
  // Has to run before properties is filtered out of published, or the profile would get the inputs
  // as they were before narrowing.
  const fields = descriptor.fields.map((field) => compileField(field, published));

  const admitted = new Set(["prompt", ...fields.map(({ name }) => name), ...media.map(({ field }) => field)]);
  // The count isn't a field, yet it stays admitted where it exists, so that a default of
  // num_images: 1 still fits the schema; const rules out any other number.
  if (published.num_images) {
    admitted.add("num_images");
    published.num_images = { ...published.num_images, const: 1 };
  }
  const properties = Object.fromEntries(Object.entries(published).filter(([name]) => admitted.has(name)));
  // A slot's input is added even if the schema doesn't publish it, since spreading undefined adds
  // nothing. With "many" the URI rule applies to each item and an empty list fails; with "one" it
  // applies to the value itself.
  for (const { field, mode } of media) {
    const own = properties[field];
    properties[field] = mode === "many" ? { ...own, minItems: 1, items: MEDIA_URI } : { ...own, ...MEDIA_URI };
  }
  // Runs after the media step so that it can add to or override it: image_urls with minItems 1
  // gains maxItems 10. A name that wasn't admitted throws, so a mistyped limit can't go unnoticed.
  for (const [name, constraints] of Object.entries(descriptor.propertyConstraints ?? {})) {
    if (!Object.hasOwn(properties, name)) throw invalid("constraints for unsupported property");
    properties[name] = { ...properties[name], ...constraints };
  }
  const needed = media.filter(({ required }) => required).map(({ field }) => field);
  // Freezing works in place, so the descriptor's defaults and media and the given output schema
  // are frozen along with the profile. The set keeps prompt from standing twice in required, and
  // inputConstraints comes last, so it can replace any keyword before it.
  return freezeDeep({
    id: endpointId,
    version: 1,
    endpointId,
    modality,
    submitPath,
    resultPath,
    inputSchema: {
      ...input,
      properties,
      required: [...new Set([...(input.required ?? []), "prompt", ...needed])],
      additionalProperties: false,
      ...descriptor.inputConstraints,
    },
    outputSchema: schemas.outputSchema,
    defaults,
    fields,
    media,
  });
}

export interface FalProfileRegistry {
  /**
   * Without a version this means version 1; any other value, even the text "1", finds nothing.
   */
  getFalProfile(endpointId: string, version?: unknown): FalProfile | undefined;
  listFalProfiles(): readonly FalProfile[];
}

export function createFalProfileRegistry(profiles: readonly FalProfile[]): FalProfileRegistry {
  const known = new Map<string, FalProfile>();
  const ids = new Set<string>();
  for (const profile of profiles) {
    const { id, endpointId, version, modality } = profile;
    const sound = id && endpointId && version === 1 && (modality === "image" || modality === "video");
    // Ids and endpoint ids are checked apart, so two profiles with different ids still can't share
    // an endpoint. One bad profile throws and no registry is made.
    if (!sound || ids.has(id) || known.has(endpointId)) {
      throw invalid("duplicate registration or invalid identity, version or modality");
    }
    ids.add(id);
    // The clone keeps the caller's object unfrozen and later changes to it out of the registry.
    known.set(endpointId, freezeDeep(structuredClone(profile)));
  }
  // Built once in order of registration, so each listing returns the same array.
  const all = Object.freeze([...known.values()]);
  return Object.freeze({
    getFalProfile: (endpointId: string, version: unknown = 1) => (version === 1 ? known.get(endpointId) : undefined),
    listFalProfiles: () => all,
  });
}
