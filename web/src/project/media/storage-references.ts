import { appState, pageStore } from "../../lib/storage/page-database.ts";
import type { ProjectFileAssetRef } from "../../types/media.ts";
import { parseProjectFileUrl } from "../model/project-file-url.ts";
import { CANVAS_STORE_KEY } from "../store/storage-keys.ts";
import { isProjectFile, isProjectFileKey, projectFileKey } from "./project-file-references.ts";

/** The library's list, as long as the page keeps it itself. */
export const LIBRARY_STORE_KEY = "lumavane:asset_store";

/** Reads what a store holds now; undefined as long as it isn't loaded. */
export type ReferenceReader = () => unknown;

const readers = new Map<string, ReferenceReader>();

/** Whatever a store holds keeps its media. While a registered store isn't loaded, no medium is cleaned up. */
export function registerStorageReferences(name: string, read: ReferenceReader): () => void {
  readers.set(name, read);
  return () => {
    if (readers.get(name) === read) readers.delete(name);
  };
}

/** What all registered stores hold, or undefined when one of them isn't loaded. */
export function readStorageReferences(): Record<string, unknown> | undefined {
  const held: Record<string, unknown> = {};
  for (const [name, read] of readers) {
    const value = read();
    if (value === undefined) return undefined;
    held[name] = value;
  }
  return held;
}

const STORAGE_KEY = /\b(?:image|video|audio|file|glb):[\w-]{21}/g;
const KEY_ALONE = new RegExp(`^${STORAGE_KEY.source}$`);
/** A project's file as texts hold it: as a reference, whose two ids stand beside each other, or as an address. */
const FILES_IN_TEXT = [
  /"assetId":"(?<assetId>[^"]+)","projectId":"(?<projectId>[^"]+)"/g,
  /"projectId":"(?<projectId>[^"]+)","assetId":"(?<assetId>[^"]+)"/g,
  /\bpfile:(?<projectId>[^":]+):(?<assetId>[^":]+):/g,
];

function keyNamedBy(text: string): string | undefined {
  const file = parseProjectFileUrl(text);
  if (file) return projectFileKey(file);
  return KEY_ALONE.test(text) ? text : undefined;
}

/** What nodes name. They are never changed in place, and a look at everything meets thousands of them. */
const namedByNodes = new WeakMap<object, readonly string[]>();
const isNode = (value: object): boolean => "metadata" in value && "position" in value && value.position !== undefined;

function keysOfNode(node: object): readonly string[] {
  const known = namedByNodes.get(node) ?? [...walk({ ...node, position: undefined }, new Set())];
  namedByNodes.set(node, known);
  return known;
}

function walk(root: unknown, keys: Set<string>): Set<string> {
  const seen = new Set<object>();
  const waiting: unknown[] = [root];
  while (waiting.length > 0) {
    const value = waiting.pop();
    if (typeof value !== "object" || value === null || ArrayBuffer.isView(value) || seen.has(value)) continue;
    seen.add(value);
    if (isNode(value)) {
      for (const key of keysOfNode(value)) keys.add(key);
      continue;
    }
    if (value instanceof Map || value instanceof Set) for (const item of value.values()) waiting.push(item);
    if ("storageKey" in value && typeof value.storageKey === "string") keys.add(value.storageKey);
    if (isProjectFile(value)) keys.add(projectFileKey(value));
    // What a result was made from, it names by the key alone. Without that it couldn't be made again.
    const named = "references" in value && Array.isArray(value.references) ? value.references : [];
    for (const text of named) {
      const key = typeof text === "string" && keyNamedBy(text);
      if (key) keys.add(key);
    }
    for (const field of Object.values(value)) if (typeof field === "object") waiting.push(field);
  }
  return keys;
}

function collect(root: unknown, accept: (key: string) => boolean, keys: Set<string>): Set<string> {
  for (const key of walk(root, new Set())) if (accept(key)) keys.add(key);
  return keys;
}

export const collectImageStorageKeys = (value: unknown, keys = new Set<string>()): Set<string> =>
  collect(value, (key) => key.startsWith("image:"), keys);

/** Without the files of projects, which have records of their own. */
export const collectMediaStorageKeys = (value: unknown, keys = new Set<string>()): Set<string> =>
  collect(value, (key) => key.includes(":") && !isProjectFileKey(key), keys);

/** With them. */
export const collectEveryKey = (value: unknown, keys = new Set<string>()): Set<string> => walk(value, keys);

export async function collectGenerationLogStorageKeys(keys = new Set<string>()): Promise<Set<string>> {
  for (const name of ["image_generation_logs", "video_generation_logs"] as const) {
    const logs = pageStore<unknown>(name);
    for (const key of await logs.keys()) collectEveryKey(await logs.get(key), keys);
  }
  return keys;
}

/** Known better from their stores: the texts lag behind. */
const LIVE_TEXTS: readonly string[] = [CANVAS_STORE_KEY, LIBRARY_STORE_KEY];

/**
 * Other texts of the page keep their media as well: those of stores that no page has opened yet, and those that
 * could not be read and were set aside.
 */
async function collectStoredTextKeys(keys: Set<string>): Promise<Set<string>> {
  for (const name of await appState.keys()) {
    if (LIVE_TEXTS.includes(name)) continue;
    // What services publish is kept there as a record.
    const kept: unknown = await appState.get(name);
    if (typeof kept !== "string") {
      collectEveryKey(kept, keys);
      continue;
    }
    for (const [key] of kept.matchAll(STORAGE_KEY)) keys.add(key);
    for (const pattern of FILES_IN_TEXT) {
      for (const { groups } of kept.matchAll(pattern))
        keys.add(projectFileKey(groups as unknown as ProjectFileAssetRef));
    }
  }
  return keys;
}

/**
 * A look at everything that keeps a medium. The values are read last, after all waiting, so that the answer is as
 * fresh as the deletion that follows it.
 */
export async function collectReferencedKeys(getRoot: () => unknown): Promise<ReadonlySet<string>> {
  const keys = await collectStoredTextKeys(await collectGenerationLogStorageKeys());
  return collectEveryKey(getRoot(), keys);
}
