import { isFields } from "../../lib/fields.ts";

/** What can be used of a value, the same one when that is all of it. Whatever has to be left out spoils the field. */
export type FieldReader<T = unknown> = (value: unknown, spoil: () => void) => T | undefined;
export type FieldReaders<T> = { readonly [K in keyof T]-?: FieldReader<NonNullable<T[K]>> };
type ReaderMap = ReadonlyMap<string, FieldReader>;
export const mapOfReaders = (readers: Readonly<Record<string, FieldReader>>): ReaderMap =>
  new Map(Object.entries(readers));
const ignore = () => {};

/** Nearly always all is well. Every node of every canvas is looked through at the start: this has to be quick. */
function isWhole(record: object, readers: ReaderMap): boolean {
  for (const field in record) {
    const value = (record as Record<string, unknown>)[field];
    const read = value === undefined ? undefined : readers.get(field);
    if (read && (value === null || read(value, ignore) !== value)) return false;
  }
  return true;
}

/**
 * A record whose known fields hold what they should; a whole one stays the same value. Null stands for none, and fields
 * that nobody here knows are kept as they are.
 */
export function withKnownFields<T extends object>(record: T, readers: ReaderMap, spoil: (field: string) => void): T {
  if (isWhole(record, readers)) return record;
  const sound = { ...record } as Record<string, unknown>;
  for (const [field, value] of Object.entries(sound)) {
    const read = readers.get(field);
    if (!read || value === undefined) continue;
    const held = value === null ? undefined : read(value, () => spoil(field));
    if (held !== undefined) sound[field] = held;
    else {
      delete sound[field];
      if (value !== null) spoil(field);
    }
  }
  return sound as T;
}

/** A record that is worth nothing without some of its fields. */
export function knownRecord<T extends object>(readers: FieldReaders<T>, ...needed: (keyof T)[]): FieldReader<T> {
  const map = mapOfReaders(readers);
  return (value, spoil) => {
    const sound = isFields(value) ? (withKnownFields(value, map, spoil) as Partial<T>) : undefined;
    return sound && needed.every((field) => sound[field] !== undefined) ? (sound as T) : undefined;
  };
}

/** What can be used of a list. */
export const knownList =
  <T>(read: FieldReader<T>): FieldReader<T[]> =>
  (value, spoil) => {
    if (!Array.isArray(value)) return undefined;
    if (value.every((entry) => entry !== undefined && read(entry, ignore) === entry)) return value;
    const known = value.map((entry) => read(entry, spoil)).filter((entry) => entry !== undefined);
    if (known.length < value.length) spoil();
    return known;
  };
