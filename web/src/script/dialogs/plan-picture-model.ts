import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";

const REDRAWS = /(^|\/)gpt-image-2\/image-to-image(@.*)?$/i;
const SECOND_IMAGE = /image[\s_-]*2(?![\d.])/i;
const EDITS = /image[\s_-]*to[\s_-]*image|图生图|\bedit\b/i;

const wordsOf = ({ id, name }: ManagedModelDescriptor) => `${id} ${name}`;

/** Whether a model can be given pictures, and whether it can do without: by its name where the plan doesn't say. */
function picturesFor(model: ManagedModelDescriptor): "none" | "some" | "needed" {
  const slots = model.input_slots?.filter(({ kind }) => kind === "image") ?? [];
  if (slots.length === 0) return EDITS.test(wordsOf(model)) ? "needed" : "none";
  return slots.some(({ required }) => required) ? "needed" : "some";
}

/**
 * Which of the plan's models a script's pictures begin with: the first wanted one that can make them, from text alone or
 * after the script's characters, else the best one that can. None until the plan's models are known.
 */
export function planPictureModel(
  models: readonly ManagedModelDescriptor[],
  wanted: readonly (string | undefined)[],
  isFromText: boolean,
): string {
  const fitting = models.filter((model) => picturesFor(model) !== (isFromText ? "needed" : "none"));
  const offered = fitting.length > 0 ? fitting : models;
  const model =
    wanted.flatMap((id) => offered.find((one) => one.id === id) ?? [])[0] ??
    offered.find(({ id }) => REDRAWS.test(id)) ??
    offered.find((one) => SECOND_IMAGE.test(wordsOf(one))) ??
    offered[0];
  return model?.id ?? "";
}
