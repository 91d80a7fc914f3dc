const living = new Set<string>();

/** An address for stored bytes. It ends with this page, while canvases keep it in their records. */
export function makeObjectUrl(blob: Blob): string {
  const url = URL.createObjectURL(blob);
  living.add(url);
  return url;
}

export function dropObjectUrl(url: string): void {
  URL.revokeObjectURL(url);
  living.delete(url);
}

/** The address, unless it is one of an earlier page: asking for that could only fail. */
export const livingUrl = (url: string): string => (url.startsWith("blob:") && !living.has(url) ? "" : url);
