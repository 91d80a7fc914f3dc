/*
 * Checks whether the input schema that an endpoint publishes still admits what its built-in
 * profile sends. `reviewFalModelSchema` gets the OpenAPI document, from memory or page by page
 * from the service, lets `diagnose` resolve and compare the schema, and stores the verdict as an
 * assessment. The availability it returns is then worked out from that stored assessment.
 * Documents stay in memory until `clearFalSchemaReview` drops them, so without it a repeated
 * review judges the same document again.
 */
import type { FalProfile, JsonSchema } from "../../lib/models/fal/profile.ts";
import { falProfileDescriptors, getFalProfile } from "../../lib/models/fal/profiles.ts";
import { assertUsableSchema } from "../../lib/models/fal/schema-check.ts";
import { record } from "../shared/json.ts";
import {
  DEFAULT_FAL_METADATA,
  type FalAvailability,
  getFalModelAvailability,
  heldFalAssessment,
  storeFalAssessment,
} from "./fal-assessments.ts";
import { falProviderStatus, fetchFalModels } from "./fal-catalog.ts";
import { diffFalSchema } from "./fal-schema-diff.ts";
import type { CatalogMetadata, FalSchemaReview } from "./model-catalog.ts";

const documents = new Map<string, unknown>();

/** Forgets what an endpoint has published, or what all have, so that the next review asks again. */
export function clearFalSchemaReview(endpointId?: string): void {
  if (endpointId === undefined) documents.clear();
  else documents.delete(endpointId);
}

async function fetchDocument(endpointId: string, signal?: AbortSignal): Promise<unknown> {
  const query = { endpoint_id: endpointId, expand: "openapi-3.0" };
  const seen = new Set<string>();
  let cursor: string | null = null;
  do {
    // Each cursor is noted before it is used, so a service that answers with the same cursor, or
    // goes from a first to a second and back, ends in an error and not in an endless loop.
    if (cursor !== null) seen.add(cursor);
    const page = await fetchFalModels({ ...query, ...(cursor !== null && { cursor }) }, signal);
    const model = page.models.find((one) => record(one).endpoint_id === endpointId);
    if (model) {
      // A withdrawal is stored before the document is looked at, so it is kept even when the
      // schema is missing and the review fails.
      if (falProviderStatus(model) === "deprecated") {
        const held = await heldFalAssessment(endpointId);
        await storeFalAssessment(endpointId, { ...DEFAULT_FAL_METADATA, ...held, providerStatus: "deprecated" });
      }
      const { openapi } = record(model);
      if (typeof openapi !== "object" || openapi === null) throw new Error("fal_schema_missing");
      return openapi;
    }
    cursor = page.nextCursor;
    if (cursor !== null && seen.has(cursor)) throw new Error("catalog_invalid_cursor");
  } while (cursor !== null);
  throw new Error("fal_schema_missing");
}

/**
 * The order of the replacements matters: `~01` stands for `~1`, and replacing `~0` first would
 * turn it into a slash. `#/paths/~1v1` gives the parts `paths` and `/v1`.
 */
const pointerParts = (ref: string) =>
  ref
    .slice(2)
    .split("/")
    .map((part) => decodeURIComponent(part).replaceAll("~1", "/").replaceAll("~0", "~"));

/** Puts what the references of a document point to in their place. Nothing outside of it is read. */
function resolve(node: unknown, document: unknown, within: readonly string[] = []): unknown {
  if (Array.isArray(node)) return node.map((part) => resolve(part, document, within));
  if (typeof node !== "object" || node === null) return node;
  const { $ref, ...rest } = node as Record<string, unknown>;
  if (typeof $ref === "string") {
    // `within` holds the references being resolved on this branch, so a schema that contains
    // itself throws instead of recursing forever. The same reference in two sibling fields is
    // fine.
    if (!$ref.startsWith("#/") || within.includes($ref)) throw new Error("fal_schema_reference");
    const target = pointerParts($ref).reduce<unknown>((at, part) => record(at)[part], document);
    if (target === undefined) throw new Error("fal_schema_reference");
    const whole = resolve(target, document, [...within, $ref]);
    // Keywords beside the reference win over those of its target.
    return Object.keys(rest).length === 0 ? whole : { ...record(whole), ...record(resolve(rest, document, within)) };
  }
  // Goes over `node`, not `rest`, so a field that is merely named `$ref` and holds no string is
  // kept.
  return Object.fromEntries(Object.entries(node).map(([name, part]) => [name, resolve(part, document, within)]));
}

const at = (node: unknown, ...names: string[]) => names.reduce<unknown>((part, name) => record(part)[name], node);
const JSON_SCHEMA = ["content", "application/json", "schema"];

/** The schema that an endpoint publishes for its input, or nothing when it isn't where the profile expects it. */
function publishedInput(document: unknown, { submitPath, resultPath }: FalProfile): unknown {
  try {
    const find = (path: string, method: string, ...names: string[]) => {
      // Just the operation is resolved, so a broken or circular reference elsewhere in the
      // document doesn't spoil the review.
      const operation = resolve(at(document, "paths", path, method), document);
      const schema = at(operation, ...names, ...JSON_SCHEMA);
      // An empty schema tells nothing to compare and counts as missing, whereas a boolean is a
      // schema in itself and passes.
      if (typeof schema !== "boolean" && Object.keys(record(schema)).length === 0) throw new Error("missing");
      assertUsableSchema(schema as JsonSchema | boolean);
      return schema;
    };
    // Called for its errors alone: without a usable result schema the input isn't reported as
    // available either.
    find(resultPath, "get", "responses", "200");
    return find(submitPath, "post", "requestBody");
  } catch {
    return undefined;
  }
}

function diagnose(document: unknown, profile: FalProfile): string[] {
  const live = publishedInput(document, profile);
  if (live === undefined) return ["input: schema unavailable at reviewed paths"];
  const descriptor = falProfileDescriptors.find(({ endpointId }) => endpointId === profile.endpointId);
  return diffFalSchema(profile.inputSchema, live, "input", descriptor?.inputConstraints?.allOf);
}

export interface FalReviewResult extends FalAvailability {
  metadata: CatalogMetadata;
  cacheUnavailable: boolean;
}

/** Compares what an endpoint publishes today with what its profile sends, and keeps the outcome. */
export async function reviewFalModelSchema(endpointId: string, signal?: AbortSignal): Promise<FalReviewResult> {
  const profile = getFalProfile(endpointId);
  // Without a profile there is nothing to compare with, so no request is made and nothing is
  // stored.
  if (!profile) {
    return { ...getFalModelAvailability(endpointId), metadata: DEFAULT_FAL_METADATA, cacheUnavailable: false };
  }
  const document = documents.get(endpointId) ?? (await fetchDocument(endpointId, signal));
  // Reached only after a successful fetch, so a failed one is tried again by the next review.
  documents.set(endpointId, document);
  const diagnostics = diagnose(document, profile);
  const falSchema: FalSchemaReview = {
    profileId: profile.id,
    profileVersion: profile.version,
    status: diagnostics.length > 0 ? "incompatible" : "compatible",
    diagnostics,
  };
  // Read after the fetch, which may just have stored a withdrawal. That status is carried over,
  // and the endpoint then answers `deprecated` whatever the schema says.
  const metadata = { ...DEFAULT_FAL_METADATA, ...(await heldFalAssessment(endpointId)), falSchema };
  const stored = await storeFalAssessment(endpointId, metadata);
  return { ...getFalModelAvailability(endpointId), metadata, cacheUnavailable: !stored };
}
