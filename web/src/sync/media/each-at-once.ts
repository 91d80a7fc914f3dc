/**
 * Works through a list, at most so many entries at a time. After a failure nothing more begins; it is passed on when
 * all that had begun has ended.
 */
export async function eachAtOnce<T>(
  list: readonly T[],
  limit: number,
  work: (entry: T, index: number) => Promise<void>,
): Promise<void> {
  const waiting = list.entries();
  const failures: unknown[] = [];
  const run = async () => {
    for (const [index, entry] of waiting) {
      if (failures.length > 0) return;
      await work(entry, index).catch((error) => failures.push(error));
    }
  };
  await Promise.all(Array.from({ length: Math.min(limit, list.length) }, run));
  if (failures.length > 0) throw failures[0];
}
