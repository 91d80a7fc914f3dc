const keys = new Set<string>();
/** Anything shorter is found in ordinary words. */
const SHORTEST = 8;

/** Tells of a key that goes out with a request, or of an address that holds one. */
export function noteKey(secret: string): string {
  const key = secret.trim();
  if (key.length >= SHORTEST) keys.add(key).add(encodeURIComponent(key));
  return secret;
}

/** Some services repeat the key in their errors. Those are shown, stored with the canvas and logged. */
export const withoutKeys = (text: string): string =>
  [...keys].sort((a, b) => b.length - a.length).reduce((rest, key) => rest.replaceAll(key, "[redacted]"), text);

/** Whether the text would give a key away to whoever reads it. */
export const holdsKey = (text: string): boolean => withoutKeys(text) !== text;
