/** With the type of what lies there. */
const living = new Map<string, string>();
const listeners = new Set<(url: string) => void>();

/** Told of each address that ends: what was made of its bytes is of no use any more. */
export function onUrlDropped(listener: (url: string) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** An address for stored bytes. It ends with this page, while canvases keep it in their records. */
export function makeObjectUrl(blob: Blob): string {
  const url = URL.createObjectURL(blob);
  living.set(url, blob.type);
  return url;
}

export function dropObjectUrl(url: string): void {
  URL.revokeObjectURL(url);
  living.delete(url);
  for (const listener of listeners) listener(url);
}

/** The address, unless it is one of an earlier page: asking for that could only fail. */
export const livingUrl = (url: string): string => (url.startsWith("blob:") && !living.has(url) ? "" : url);

/** The type of the stored bytes at an address of this page, without reading them. */
export const storedType = (url: string): string | undefined => living.get(url);
