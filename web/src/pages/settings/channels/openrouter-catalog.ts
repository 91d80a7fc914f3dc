/*
 * Reads OpenRouter's model list into catalogue entries and filters such entries by text. The fetch
 * builds the address, sends the key if there is one and hands the answer to the parser, which
 * checks each field's type.
 */
import { buildModelsUrl } from "../../../generation/entry/list-models.ts";
import { bearer } from "../../../generation/shared/http.ts";
import { list, record, textOf } from "../../../generation/shared/json.ts";
import { type CatalogEntry, fetchCatalog } from "../../../generation/sources/model-catalog.ts";
import type { Channel } from "../../../types/ai-config.ts";

/**
 * One wrong part spoils the whole list and gives undefined, but an empty list passes as it is.
 */
const texts = (value: unknown): string[] | undefined =>
  Array.isArray(value) && value.every((part) => typeof part === "string") ? value : undefined;

/** The models of an answer that write text; anything else in it is passed over. */
export const parseOpenRouterModels = (body: unknown): CatalogEntry[] =>
  list(record(body).data).flatMap((item) => {
    const { id, name, architecture, supported_parameters: parameters } = record(item);
    const modelId = textOf(id);
    const inputModalities = texts(record(architecture).input_modalities);
    const outputModalities = texts(record(architecture).output_modalities);
    // Without an id or a known text output the item becomes an empty array, which flatMap drops.
    if (!modelId || !outputModalities?.includes("text")) return [];
    // Three outcomes: a list with "tools" gives true, a list without it false, and a missing or
    // malformed list undefined, which leaves the field out below.
    const supportsTools = texts(parameters)?.includes("tools");
    return {
      id: modelId,
      displayName: textOf(name) || modelId,
      provider: "openrouter",
      category: "text",
      metadata: {
        version: 1,
        source: "provider_models",
        ...(inputModalities && { inputModalities }),
        outputModalities,
        ...(supportsTools !== undefined && { supportsTools }),
        providerStatus: "unknown",
      },
      availability: "ready",
    } satisfies CatalogEntry;
  });

export async function fetchOpenRouterModels(
  { baseUrl, apiKey }: Channel,
  signal?: AbortSignal,
): Promise<CatalogEntry[]> {
  const url = `${buildModelsUrl("openrouter", baseUrl.trim())}?output_modalities=text`;
  // The list is public: it can be read before the key is there.
  const headers = apiKey.trim() ? bearer(apiKey.trim()) : undefined;
  return parseOpenRouterModels(await fetchCatalog(url, signal, { headers }));
}

export function filterCatalogEntries(
  entries: readonly CatalogEntry[],
  { q, category }: { q: string; category: string },
): CatalogEntry[] {
  if (category && category !== "text") return [];
  // An empty search fits every entry. The line break between id and name keeps a search from
  // matching across their border: id "ab" and name "cd" are not found by "bc".
  const wanted = q.trim().toLowerCase();
  return entries.filter(({ id, displayName }) => `${id}\n${displayName}`.toLowerCase().includes(wanted));
}
