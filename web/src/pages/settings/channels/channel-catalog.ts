import { useInfiniteQuery } from "@tanstack/react-query";
import { builtinFalCatalog, fetchFalCatalogPage, withFalAssessments } from "../../../generation/sources/fal-catalog.ts";
import {
  type CatalogPage,
  type CatalogQuery,
  modelCatalogCacheKey,
  readModelCatalogCache,
  writeModelCatalogCache,
} from "../../../generation/sources/model-catalog.ts";
import type { Channel } from "../../../types/ai-config.ts";
import { fetchOpenRouterModels, filterCatalogEntries } from "./openrouter-catalog.ts";

async function fetchPage(channel: Channel, query: CatalogQuery, signal?: AbortSignal): Promise<CatalogPage> {
  if (channel.provider === "fal") return withFalAssessments(await fetchFalCatalogPage(query, signal));
  const entries = filterCatalogEntries(await fetchOpenRouterModels(channel, signal), query);
  return { entries, nextCursor: null, hasMore: false, source: "network" };
}

const isAbort = (error: unknown, signal?: AbortSignal) =>
  signal?.aborted || (error instanceof Error && error.name === "AbortError");

/** A page of a provider's catalogue: from the provider, else as it was last seen, else what is built in. */
export async function fetchChannelCatalogPage(
  channel: Channel,
  query: CatalogQuery,
  signal?: AbortSignal,
): Promise<CatalogPage> {
  if (channel.provider !== "openrouter" && channel.provider !== "fal") throw new Error("catalog_provider_unsupported");
  const key = modelCatalogCacheKey(channel, query);
  const reviewed = (page: CatalogPage) => (channel.provider === "fal" ? withFalAssessments(page) : page);
  let page: CatalogPage;
  try {
    page = await fetchPage(channel, query, signal);
  } catch (error) {
    if (isAbort(error, signal)) throw error;
    const kept = await readModelCatalogCache(key).catch(() => null);
    if (kept) return reviewed({ ...kept, source: "cache" });
    if (channel.provider === "fal") return reviewed(builtinFalCatalog(query));
    throw error;
  }
  try {
    await writeModelCatalogCache(key, page);
    return page;
  } catch {
    return { ...page, cacheUnavailable: true };
  }
}

export const CHANNEL_CATALOG = "channel-catalog";

export const useChannelCatalog = (
  channel: Channel,
  { q, category }: Pick<CatalogQuery, "q" | "category">,
  enabled: boolean,
) =>
  useInfiniteQuery({
    queryKey: [CHANNEL_CATALOG, channel.id, channel.provider, channel.baseUrl, q, category],
    queryFn: ({ pageParam, signal }) =>
      fetchChannelCatalogPage(channel, { q, category, ...(pageParam && { cursor: pageParam }) }, signal),
    initialPageParam: "",
    getNextPageParam: (page) => (page.hasMore ? page.nextCursor : undefined),
    enabled,
    staleTime: 0,
    // Without a network the kept page is asked for, not a better moment waited for.
    networkMode: "always",
    retry: false,
    refetchOnWindowFocus: false,
  });
