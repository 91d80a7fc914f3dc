/** Reads the fields of one payload. Every failure has the same message, which tells a foreign page nothing. */
export function payloadReader(refusal: string) {
  // The return type never lets a call to it end any expression below, and the value keeps the type
  // that was asked for.
  const refuse = (): never => {
    throw new Error(refusal);
  };
  // Gives back the listed value, not the one that came in, so the result has the narrow type
  // without a cast.
  const oneOf = <T extends string>(values: readonly T[], value: unknown): T =>
    values.find((known) => known === value) ?? refuse();
  const looseText = (value: unknown): string => (typeof value === "string" ? value : refuse());
  const wholeNumber = (value: unknown): number =>
    typeof value === "number" && Number.isInteger(value) ? value : refuse();
  // Only undefined counts as left out: null goes on to the reader, and looseText refuses it.
  const optional =
    <T>(read: (value: unknown) => T) =>
    (value: unknown): T | undefined =>
      value === undefined ? undefined : read(value);
  // Arrays pass here too. A caller that can't use one has to refuse it itself.
  const fields = (value: unknown): Record<string, unknown> =>
    typeof value === "object" && value !== null ? (value as Record<string, unknown>) : refuse();
  return {
    refuse,
    oneOf,
    optional,
    looseText,
    wholeNumber,
    // An empty string is falsy and so refused, where looseText lets it through.
    text: (value: unknown): string => looseText(value) || refuse(),
    bytes: (value: unknown): Uint8Array => (value instanceof Uint8Array ? value : refuse()),
    content: (value: unknown): Uint8Array | Blob =>
      value instanceof Uint8Array || value instanceof Blob ? value : refuse(),
    // One entry that isn't text refuses the whole list.
    texts: (value: unknown): string[] => (Array.isArray(value) ? value.map(looseText) : refuse()),
    fields,
    record: <T>(value: unknown, read: (value: unknown) => T): Record<string, T> =>
      Object.fromEntries(Object.entries(fields(value)).map(([key, one]) => [key, read(one)])),
  };
}
