/*
 * Builds pages of fal models, either from the built-in profiles or from the service's public list.
 * For a network page, `readModel` joins each published model with its profile and its held
 * assessment, stores a changed standing, and lets `assessed` work out the availability. The store
 * comes before the availability, because that answer also depends on what is held in memory.
 * `withFalAssessments` repeats the last step for a page that was kept earlier.
 */
import { getFalProfile, listFalProfiles } from "../../lib/models/fal/profiles.ts";
import { serviceOrigin } from "../../lib/services.ts";
import { record, textOf } from "../shared/json.ts";
import {
  DEFAULT_FAL_METADATA,
  getFalModelAvailability,
  heldFalAssessment,
  storeFalAssessment,
} from "./fal-assessments.ts";
import {
  type CatalogEntry,
  type CatalogMetadata,
  type CatalogPage,
  type CatalogQuery,
  FAL_CATALOG_CATEGORIES,
  fetchCatalog,
} from "./model-catalog.ts";

export interface FalModelsPage {
  models: readonly unknown[];
  nextCursor: string | null;
}

/** One page of the service's public list of models, which needs no key. */
export async function fetchFalModels(query: Record<string, string>, signal?: AbortSignal): Promise<FalModelsPage> {
  const url = `${serviceOrigin("fal-catalog")}/v1/models?${new URLSearchParams(query)}`;
  const { models, has_more: hasMore, next_cursor: next } = record(await fetchCatalog(url, signal));
  if (!Array.isArray(models) || typeof hasMore !== "boolean") throw new Error("catalog_invalid_page");
  if (!hasMore) return { models, nextCursor: null };
  // A page that promises more but names no cursor is an error; taken as the last one, it would cut
  // the list short unnoticed.
  if (typeof next !== "string" || next === "") throw new Error("catalog_invalid_cursor");
  return { models, nextCursor: next };
}

const WITHDRAWN: readonly unknown[] = ["deprecated", "disabled", "inactive"];
export function falProviderStatus(model: unknown): CatalogMetadata["providerStatus"] {
  const { status } = record(record(model).metadata);
  if (WITHDRAWN.includes(status)) return "deprecated";
  // A status that is missing or not listed here becomes `unknown`, which doesn't block the
  // endpoint.
  return status === "active" ? "active" : "unknown";
}

/** An endpoint as the built-in profiles know it. */
export function buildFalCatalogEntry(endpointId: string): CatalogEntry | undefined {
  const profile = getFalProfile(endpointId);
  if (!profile) return undefined;
  // A profile with at least one media entry counts as taking images, so with the modality `video`
  // its category is `image-to-video`, otherwise `text-to-video`.
  const takesImages = profile.media.length > 0;
  return {
    id: endpointId,
    displayName: endpointId,
    provider: "fal",
    category: `${takesImages ? "image" : "text"}-to-${profile.modality}`,
    metadata: {
      ...DEFAULT_FAL_METADATA,
      inputModalities: takesImages ? ["text", "image"] : ["text"],
      outputModalities: [profile.modality],
    },
    ...getFalModelAvailability(endpointId),
  };
}

export function builtinFalCatalog({ q, category, cursor }: CatalogQuery): CatalogPage {
  const wanted = q.trim().toLowerCase();
  // All matches fit on one page, so a cursor can only ask for what lies behind it, which is
  // nothing.
  const entries = (cursor ? [] : listFalProfiles())
    .flatMap(({ endpointId }) => buildFalCatalogEntry(endpointId) ?? [])
    .filter((entry) => (!category || entry.category === category) && entry.id.toLowerCase().includes(wanted));
  return { entries, nextCursor: null, hasMore: false, source: "builtin" };
}

const assessed = (entry: CatalogEntry, metadata: CatalogMetadata): CatalogEntry => ({
  ...entry,
  metadata,
  ...getFalModelAvailability(entry.id, metadata),
});

async function readModel(model: unknown): Promise<{ entry: CatalogEntry; stored: boolean } | undefined> {
  const { endpoint_id: endpointId, metadata: published } = record(model);
  const id = textOf(endpointId);
  if (!id) return undefined;
  const builtin = buildFalCatalogEntry(id);
  const { category: named, display_name: displayName } = record(published);
  // A published category that the catalogue doesn't know gives way to that of the profile; with
  // neither, the model is left out of the page.
  const category = FAL_CATALOG_CATEGORIES.find((known) => known === named) ?? builtin?.category;
  if (!category) return undefined;

  // What was kept is read first: an endpoint that is back must not stay withdrawn.
  const held = await heldFalAssessment(id);
  const providerStatus = falProviderStatus(model);
  // The order of the spreads matters: held values such as a schema review replace the defaults,
  // and today's status replaces a held one.
  const metadata = { ...(builtin?.metadata ?? DEFAULT_FAL_METADATA), ...held, providerStatus };
  // Written just when there is something to update or a withdrawal to remember. An endpoint that
  // was never assessed and isn't withdrawn needs no record, and counts as stored.
  const stored = held || providerStatus === "deprecated" ? await storeFalAssessment(id, metadata) : true;
  const entry = { id, displayName: textOf(displayName) || id, provider: "fal", category } as const;
  // `assessed` replaces the `ready` given here with the availability that follows from the
  // metadata and the profile.
  return { entry: assessed({ ...entry, metadata, availability: "ready" }, metadata), stored };
}

export async function fetchFalCatalogPage(
  { q, category, cursor }: CatalogQuery,
  signal?: AbortSignal,
): Promise<CatalogPage> {
  // An empty string spreads to nothing, so filters that aren't set don't appear in the address.
  const query = { status: "active", ...(q && { q }), ...(category && { category }), ...(cursor && { cursor }) };
  const { models, nextCursor } = await fetchFalModels(query, signal);
  const read = (await Promise.all(models.map(readModel))).filter((one) => one !== undefined);
  return {
    entries: read.map(({ entry }) => entry),
    nextCursor,
    hasMore: nextCursor !== null,
    source: "network",
    ...(read.some(({ stored }) => !stored) && { cacheUnavailable: true }),
  };
}

/** A kept page with what was learnt of its endpoints since. */
export async function withFalAssessments(page: CatalogPage): Promise<CatalogPage> {
  // The held assessment is spread last and wins: an entry kept as active becomes `deprecated` if
  // the endpoint was withdrawn since.
  const entries = page.entries.map(async (entry) =>
    assessed(entry, { ...entry.metadata, ...(await heldFalAssessment(entry.id)) }),
  );
  return { ...page, entries: await Promise.all(entries) };
}
