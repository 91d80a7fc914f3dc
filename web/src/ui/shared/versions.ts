/**
 * Compares versions by their first three numbers, where the first difference decides. Missing
 * parts count as 0, so 1.2 and 1.2.0 are equal.
 */
const parts = (version: string) => version.split(".").map((part) => Number.parseInt(part, 10) || 0);

export function isVersionNewer(installed: string, offered: string): boolean {
  const [have, want] = [parts(installed), parts(offered)];
  for (const index of [0, 1, 2]) {
    const difference = (want[index] ?? 0) - (have[index] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return false;
}
