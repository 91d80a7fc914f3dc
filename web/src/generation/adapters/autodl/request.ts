/*
 * Checks a request against the definition of its workflow and builds the body to send. Prompt,
 * duration, resolution and media are handled apart: each part returns just its own fields, or
 * throws a translated RequestError at the first breach. Everything is synchronous and nothing is
 * sent, so the same check serves validation and submission. Binding references uses the same
 * fillSlots, so both agree on which reference fills which field.
 */
import { type AutodlMediaSlot, type AutodlWorkflow, getAutodlWorkflow } from "../../../lib/models/autodl/workflows.ts";
import { type MessageKey, translate } from "../../../ui/i18n/runtime.ts";
import { RequestError } from "../../shared/errors.ts";
import type { AdapterContext } from "../contract.ts";

export const refuse = (key: MessageKey, values?: Record<string, string | number>): RequestError =>
  new RequestError(translate(key, values));

export function workflowOf(id: string): AutodlWorkflow {
  const workflow = getAutodlWorkflow(id);
  if (!workflow) throw refuse("autodlGeneration.unsupportedWorkflow");
  return workflow;
}

/**
 * This order is also the order of the bindings and checks: images, then audio, then video.
 */
export const MEDIA_KINDS = ["image", "audio", "video"] as const;
export type MediaKind = AutodlMediaSlot["kind"];

/** "Image 2", or the kind alone without an index. */
const kindLabel = (kind: MediaKind, index: number | "" = ""): string =>
  translate(`autodlGeneration.${kind}`, { index }).trim();

/** What users call an input: the place among those of its kind. */
export function slotLabel({ field, kind }: AutodlMediaSlot, index: number): string {
  // Frame inputs have names of their own; the others are counted from one, so index 0 of the
  // images is "Image 1".
  if (field === "first_frame") return translate("autodlGeneration.firstFrame");
  if (field === "last_frame") return translate("autodlGeneration.lastFrame");
  return kindLabel(kind, index + 1);
}

/** Gives the references of one kind to the workflow's slots in their order. */
export function fillSlots<T>(workflow: AutodlWorkflow, kind: MediaKind, references: readonly T[]) {
  // Filtering keeps the workflow's order, and positions count within one kind: after two image
  // slots, the first audio slot still has index 0.
  const slots = workflow.media.filter((slot) => slot.kind === kind);
  // The loop below runs over slots and would drop surplus references without a word.
  if (references.length > slots.length) {
    throw refuse("autodlGeneration.tooManyReferences", { count: slots.length, kind: kindLabel(kind) });
  }
  return slots.flatMap((slot, index) => {
    const reference = references[index];
    if (reference) return [{ slot, reference }];
    if (slot.required) throw refuse("autodlGeneration.missingReference", { name: slotLabel(slot, index) });
    // An optional slot without a reference yields no entry, so its field is absent from the body.
    return [];
  });
}

export function isWebAddress(text: string): boolean {
  // URL.parse returns null where the constructor would throw.
  const url = /^https?:/i.test(text) ? URL.parse(text) : null;
  return Boolean(url && !url.username && !url.password);
}

function assertMedia({ field, acceptTypes }: AutodlMediaSlot, source: string): void {
  // Only the part before the first comma is matched, not the payload:
  // "data:audio/mpeg;base64,AAAA" gives "audio/mpeg". Without a comma the slice is empty and no
  // type is found.
  const type = /^data:([^;,]+);base64$/i.exec(source.slice(0, Math.max(0, source.indexOf(","))))?.[1];
  // The type behind a web address is unknown here, so such a source is accepted for its address
  // alone.
  if (type ? acceptTypes.includes(type.toLowerCase()) : isWebAddress(source)) return;
  throw refuse("autodlGeneration.invalidMedia", { name: field, types: acceptTypes.join(", ") });
}

function promptOf({ prompt: rule }: AutodlWorkflow, prompt: string): Record<string, unknown> {
  if (!rule) return {};
  const { minLength: min, maxLength: max } = rule;
  // Blank text is refused even if its length fits; the length itself is counted untrimmed.
  if (!prompt.trim() || prompt.length < min || prompt.length > max) {
    throw refuse("autodlGeneration.promptLength", { min, max });
  }
  return { prompt };
}

const isGiven = (value: unknown) => value !== undefined && value !== null && value !== "";

function durationOf({ duration }: AutodlWorkflow, seconds: unknown): Record<string, unknown> {
  if (!duration) return {};
  const { field, min, max, integer } = duration;
  // Number("") is 0, so an empty setting must be replaced by the default before the conversion. A
  // given 0 is kept and meets the range check.
  const value = Number(isGiven(seconds) ? seconds : duration.default);
  // The range is written as a negated match so that NaN fails too: "abc" satisfies neither
  // comparison.
  if (!(value >= min && value <= max) || (integer && !Number.isInteger(value))) {
    const whole = integer ? translate("autodlGeneration.integer") : "";
    throw refuse("autodlGeneration.invalidDuration", { min, max, integer: whole });
  }
  return { [field]: value };
}

function resolutionOf({ resolution }: AutodlWorkflow, wanted: unknown): Record<string, unknown> {
  const value = isGiven(wanted) ? wanted : resolution.default;
  if (typeof value !== "string" || !resolution.options.includes(value)) {
    throw refuse("autodlGeneration.invalidResolution");
  }
  return { resolution: value };
}

/** What a run of the context's workflow is started with. */
export function validateAutodlRequest({
  config,
  prompt,
  images,
  audios = [],
  videos = [],
  params,
}: AdapterContext): Record<string, unknown> {
  const workflow = workflowOf(config.model);
  const body = {
    ...promptOf(workflow, prompt),
    ...durationOf(workflow, params.seconds),
    ...resolutionOf(workflow, params.resolution),
  };
  const given = { image: images, audio: audios, video: videos };
  const media = MEDIA_KINDS.flatMap((kind) => fillSlots(workflow, kind, given[kind]));
  // Slots are filled for all kinds first, so a wrong number of references is reported before a
  // wrong type.
  for (const { slot, reference } of media) assertMedia(slot, reference);
  return { ...body, ...Object.fromEntries(media.map(({ slot, reference }) => [slot.field, reference])) };
}
