import {
  chooseManagedModel,
  type ManagedCatalogSnapshot,
  managedModelsOf,
} from "../../generation/sources/managed-catalog.ts";
import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import type { AiConfig } from "../../types/ai-config.ts";

const REDRAWS = /(^|\/)gpt-image-2\/image-to-image(@.*)?$/i;
const SECOND_IMAGE = /image[\s_-]*2(?![\d.])/i;
const EDITS = /image[\s_-]*to[\s_-]*image|图生图|\bedit\b/i;

const slotsOf = ({ input_slots = [] }: ManagedModelDescriptor) => input_slots.filter(({ kind }) => kind === "image");
const takesPictures = (model: ManagedModelDescriptor) => slotsOf(model).length > 0;
const drawsFromText = (model: ManagedModelDescriptor) => slotsOf(model).every(({ required }) => !required);

function redraws(model: ManagedModelDescriptor): boolean {
  const words = `${model.id} ${model.name}`;
  return SECOND_IMAGE.test(words) && (EDITS.test(words) || takesPictures(model));
}

/**
 * The plan's model that a script's pictures begin with: the chosen one, where it can make them from text alone, or after
 * the script's characters. None until the plan's models are known.
 */
export function planPictureModel(
  config: AiConfig,
  isFromText: boolean,
  snapshot: ManagedCatalogSnapshot | null,
): string {
  const configured = chooseManagedModel(config, "image", undefined, snapshot);
  if (!configured || (isFromText ? drawsFromText : takesPictures)(configured)) return configured?.id ?? "";
  const models = managedModelsOf(snapshot, "image");
  const found = isFromText
    ? models.find(drawsFromText)
    : (models.find(({ id }) => REDRAWS.test(id)) ?? models.find(redraws) ?? models.find(takesPictures));
  return (found ?? configured).id;
}
