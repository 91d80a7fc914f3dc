/*
 * Builds a channel's new model list from the chosen names, in their order. Each name is joined
 * with the stored model and the catalogue entry of that name, where there are such. Stored models
 * that were not chosen are not in the result.
 */
import { buildFalCatalogEntry } from "../../generation/sources/fal-catalog.ts";
import type { CatalogEntry } from "../../generation/sources/model-catalog.ts";
import type { Channel, ChannelModel, ModelCapability } from "../../types/ai-config.ts";

const CAPABILITIES: Partial<Record<string, ModelCapability>> = {
  text: "text",
  "text-to-image": "image",
  "image-to-image": "image",
};

function merge(channel: Channel, name: string, entry: CatalogEntry | undefined): ChannelModel {
  const existing = channel.models.find((model) => model.name === name);
  // What a later version of the program has noted is not ours to change.
  if (existing?.catalog && existing.catalog.version !== 1) return existing;
  // Only a fal model that is not stored yet gets a built entry; a stored one without an entry
  // stays as it is.
  const known = entry ?? (channel.provider === "fal" && !existing ? buildFalCatalogEntry(name) : undefined);
  if (!known) return existing ?? { name, capability: "text" };
  const { metadata, provider, category } = known;
  if (metadata.version !== 1) return existing ?? { name, capability: "text", catalog: metadata };

  // Taken out so that an old answer does not outlive an entry that tells no input modalities.
  const { supportsImageInput: _, ...rest } = existing ?? {};
  // A fal entry without a schema of its own would otherwise wipe the one already stored.
  const review = provider === "fal" && !metadata.falSchema ? existing?.catalog?.falSchema : undefined;
  return {
    ...rest,
    name,
    capability: CAPABILITIES[category] ?? "video",
    ...(metadata.inputModalities && { supportsImageInput: metadata.inputModalities.includes("image") }),
    catalog: { ...metadata, ...(review !== undefined && { falSchema: review }) },
  };
}

/** The models of a channel after some were chosen from its provider's catalogue. */
export const mergeCatalogModels = (
  channel: Channel,
  modelNames: readonly string[],
  catalogueEntries: readonly CatalogEntry[],
): ChannelModel[] =>
  modelNames.map((name) =>
    merge(
      channel,
      name,
      catalogueEntries.find(({ id }) => id === name),
    ),
  );
