import { pageStore } from "../../lib/storage/page-database.ts";
import type { Channel } from "../../types/ai-config.ts";
import { providersAreLetIn } from "../config/let-in-providers.ts";

/** Whether an endpoint's published schema still takes what its built-in profile sends. */
export type FalSchemaReview = {
  profileId: string;
  profileVersion: 1;
  status: "compatible" | "incompatible";
  diagnostics: readonly string[];
};
/** What a provider's catalogue tells of a model; kept with the channel's model once it is chosen. */
export type CatalogMetadata = {
  version: 1;
  source: "provider_models";
  providerStatus: "active" | "deprecated" | "unknown";
  inputModalities?: readonly string[];
  outputModalities?: readonly string[];
  supportsTools?: boolean;
  falSchema?: FalSchemaReview;
};

export const FAL_CATALOG_CATEGORIES = ["text-to-image", "image-to-image", "text-to-video", "image-to-video"] as const;
export type FalCatalogCategory = (typeof FAL_CATALOG_CATEGORIES)[number];
export type ModelAvailability = "ready" | "unsupported" | "deprecated" | "schema-incompatible";

export interface CatalogEntry {
  id: string;
  displayName: string;
  provider: "openrouter" | "fal";
  category: "text" | FalCatalogCategory;
  metadata: CatalogMetadata;
  availability: ModelAvailability;
  diagnostics?: readonly string[];
}
export interface CatalogPage {
  entries: readonly CatalogEntry[];
  nextCursor: string | null;
  hasMore: boolean;
  source: "network" | "cache" | "builtin";
  /** The page could not be kept for a time without the provider. */
  cacheUnavailable?: true;
}
export interface CatalogQuery {
  q: string;
  category: string;
  cursor?: string;
}

const TIMEOUT = 20_000;

/** The body of a catalogue's answer. One that never comes counts as a failure, so that the kept page can show. */
export async function fetchCatalog(url: string, signal: AbortSignal | undefined, init: RequestInit = {}) {
  await providersAreLetIn();
  const limit = AbortSignal.timeout(TIMEOUT);
  const response = await fetch(url, { ...init, signal: signal ? AbortSignal.any([signal, limit]) : limit });
  if (!response.ok) throw new Error(`catalog_http_${response.status}`);
  return (await response.json()) as unknown;
}

export const CATALOG_STORE = pageStore<unknown>("model_catalog");

interface KeptPage {
  version: 1;
  page: CatalogPage;
}
const isKeptPage = (value: unknown): value is KeptPage => {
  const { version, page } = (value ?? {}) as Partial<KeptPage>;
  return version === 1 && typeof page === "object" && page !== null && Array.isArray(page.entries);
};

async function readKeptPage(key: string): Promise<CatalogPage | null> {
  const kept = await CATALOG_STORE.get(key);
  if (kept === undefined) return null;
  if (!isKeptPage(kept)) throw new Error("catalog_cache_version_unsupported");
  return kept.page;
}

export function modelCatalogCacheKey(
  { provider, baseUrl }: Pick<Channel, "provider" | "baseUrl">,
  { q, category, cursor }: CatalogQuery,
): string {
  const address = baseUrl.trim().replace(/\/+$/, "");
  return `lumavane:model-catalog:${JSON.stringify([provider || "custom", address, q, category, cursor])}`;
}

export const readModelCatalogCache = readKeptPage;

/** A page that a later version of the program has kept is never overwritten. */
export async function writeModelCatalogCache(key: string, page: CatalogPage): Promise<void> {
  await readKeptPage(key);
  await CATALOG_STORE.set(key, { version: 1, page } satisfies KeptPage);
}
