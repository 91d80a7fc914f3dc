import type { ImageItem, NodeMetadata } from "../../types/canvas.ts";

const LISTS = ["images", "texts"] as const;
const isAbsent = (value: unknown) => value === undefined || value === null;

/** Everybody who draws or opens a node relies on this much of its pictures and texts. */
function isItem(value: unknown): boolean {
  if (typeof value !== "object" || value === null) return false;
  const { id, content } = value as Partial<ImageItem>;
  return typeof id === "string" && (isAbsent(content) || typeof content === "string");
}
const isList = (value: unknown) => Array.isArray(value) && value.every(isItem);

/** Whether the lists of a node's pictures and texts are such lists, as far as it has any. */
export const hasItemLists = (metadata: NodeMetadata): boolean =>
  LISTS.every((name) => isAbsent(metadata[name]) || isList(metadata[name]));

/** Leaves out what is no picture or text; whole metadata stay the same value. */
export function withItemLists(metadata: NodeMetadata): NodeMetadata {
  const broken = LISTS.filter((name) => name in metadata && metadata[name] !== undefined && !isList(metadata[name]));
  if (broken.length === 0) return metadata;
  const { ...sound } = metadata;
  for (const name of broken) {
    const list: unknown = sound[name];
    if (Array.isArray(list)) sound[name] = list.filter(isItem);
    else delete sound[name];
  }
  return sound;
}
