type Rebase<T> = (own: T, before: T, after: T) => T;

/** Applies what changed from `before` to `after`, field by field; some fields know how to do it in themselves. */
export function rebaseFields<T extends object>(
  own: T,
  before: T,
  after: T,
  { isSame = Object.is, inner = {} }: { isSame?: (a: unknown, b: unknown) => boolean; inner?: FieldRebase<T> } = {},
): T {
  const result = { ...own };
  for (const field of new Set([...Object.keys(before), ...Object.keys(after)]) as Set<keyof T>) {
    if (isSame(before[field], after[field])) continue;
    const rebase = own[field] === before[field] ? undefined : inner[field];
    if (!(field in after)) delete result[field];
    else result[field] = rebase ? rebase(own[field], before[field], after[field]) : after[field];
  }
  return result;
}
export type FieldRebase<T> = { [K in keyof T]?: Rebase<T[K]> };
