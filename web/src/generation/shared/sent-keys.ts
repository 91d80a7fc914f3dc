const keys = new Set<string>();
/** Anything shorter is found in ordinary words. */
const SHORTEST = 8;

/** Tells of a key that goes out with a request. */
export function noteKey(apiKey: string): string {
  const key = apiKey.trim();
  if (key.length >= SHORTEST) keys.add(key).add(encodeURIComponent(key));
  return apiKey;
}

/** Some services repeat the key in their errors. Those are shown, stored with the canvas and logged. */
export const withoutKeys = (text: string): string =>
  [...keys].sort((a, b) => b.length - a.length).reduce((rest, key) => rest.replaceAll(key, "[redacted]"), text);
