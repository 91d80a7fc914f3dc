/*
 * Turns a manifest into a JSON blob without doing all the work in one go: `jsonParts` yields the
 * text piece by piece, `blobOf` gathers it and pauses after each piece, and `inSlices` drives the
 * two.
 */
import { isFields } from "../../lib/fields.ts";
import { inSlices } from "../../lib/slices.ts";
import type { WebdavDomain } from "../../ui/shared/settings-tables.ts";
import { manifestOf, type WebdavFileEntry } from "../webdav/manifest.ts";

/** As deep lie the nodes of canvases. What lies deeper is small, and written in one go. */
const DEEPEST = 7;
const PART_LENGTH = 2 ** 18;

/** What `JSON.stringify(value, null, 2)` gives, in small parts. */
export function* jsonParts(value: unknown, depth = 0): Generator<string, void> {
  // A line break and two spaces for each level: five characters at depth 2.
  const indent = "\n".padEnd(1 + depth * 2);
  const isList = Array.isArray(value);
  const entries =
    isList || isFields(value) ? Object.entries(value).filter(([, held]) => isList || held !== undefined) : [];
  if (depth >= DEEPEST || entries.length === 0) {
    // Line breaks inside strings are escaped in JSON, so only those of the layout get the indent.
    // `undefined` in a list becomes "null", as `JSON.stringify` writes it.
    yield (JSON.stringify(value, null, 2) ?? "null").replaceAll("\n", indent);
    return;
  }
  let start = isList ? "[" : "{";
  for (const [name, held] of entries) {
    yield `${start}${indent}  ${isList ? "" : `${JSON.stringify(name)}: `}`;
    yield* jsonParts(held, depth + 1);
    start = ",";
  }
  yield `${indent}${isList ? "]" : "}"}`;
}

function* blobOf(parts: Iterable<string>): Generator<void, Blob> {
  const blobs: Blob[] = [];
  let text = "";
  for (const part of parts) {
    text += part;
    if (text.length > PART_LENGTH) {
      blobs.push(new Blob([text]));
      text = "";
    }
    yield;
  }
  return new Blob([...blobs, text], { type: "application/json" });
}

export const writeManifest = (
  domain: WebdavDomain,
  data: Record<string, unknown>,
  files: WebdavFileEntry[],
): Promise<Blob> => inSlices(blobOf(jsonParts(manifestOf(domain, data, files))));
