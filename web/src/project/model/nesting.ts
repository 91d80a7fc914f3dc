/** Far deeper than anything that a canvas holds, and far less than what breaks the writing of texts. */
const DEEPEST = 500;

/** Data from outside that are nested too deep can be read but never written: with them, no project would be kept. */
export function isNestedTooDeep(value: unknown): boolean {
  let level = [value];
  for (let depth = 0; level.length > 0; depth++) {
    if (depth > DEEPEST) return true;
    level = level.flatMap((one) => (typeof one === "object" && one !== null ? Object.values(one) : []));
  }
  return false;
}
