import { readAssetRef } from "../../lib/script/read-record.ts";
import type { ImageItem, NodeField, NodeMetadata } from "../../types/canvas.ts";

const LISTS = ["images", "texts"] as const satisfies readonly NodeField[];
const isAbsent = (value: unknown) => value === undefined || value === null;

/** Everybody who draws or opens a node relies on this much of its pictures and texts. */
function isItem(value: unknown): boolean {
  if (typeof value !== "object" || value === null) return false;
  const { id, content, assetRef } = value as Partial<ImageItem>;
  return typeof id === "string" && (isAbsent(content) || typeof content === "string") && isRef(assetRef);
}
const isRef = (value: unknown) => isAbsent(value) || readAssetRef(value) !== undefined;
/** A picture with a wrong reference may still have its address. */
const withRef = <Item extends { assetRef?: unknown } | null>(item: Item): Item =>
  isRef(item?.assetRef) ? item : { ...item, assetRef: undefined };
const isList = (value: unknown) => Array.isArray(value) && value.every(isItem);

/** Whether the lists of a node's pictures and texts are such lists, as far as it has any. */
export const hasItemLists = (metadata: NodeMetadata): boolean =>
  isRef(metadata.assetRef) && LISTS.every((name) => isAbsent(metadata[name]) || isList(metadata[name]));

/** Leaves out what is no picture or text; whole metadata stay the same value. */
export function withItemLists(metadata: NodeMetadata): NodeMetadata {
  const broken = LISTS.filter((name) => name in metadata && metadata[name] !== undefined && !isList(metadata[name]));
  if (broken.length === 0 && isRef(metadata.assetRef)) return metadata;
  const { assetRef, ...sound } = metadata;
  if (isRef(assetRef)) sound.assetRef = assetRef;
  for (const name of broken) {
    const list: unknown = sound[name];
    if (Array.isArray(list)) sound[name] = list.map(withRef).filter(isItem);
    else delete sound[name];
  }
  return sound;
}
