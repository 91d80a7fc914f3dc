import { isFields } from "../../lib/script/fields.ts";

/** What can be used of a value, the same one when that is all of it. Whatever has to be left out spoils the field. */
export type FieldReader<T = unknown> = (value: unknown, spoil: () => void) => T | undefined;
export type FieldReaders<T> = { readonly [K in keyof T]-?: FieldReader<NonNullable<T[K]>> };
const ignore = () => {};

/**
 * A record whose known fields hold what they should; a whole one stays the same value. Null stands for none, and fields
 * that nobody here knows are kept as they are.
 */
export function withKnownFields<T extends object>(
  record: T,
  readers: Readonly<Record<string, FieldReader>>,
  spoil: (field: string) => void,
): T {
  const own = record as Record<string, unknown>;
  let sound = own;
  for (const field in own) {
    const value = own[field];
    const read = Object.hasOwn(readers, field) ? readers[field] : undefined;
    // Nearly always all is well, in the thousands of nodes of a canvas that opens.
    if (!read || value === undefined || (value !== null && read(value, ignore) === value)) continue;
    const held = value === null ? undefined : read(value, () => spoil(field));
    if (sound === own) sound = { ...own };
    if (held !== undefined) sound[field] = held;
    else {
      delete sound[field];
      if (value !== null) spoil(field);
    }
  }
  return sound as T;
}

/** A record that is worth nothing without some of its fields. */
export const knownRecord =
  <T extends object>(readers: FieldReaders<T>, ...needed: (keyof T)[]): FieldReader<T> =>
  (value, spoil) => {
    const sound = isFields(value) ? (withKnownFields(value, readers, spoil) as Partial<T>) : undefined;
    return sound && needed.every((field) => sound[field] !== undefined) ? (sound as T) : undefined;
  };

/** What can be used of a list. */
export const knownList =
  <T>(read: FieldReader<T>): FieldReader<T[]> =>
  (value, spoil) => {
    if (!Array.isArray(value)) return undefined;
    const known = value.map((entry) => read(entry, spoil)).filter((entry) => entry !== undefined);
    if (known.length < value.length) spoil();
    return known.length === value.length && known.every((entry, index) => entry === value[index]) ? value : known;
  };
