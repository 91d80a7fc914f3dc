/*
 * Holds one list of models in memory and answers lookups from it without waiting, so a lookup
 * finds nothing until a load has filled it. A load first takes the kept copy, then asks the
 * service, and stores what it gets for the next start. Fetched and kept documents pass through the
 * same readers, which drop malformed entries and keep the rest.
 */
import { isText } from "../../../lib/fields.ts";
import { serviceOrigin } from "../../../lib/services.ts";
import { pageStore } from "../../../lib/storage/page-database.ts";
import { sendRequest } from "../../shared/http.ts";
import { parseJson, record } from "../../shared/json.ts";

export interface HiapiCatalogInput {
  name: string;
  type: string;
  required: boolean;
  enum?: (string | number)[];
  default?: unknown;
}
export interface HiapiCatalogModel {
  id: string;
  title: string;
  category: string;
  capability: string;
  input: HiapiCatalogInput[];
}
export interface HiapiCatalog {
  /**
   * Milliseconds since the epoch, or 0 when the kept copy has no usable number.
   */
  fetchedAt: number;
  etag: string | null;
  models: HiapiCatalogModel[];
}

const KEY = "lumavane:hiapi_catalog_v1";
const TIMEOUT = 30_000;
const kept = pageStore<unknown>("app_state");

const isOption = (value: unknown): value is string | number => isText(value) || Number.isFinite(value);

/**
 * Returns no entry or one, so that flatMap drops a field without a name or type and the model
 * survives.
 */
function readInput(value: unknown): HiapiCatalogInput[] {
  const { name, type, required, enum: options, default: initial } = record(value);
  if (!isText(name) || !isText(type)) return [];
  return [
    {
      name,
      type,
      required: required === true,
      ...(Array.isArray(options) && { enum: options.filter(isOption) }),
      ...(initial !== undefined && { default: initial }),
    },
  ];
}

/**
 * A model without a list of inputs is dropped alone; a missing title becomes the id.
 */
function readModel(value: unknown): HiapiCatalogModel[] {
  const { id, title, category, capability, input } = record(value);
  if (!isText(id) || !isText(category) || !Array.isArray(input)) return [];
  return [
    {
      id,
      title: isText(title) ? title : id,
      category,
      capability: isText(capability) ? capability : "",
      input: input.flatMap(readInput),
    },
  ];
}

/** Reads the published document and the kept copy alike; nothing when it is neither. */
function readCatalog(value: unknown, fetchedAt: number): HiapiCatalog | undefined {
  const { models } = record(value);
  return Array.isArray(models) ? { fetchedAt, etag: null, models: models.flatMap(readModel) } : undefined;
}

async function readKept(): Promise<HiapiCatalog | undefined> {
  try {
    // Only a read that rejects turns to localStorage; one that resolves with nothing doesn't.
    const found = await kept.get(KEY).catch(() => parseJson(localStorage.getItem(KEY) ?? ""));
    return readCatalog(found, Number(record(found).fetchedAt) || 0);
  } catch {
    return undefined;
  }
}

async function keep(catalog: HiapiCatalog): Promise<void> {
  try {
    await kept.set(KEY, catalog).catch(() => localStorage.setItem(KEY, JSON.stringify(catalog)));
  } catch {
    // It is asked for again the next time.
  }
}

let current: HiapiCatalog | null = null;
let loading: Promise<HiapiCatalog | null> | undefined;

async function load(force: boolean): Promise<HiapiCatalog | null> {
  // Set before the request starts, so lookups can already use the kept copy when a caller stops
  // waiting for the service.
  if (!force && !current) current = (await readKept()) ?? null;
  let document: unknown;
  try {
    const url = `${serviceOrigin("hiapi-catalog")}/docs/models.json`;
    document = await sendRequest({ url, timeout: TIMEOUT });
  } catch {
    // A failed request leaves the list in memory as it was; this is null only if there was none.
    return current;
  }
  const fetched = readCatalog(document, Date.now());
  if (!fetched) return null;
  current = fetched;
  await keep(fetched);
  return fetched;
}

/** What the service's models take. Never fails: without it, the values of a request are sent as they are. */
export function loadHiapiCatalog({ force = false }: { force?: boolean } = {}): Promise<HiapiCatalog | null> {
  // A load under way is waited for even when an older list is in memory, so the caller gets the
  // newer one.
  if (loading === undefined && !force && current) return Promise.resolve(current);
  // Callers that arrive together share one request, and a forced call joins a running one too.
  // Clearing the promise afterwards lets the next load start.
  loading ??= load(force).finally(() => {
    loading = undefined;
  });
  return loading;
}

export const getHiapiCatalog = (): HiapiCatalog | null => current;

/**
 * Ids are compared without case or outer spaces: "Nano-Banana-2" answers to "nano-banana-2". Field
 * names must match exactly.
 */
const nameOf = (id: string) => id.trim().toLowerCase();

export const findHiapiModel = (id: string): HiapiCatalogModel | undefined =>
  current?.models.find((model) => nameOf(model.id) === nameOf(id));

export const findHiapiInput = (id: string, field: string): HiapiCatalogInput | undefined =>
  findHiapiModel(id)?.input.find(({ name }) => name === field);
