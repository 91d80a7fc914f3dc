/*
 * Lists the model references that a picker can offer, then sorts them into groups by the name of
 * their channel. Grouping works on the list made before it and keeps its order, so a model dropped
 * for the agent can't come back through a search.
 */
import { getChannelModel, listModelRefs, resolveChannelForModel } from "../../generation/config/model-config.ts";
import type { AiConfig, Channel, ChannelModel, ModelCapability, ModelRef } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";

/** Whether the agent can work with a model: it has to call tools. */
export function supportsAgentTools({ provider }: Channel, model: ChannelModel | undefined): boolean {
  if (provider === "fal" || model?.capability !== "text") return false;
  if (provider !== "openrouter") return true;
  // Without a catalog all three are undefined and the version check fails: a model that isn't
  // known to call tools counts as one that doesn't.
  const { version, supportsTools, providerStatus } = model.catalog ?? {};
  return version === 1 && supportsTools === true && providerStatus !== "deprecated";
}

export interface PickerQuery {
  capability?: ModelCapability;
  purpose: "generation" | "agent";
  value: ModelRef;
}

export function listPickerRefs(config: AiConfig, { capability, purpose, value }: PickerQuery) {
  // The current value goes first even if no channel lists it; the Set then removes its second
  // copy, and the filter an empty one.
  const own = config.channelMode === "local" && !capability ? [value] : [];
  const all = [...new Set([...own, ...listModelRefs(config, capability)])].filter(Boolean);
  if (purpose !== "agent") return { refs: all, dropped: false };
  const refs = all.filter((ref) => {
    const channel = resolveChannelForModel(config, ref);
    return channel.provider !== "openrouter" || supportsAgentTools(channel, getChannelModel(config, ref));
  });
  return { refs, dropped: refs.length < all.length };
}

/** The references that hold the search text, by the name of their channel. */
export function groupPickerRefs(config: AiConfig, refs: readonly ModelRef[], search: string): Map<string, ModelRef[]> {
  const wanted = search.trim().toLowerCase();
  const groups = new Map<string, ModelRef[]>();
  for (const ref of refs) {
    const name = resolveChannelForModel(config, ref).name || translate("config.channels.defaultName");
    // The line break keeps a one-line search from matching across the end of the reference and the
    // start of the name. An empty search matches everything.
    if (!`${ref}\n${name}`.toLowerCase().includes(wanted)) continue;
    groups.set(name, [...(groups.get(name) ?? []), ref]);
  }
  return groups;
}
