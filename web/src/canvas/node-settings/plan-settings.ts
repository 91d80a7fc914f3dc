import {
  allowsSeconds,
  defaultVideoSpec,
  managedVideoSpecs,
  ratiosOf,
  selectedVideoSpec,
  tiersOf,
} from "../../generation/managed/specs.ts";
import { chooseManagedModel } from "../../generation/sources/managed-catalog.ts";
import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import type { AiConfig, ModelCapability } from "../../types/ai-config.ts";
import type { NodeMetadata, Size } from "../../types/canvas.ts";

/** The shape of a film as other settings name it: the place for the film on the canvas has it. */
const SIZES = { landscape: "1280x720", portrait: "720x1280", square: "1024x1024" };

const takenOr = (offered: readonly string[], value: string) =>
  offered.length === 0 || offered.includes(value) ? value : (offered[0] ?? value);

function imageSettings({ spec }: ManagedModelDescriptor, config: AiConfig, own: NodeMetadata): Partial<AiConfig> {
  return {
    ...(!own.size && { size: takenOr(ratiosOf(spec), config.size) }),
    // A size of its own that the model hasn't got is asked for as the first one.
    quality: takenOr(tiersOf(spec), config.quality),
  };
}

/** The shape nearest to that of a picture, among those that the plan's model makes. */
export function planShapeOf(config: AiConfig, { width, height }: Size): string {
  const distance = (ratio: string) => {
    const [across = 1, down = 1] = ratio.split(":").map(Number);
    return Math.abs(Math.log((across * height) / (down * width)));
  };
  const ratios = ratiosOf(chooseManagedModel(config, "image", config.model)?.spec);
  return ratios.reduce((best, ratio) => (distance(ratio) < distance(best) ? ratio : best));
}

function videoSettings(model: ManagedModelDescriptor, config: AiConfig, own: NodeMetadata): Partial<AiConfig> {
  const isOffered = managedVideoSpecs(model).some(({ resolution }) => resolution === config.vquality);
  const vquality = own.vquality || isOffered ? config.vquality : (defaultVideoSpec(model)?.resolution ?? "");
  const spec = selectedVideoSpec({ vquality }, model);
  if (!spec) return { vquality };
  const keepsSeconds = own.seconds || allowsSeconds(spec, config.videoSeconds);
  return {
    vquality,
    size: SIZES[spec.orientation],
    ...(!keepsSeconds && { videoSeconds: String(spec.duration.default) }),
  };
}

/**
 * What a node runs with when the user's plan pays: the plan's model and, where the node has no settings of its own,
 * what that model offers. The general settings are made for other models.
 */
export function planConfigFromMetadata(config: AiConfig, own: NodeMetadata, mode: ModelCapability): Partial<AiConfig> {
  const model = chooseManagedModel(config, mode, own.model);
  if (!model) return { model: config.managedModels[mode] };
  return {
    model: model.id,
    managedModels: { ...config.managedModels, [mode]: model.id },
    ...(mode === "image" && imageSettings(model, config, own)),
    ...(mode === "video" && videoSettings(model, config, own)),
  };
}

/** Another model of the plan takes away the node's own settings that it doesn't offer. */
export function planModelPatch(config: AiConfig, own: NodeMetadata, mode: ModelCapability, id: string): NodeMetadata {
  const model = chooseManagedModel(config, mode, id);
  if (mode === "image") {
    const { size, quality } = own;
    const losesSize = size && !ratiosOf(model?.spec).includes(size);
    const losesQuality = quality && takenOr(tiersOf(model?.spec), quality) !== quality;
    return { model: id, ...(losesSize && { size: undefined }), ...(losesQuality && { quality: undefined }) };
  }
  if (mode !== "video") return { model: id };
  const kept = own.vquality
    ? managedVideoSpecs(model).find(({ resolution }) => resolution === own.vquality)
    : undefined;
  const spec = kept ?? defaultVideoSpec(model);
  const losesSeconds = own.seconds && !(spec && allowsSeconds(spec, String(own.seconds)));
  return {
    model: id,
    ...(own.vquality && !kept && { vquality: undefined }),
    ...(losesSeconds && { seconds: undefined }),
  };
}
