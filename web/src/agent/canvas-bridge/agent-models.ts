/*
 * Lists the models that can generate now, from the user's own channels and from the managed
 * models. A model is kept only if the credential mode of its capability is that of its source, so
 * each capability is served by one source at most. Image models also tell whether they take
 * reference pictures. The merged list is sorted by capability, channel and name.
 */
import { getCredentialMode, isAiConfigReady } from "../../generation/config/model-config.ts";
import { formatModelRef } from "../../generation/config/model-refs.ts";
import type { AgentModelEntry } from "../../lib/desktop/agent.ts";
import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import type { AiConfig, Channel, ModelCapability } from "../../types/ai-config.ts";

type InputMode = Pick<AgentModelEntry, "inputMode" | "requiresReference">;
/**
 * The order matters: listAgentModels sorts by the position in this list.
 */
const CAPABILITIES: readonly ModelCapability[] = ["image", "video", "audio", "text"];
const TEXT_TO_IMAGE = /\/text-to-image$/i;

/** What the name of an image model tells of the pictures that it takes. */
function inputModeOf({ provider, models }: Channel, name: string): InputMode {
  if (/\/(image-to-image|image-edit)$/i.test(name)) return { inputMode: "image", requiresReference: true };
  if (!TEXT_TO_IMAGE.test(name)) return { inputMode: "unknown", requiresReference: false };
  // There one name stands for both: the adapter asks the other endpoint when there are references.
  const twin = name.replace(TEXT_TO_IMAGE, "/image-to-image");
  // With "x/text-to-image", the same channel must also list "x/image-to-image"; otherwise the
  // model counts as text only.
  const takesBoth = provider === "hiapi" && models.some((model) => model.name === twin);
  return { inputMode: takesBoth ? "text-and-image" : "text", requiresReference: false };
}

/**
 * No picture slot means text, only optional ones mean both, and a single required one means that a
 * picture must be given.
 */
function managedInputModeOf({ input_slots = [] }: ManagedModelDescriptor): InputMode {
  const pictures = input_slots.filter(({ kind }) => kind === "image");
  const requiresReference = pictures.some(({ required }) => required);
  return {
    inputMode: requiresReference ? "image" : pictures.length > 0 ? "text-and-image" : "text",
    requiresReference,
  };
}

function channelModels(config: AiConfig): AgentModelEntry[] {
  const defaults = [config.imageModel, config.videoModel, config.audioModel, config.textModel];
  return config.channels.flatMap((channel) =>
    channel.models.flatMap(({ name, capability }): AgentModelEntry[] => {
      // The reference includes the channel, so of two channels with a model of the same name only
      // the chosen one is marked as default.
      const id = formatModelRef(channel.id, name);
      // Without a key every request would be refused.
      const canRun = getCredentialMode(config, capability) === "byok" && isAiConfigReady(config, id, capability);
      if (!canRun) return [];
      return [
        {
          id,
          name,
          capability,
          channelName: channel.name,
          ...(channel.provider && { provider: channel.provider }),
          ...(capability === "image" && inputModeOf(channel, name)),
          isDefault: defaults.includes(id),
        },
      ];
    }),
  );
}

function managedEntries(config: AiConfig, models: readonly ManagedModelDescriptor[]): AgentModelEntry[] {
  const usable = models.filter(({ capability }) => getCredentialMode(config, capability) === "lumavane");
  // If the configured model isn't usable, the first of its capability stands in: with "x"
  // configured and y and z usable, y is the default. A capability without models gives undefined,
  // which matches none.
  const defaults = CAPABILITIES.map((capability) => {
    const own = usable.filter((model) => model.capability === capability);
    return own.find(({ id }) => id === config.managedModels[capability]) ?? own[0];
  });
  return usable.map((model) => ({
    id: model.id,
    name: model.name,
    capability: model.capability,
    channelName: "LumaVane",
    provider: "lumavane",
    ...(model.capability === "image" && managedInputModeOf(model)),
    isDefault: defaults.includes(model),
  }));
}

/** The models that can generate now, in the order in which the agent chooses among them. */
export function listAgentModels(config: AiConfig, managed: readonly ManagedModelDescriptor[] = []): AgentModelEntry[] {
  return [...channelModels(config), ...managedEntries(config, managed)].toSorted(
    (a, b) =>
      CAPABILITIES.indexOf(a.capability) - CAPABILITIES.indexOf(b.capability) ||
      a.channelName.localeCompare(b.channelName) ||
      a.name.localeCompare(b.name),
  );
}
