/*
 * Checks what a page sends over the sync channels and builds new objects from the known fields, so
 * that a transfer starts from typed values. The kind of a source or target decides which other
 * fields are read, and the project and library parts go through the helpers of their own asset
 * channels.
 */
import type { ProjectAssetReadInput } from "#lib/assets/records.ts";
import type { ExpectedFile, FileSource, FileTarget, TransferRequest } from "#lib/desktop/sync.ts";
import { refInput, writtenAs } from "../assets/library-channels.ts";
import { payloadReader } from "../assets/payload.ts";
import { readInput, restoredAs } from "../assets/project-channels.ts";

const read = payloadReader("invalid_transfer_request");
const KINDS = ["page", "project", "library"] as const;

function sourceOf(value: unknown): FileSource {
  const source = read.fields(value);
  const kind = read.oneOf(KINDS, source.kind);
  if (kind === "page") return { kind, bytes: read.bytes(source.bytes) };
  return kind === "project" ? { kind, file: readInput(source.file) } : { kind, ref: refInput(source.ref).ref };
}

function targetOf(value: unknown): FileTarget {
  const target = read.fields(value);
  const kind = read.oneOf(KINDS, target.kind);
  if (kind === "page") return { kind };
  return kind === "project" ? { kind, asset: restoredAs(target.asset) } : { kind, asset: writtenAs(target.asset) };
}

function expectedOf(value: unknown): ExpectedFile {
  const { bytes, sha256 } = read.fields(value);
  // The hash may be missing, and `receive` then goes by the length alone.
  return { bytes: read.wholeNumber(bytes), sha256: read.optional(read.looseText)(sha256) };
}

export const checkFiles = ([files]: unknown[]): [ProjectAssetReadInput[]] => [
  Array.isArray(files) ? files.map(readInput) : read.refuse(),
];

export function checkTransfer([value]: unknown[]): [TransferRequest] {
  const { url, headers, source, target, expected } = read.fields(value);
  // A request either sends or receives. With both given or both missing the two comparisons are
  // equal, and it is refused.
  if ((source === undefined) === (target === undefined)) read.refuse();
  const named = Object.entries(read.fields(headers)).map(([name, text]) => [name, read.looseText(text)]);
  return [
    {
      url: read.text(url),
      headers: Object.fromEntries(named),
      ...(source === undefined ? { target: targetOf(target) } : { source: sourceOf(source) }),
      expected: read.optional(expectedOf)(expected),
    },
  ];
}
