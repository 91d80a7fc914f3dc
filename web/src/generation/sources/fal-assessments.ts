/*
 * Decides whether a fal endpoint may take new generations, from its built-in profile, the metadata
 * that a caller passes and the assessment held in memory. `load` brings a kept assessment from the
 * catalogue store into `held`, and the async functions await it before they look there.
 * `getFalModelAvailability` is synchronous and sees just what `held` contains at that moment, so a
 * caller that needs the kept assessment goes through `loadFalAssessment`.
 */
import { getFalProfile } from "../../lib/models/fal/profiles.ts";
import { list, record } from "../shared/json.ts";
import { CATALOG_STORE, type CatalogMetadata, type FalSchemaReview, type ModelAvailability } from "./model-catalog.ts";

/** What is known of endpoints beyond their profiles: withdrawn ones, and ones whose schema has changed. */
const held = new Map<string, CatalogMetadata>();
/**
 * The promise stays here after it settles, also when the read failed, so `load` reads the store
 * once for each endpoint.
 */
const loaded = new Map<string, Promise<void>>();

const keyOf = (endpointId: string) => `lumavane:model-catalog:fal-assessment:${endpointId}`;

export const DEFAULT_FAL_METADATA: CatalogMetadata = {
  version: 1,
  source: "provider_models",
  providerStatus: "unknown",
};

const isReview = (value: unknown): value is FalSchemaReview => {
  const { profileId, profileVersion, status, diagnostics } = record(value);
  const known = status === "compatible" || status === "incompatible";
  return known && typeof profileId === "string" && profileVersion === 1 && Array.isArray(diagnostics);
};

const isAssessment = (value: Record<string, unknown>): value is CatalogMetadata =>
  value.version === 1 &&
  value.source === "provider_models" &&
  ["active", "deprecated", "unknown"].includes(String(value.providerStatus)) &&
  (value.falSchema === undefined || isReview(value.falSchema));

async function readAssessment(endpointId: string): Promise<CatalogMetadata | undefined> {
  const kept = await CATALOG_STORE.get(keyOf(endpointId));
  if (kept === undefined) return undefined;
  const { version, metadata } = record(kept);
  if (version !== 1 || typeof metadata !== "object" || metadata === null) {
    throw new Error("catalog_cache_version_unsupported");
  }
  const assessment = record(metadata);
  if (!isAssessment(assessment)) throw new Error("catalog_cache_invalid_assessment");
  return assessment;
}

function load(endpointId: string): Promise<void> {
  const reading =
    loaded.get(endpointId) ??
    readAssessment(endpointId).then(
      (kept) => {
        // An assessment already in memory is at least as new as the kept one and must not be
        // replaced by it.
        if (kept && !held.has(endpointId)) held.set(endpointId, kept);
      },
      () => {},
    );
  loaded.set(endpointId, reading);
  return reading;
}

export interface FalAvailability {
  availability: ModelAvailability;
  diagnostics: readonly string[];
}

/** Whether an endpoint takes new generations. `metadata` is what a channel's model was chosen with. */
export function getFalModelAvailability(endpointId: string, metadata?: Record<string, unknown>): FalAvailability {
  const assessment = held.get(endpointId);
  const known = [metadata, assessment].filter((one) => one !== undefined);
  const answer = (availability: ModelAvailability, diagnostics: readonly string[] = []) => ({
    availability,
    diagnostics,
  });
  // The order decides: a withdrawn endpoint without a profile is `deprecated`, not `unsupported`.
  // One source is enough, so metadata that says active doesn't outweigh a held `deprecated`.
  if (known.some(({ version }) => version !== 1)) return answer("unsupported");
  if (known.some(({ providerStatus }) => providerStatus === "deprecated")) return answer("deprecated");
  const profile = getFalProfile(endpointId);
  if (!profile) return answer("unsupported");
  const review = record(assessment?.falSchema ?? metadata?.falSchema);
  // A review counts just for the profile id and version it was made with; after a change of
  // either, its verdict is ignored and the endpoint is `ready`.
  const reviewed = review.profileId === profile.id && review.profileVersion === profile.version;
  if (!reviewed || review.status !== "incompatible") return answer("ready");
  const texts = list(review.diagnostics).filter((text) => typeof text === "string");
  return answer("schema-incompatible", texts);
}

export async function loadFalAssessment(
  endpointId: string,
  metadata?: Record<string, unknown>,
): Promise<FalAvailability> {
  await load(endpointId);
  return getFalModelAvailability(endpointId, metadata);
}

export async function heldFalAssessment(endpointId: string): Promise<CatalogMetadata | undefined> {
  await load(endpointId);
  return held.get(endpointId);
}

/** Answers false when the assessment holds for this run of the program only. */
export async function storeFalAssessment(endpointId: string, metadata: CatalogMetadata): Promise<boolean> {
  await load(endpointId);
  // Fields that `metadata` lacks keep their held value, but one given as undefined replaces it,
  // which is how a review can be removed.
  const next = { ...held.get(endpointId), ...metadata };
  // Set before the store is touched, so the assessment applies in this run even when the write
  // fails.
  held.set(endpointId, next);
  try {
    // Read again for its errors: a kept record of another version or an invalid shape throws here
    // and so isn't overwritten.
    await readAssessment(endpointId);
    await CATALOG_STORE.set(keyOf(endpointId), { version: 1, metadata: next });
    return true;
  } catch {
    return false;
  }
}
