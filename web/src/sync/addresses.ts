import { type Fields, isFields, text } from "../lib/fields.ts";
import { readAssetRef } from "../lib/script/read-record.ts";
import { referenceKeyOf } from "../project/model/node-metadata.ts";
import { parseProjectFileUrl } from "../project/model/project-file-url.ts";
import type { AssetRef } from "../types/media.ts";

const STORAGE_KEY = /^(?:image|video|audio|file|glb|video-reference|audio-reference):[\w-]+$/;

/** Only what a browser makes: a user's own text may begin with "blob:" too. */
const OBJECT_URL = /^blob:\S*\/[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
const isObjectUrl = (value: unknown): value is string => typeof value === "string" && OBJECT_URL.test(value);

/** Everybody who reads a record knows such addresses: they are from an earlier page, and the reference holds. */
const DEAD_URL = "blob:null/00000000-0000-0000-0000-000000000000";

/** Where a record says how its medium can be shown. */
const ADDRESSES = ["content", "url", "dataUrl", "coverUrl"];

/** Changes objects from the inside out. What holds no change stays the same value. */
export function mapObjects<T>(value: T, change: (record: Fields) => Fields): T {
  if (Array.isArray(value)) {
    const list = value.map((one) => mapObjects(one, change));
    return list.every((one, index) => one === value[index]) ? value : (list as T);
  }
  if (!isFields(value)) return value;
  let record: Fields = value;
  for (const [field, held] of Object.entries(value)) {
    const next = mapObjects(held, change);
    if (next === held) continue;
    if (record === value) record = { ...value };
    record[field] = next;
  }
  return change(record) as T;
}

function mediumOf(record: Fields): string | undefined {
  const assetRef = readAssetRef(record.assetRef);
  const own = referenceKeyOf({ dataUrl: "", storageKey: text(record.storageKey), assetRef });
  return own ?? (isFields(record.data) ? mediumOf(record.data) : undefined);
}

/**
 * Addresses end with their page: the reference of the medium stands in their place, so that a node still counts as
 * having content.
 */
export const withoutObjectUrls = <T>(value: T): T =>
  mapObjects(value, (record) => {
    const entries = Object.entries(record);
    if (!entries.some(([, held]) => isObjectUrl(held) || (Array.isArray(held) && held.some(isObjectUrl))))
      return record;
    const medium = mediumOf(record);
    return Object.fromEntries(
      entries.map(([field, held]) => {
        if (Array.isArray(held)) return [field, held.filter((one) => !isObjectUrl(one))];
        return [field, isObjectUrl(held) ? (ADDRESSES.includes(field) && medium) || "" : held];
      }),
    );
  });

/** The other way: a reference is no address that could be shown. */
export const withDeadUrls = <T>(value: T): T =>
  mapObjects(value, (record) => {
    const fields = ADDRESSES.filter((field) => field in record && record[field]);
    const medium = fields.length > 0 && mediumOf(record);
    const named = fields.filter((field) => medium && record[field] === medium);
    return named.length > 0 ? { ...record, ...Object.fromEntries(named.map((field) => [field, DEAD_URL])) } : record;
  });

/** A reference that is written as a text, as results do with what they were made from. */
export function refInText(value: string): AssetRef | undefined {
  return (
    parseProjectFileUrl(value) ?? (STORAGE_KEY.test(value) ? { backend: "indexeddb", storageKey: value } : undefined)
  );
}

/** Puts other references in the place of those that a value holds. */
export function withRefs<T>(value: T, refFor: (ref: AssetRef) => AssetRef): T {
  const renamed = (one: unknown) => {
    const ref = typeof one === "string" ? refInText(one) : undefined;
    const next = ref && refFor(ref);
    return next && next !== ref ? referenceKeyOf({ dataUrl: "", assetRef: next }) : one;
  };
  return mapObjects(value, (record) => {
    const ref = "backend" in record ? readAssetRef(record) : undefined;
    if (ref) return refFor(ref) as unknown as Fields;
    const { references } = record;
    if (!Array.isArray(references)) return record;
    const next = references.map(renamed);
    return next.every((one, index) => one === references[index]) ? record : { ...record, references: next };
  });
}
