/*
 * Checks the cloud's list of models and builds descriptors from the fields it knows. readCatalogue
 * settles whose list it is, then each model goes through readModel, which hands its optional parts
 * to readers of their own. Whatever doesn't fit ends in an exception, so a caller gets the
 * complete list or none. Optional parts that are absent stay absent from the result instead of
 * being set to undefined.
 */
import type { ManagedInputSlot, ManagedModelDescriptor } from "#lib/desktop/managed-models.ts";
import { parseManagedVideoSpecs } from "#lib/models/managed-video-specs.ts";
import { readList, readObject, readText } from "./answers.ts";
import { CloudFailure } from "./failure.ts";

const CAPABILITIES = ["text", "image", "video", "audio"] as const;
const EXECUTIONS = ["direct", "remote_task"] as const;
const SLOT_KINDS = ["image", "audio", "video"] as const;
const MODALITIES = [["text"], ["text", "image"]] as const;
const SPEC_AXES = ["aspectRatios", "resolutions", "qualities"] as const;
const LONGEST_LIST = 32;
const LONGEST_TEXT = 128;
const FIELD_NAME = /^[A-Za-z][A-Za-z0-9_]{0,63}$/;
const MEDIA_TYPE = /^[-A-Za-z0-9_.+]+\/[-A-Za-z0-9_.+]+$/;

function refuse(): never {
  throw new CloudFailure("invalid_cloud_response");
}

/**
 * The fallback must be ?? and not ||: readSlot looks for a boolean here, and a found false has to
 * be returned, not refused.
 */
const oneOf = <const Value>(value: unknown, values: readonly Value[]): Value =>
  values.find((known) => known === value) ?? refuse();

/** The models that the user's plan offers. One wrong field refuses them all. */
export function readCatalogue(value: unknown, subjectId: string): ManagedModelDescriptor[] {
  const { subject_id, models } = readObject(value);
  if (subject_id !== subjectId) refuse();
  const catalogue = readList(models).map((model) => readModel(readObject(model)));
  // Ids must be unique: two models with the id "a" make a set of 1 against a list of 2, and the
  // list is refused.
  if (new Set(catalogue.map(({ id }) => id)).size !== catalogue.length) refuse();
  return catalogue;
}

/**
 * Unknown fields of a model are dropped without complaint, unlike those of a spec or a slot, which
 * refuse the catalogue.
 */
function readModel(model: Record<string, unknown>): ManagedModelDescriptor {
  const capability = oneOf(model.capability, CAPABILITIES);
  const { input_modalities, video_specs, spec, input_slots } = model;
  return {
    id: readText(model.id),
    name: readText(model.name),
    capability,
    execution: oneOf(model.execution, EXECUTIONS),
    ...(input_modalities === undefined ? {} : { input_modalities: readModalities(input_modalities, capability) }),
    ...(video_specs === undefined ? {} : { video_specs: parseManagedVideoSpecs(video_specs) ?? refuse() }),
    ...(spec === undefined ? {} : { spec: readSpec(readObject(spec)) }),
    ...(input_slots === undefined ? {} : { input_slots: readSlots(readList(input_slots)) }),
  };
}

function readModalities(value: unknown, capability: string): ["text"] | ["text", "image"] {
  // Comparing the JSON text makes the order count: ["text","image"] is known, ["image","text"]
  // isn't.
  const known = MODALITIES.find((modalities) => JSON.stringify(modalities) === JSON.stringify(value));
  if (!known || capability !== "text") refuse();
  // A copy is handed out, so a caller that changes its list doesn't change the constant.
  return [...known] as ["text"] | ["text", "image"];
}

function readSpec(spec: Record<string, unknown>): NonNullable<ManagedModelDescriptor["spec"]> {
  if (!Object.keys(spec).every((key) => (SPEC_AXES as readonly string[]).includes(key))) refuse();
  const axes = SPEC_AXES.filter((axis) => spec[axis] !== undefined);
  return Object.fromEntries(axes.map((axis) => [axis, readAxis(readList(spec[axis]))]));
}

/**
 * The limits are inclusive: 32 texts of 128 characters pass, and so does an empty list.
 */
function readAxis(values: unknown[]): string[] {
  const texts = values.map(readText);
  if (texts.length > LONGEST_LIST || texts.some((text) => text.length > LONGEST_TEXT)) refuse();
  return texts;
}

function readSlots(values: unknown[]): ManagedInputSlot[] {
  const slots = values.map((value) => readSlot(readObject(value)));
  if (slots.length > LONGEST_LIST || new Set(slots.map(({ field }) => field)).size !== slots.length) refuse();
  return slots;
}

function readSlot(slot: Record<string, unknown>): ManagedInputSlot {
  // Exactly these four keys must be there, in whatever order the cloud sent them. Sorting comes
  // first because the comparison is with one fixed text.
  if (Object.keys(slot).sort().join() !== "accept_types,field,kind,required") refuse();
  const field = readText(slot.field);
  const types = readList(slot.accept_types).map(readText);
  const areTypes = types.every((type) => type.length <= LONGEST_TEXT && MEDIA_TYPE.test(type));
  if (!FIELD_NAME.test(field) || types.length < 1 || types.length > 8 || !areTypes) refuse();
  return {
    field,
    kind: oneOf(slot.kind, SLOT_KINDS),
    required: oneOf(slot.required, [true, false]),
    accept_types: types,
  };
}
