export type Fields = Record<string, unknown>;
export type Reader<T> = (value: unknown) => T | undefined;

export const isFields = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);
export const isText = (value: unknown): value is string => typeof value === "string";

export const text: Reader<string> = (value) => (isText(value) ? value : undefined);
export const number: Reader<number> = (value) => (Number.isFinite(value) ? (value as number) : undefined);
export const flag: Reader<boolean> = (value) => (typeof value === "boolean" ? value : undefined);
export const oneOf =
  <T extends string | number>(...choices: readonly T[]): Reader<T> =>
  (value) =>
    choices.find((choice) => choice === value);

/** What of a list can be read; nothing without a list. */
export const listOf =
  <T>(read: Reader<T>): Reader<T[]> =>
  (value) =>
    Array.isArray(value) ? value.map(read).filter((entry) => entry !== undefined) : undefined;

export const mapOf =
  <T>(read: Reader<T>): Reader<Record<string, T>> =>
  (value) =>
    isFields(value)
      ? Object.fromEntries(
          Object.entries(value).flatMap(([key, held]): [string, T][] => {
            const entry = read(held);
            return entry === undefined ? [] : [[key, entry]];
          }),
        )
      : undefined;

export type Readers<T> = { [K in keyof T]-?: Reader<NonNullable<T[K]>> };

/** Of the known fields those that hold what they should, and nothing else. */
export function readFields<T extends object>(value: unknown, readers: Readers<T>): Partial<T> {
  const sound: Partial<T> = {};
  if (!isFields(value)) return sound;
  for (const field of Object.keys(readers) as (keyof T & string)[]) {
    const held = readers[field](value[field]);
    if (held !== undefined) sound[field] = held;
  }
  return sound;
}

/** A record that is worth nothing without some of its fields. */
export const recordOf =
  <T extends object>(readers: Readers<T>, ...needed: (keyof T)[]): Reader<T> =>
  (value) => {
    const sound = readFields(value, readers);
    return isFields(value) && needed.every((field) => field in sound) ? (sound as T) : undefined;
  };

/** A whole record: what is missing or of another kind gets its default, and fields that nobody here knows stay. */
export function completeFields<T extends object>(value: Fields, readers: Readers<T>, defaults: T): T {
  const unknown = Object.entries(value).filter(([field]) => !Object.hasOwn(readers, field));
  return { ...Object.fromEntries(unknown), ...defaults, ...readFields(value, readers) };
}

/** Reads each record once: the same one comes back until it is replaced, and what was read needs no reading. */
export function readOnce<T extends object>(read: (value: Fields) => T | undefined): Reader<T> {
  const known = new WeakMap<object, T>();
  return (value) => {
    if (!isFields(value)) return undefined;
    const found = known.get(value) ?? read(value);
    if (!found) return undefined;
    known.set(value, found);
    known.set(found, found);
    return found;
  };
}
