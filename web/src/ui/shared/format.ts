export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${bytes}B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)}KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)}MB`;
}

/** A number of images as it is stored: 1 to 15, and 3 where there is none. */
export const clampCanvasImageCount = (value: unknown): string =>
  String(Math.min(15, Math.max(1, Math.floor(Math.abs(Number(value)) || 3))));

/** Month, day, hour and minute. */
export const formatSyncTime = (time: string | number | Date, locale: string): string =>
  new Date(time).toLocaleString(locale, { month: "2-digit", day: "2-digit", hour: "2-digit", minute: "2-digit" });

/** The beginning of a text. It doesn't end in half a character: an emoji may be made of many parts. */
export const firstCharacters = (text: string, count: number): string =>
  Array.from(new Intl.Segmenter().segment(text.slice(0, 16 * count)), ({ segment }) => segment)
    .slice(0, count)
    .join("");

/** A title out of what someone wrote. */
export function truncateTitle(text: string, fallback = ""): string {
  const title = text.trim();
  const start = firstCharacters(title, 40);
  return start === title ? title || fallback : `${start}…`;
}
