import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { FileSource } from "#lib/desktop/sync.ts";
import type { FileDigest } from "../assets/files.ts";
import type { LibraryAssetStore } from "../assets/library-store.ts";
import type { ProjectAssetStore } from "../assets/project-store.ts";

export interface FileRooms {
  projectFiles: ProjectAssetStore;
  library: LibraryAssetStore;
}

/** Small enough that a slow line is seen to move. */
const PIECE = 64 * 1024;

/** The trouble is on this machine, not on the line. */
export class FileTrouble extends Error {
  override name = "FileTrouble";
}

export function fileTrouble(error: unknown): never {
  throw new FileTrouble(error instanceof Error ? error.message : String(error), { cause: error });
}

/** A file that can be sent, again from its start when the server leads elsewhere. */
export interface Outgoing {
  bytes: number;
  read(): AsyncIterable<Uint8Array>;
  /** A request begins, which may not want the file at all. */
  begin(): void;
  /** What the last request took, or undefined when that was not everything. */
  sent(): FileDigest | undefined;
  /** Corrects the record of a file that was changed while nobody watched. */
  settle(sent: FileDigest): Promise<unknown>;
}

export async function openSource(source: FileSource, rooms: FileRooms, onPiece: () => void): Promise<Outgoing> {
  if (source.kind === "page") return outgoing(source.bytes.length, () => pieces(source.bytes), onPiece);
  const { path, record } = await (source.kind === "project"
    ? rooms.projectFiles.locate(source.file)
    : rooms.library.locate(source.ref)
  ).catch(fileTrouble);
  const { size } = await stat(path).catch(fileTrouble);
  const open = () => createReadStream(path, { end: Math.max(0, size - 1), highWaterMark: PIECE });
  return outgoing(size, open, onPiece, async ({ sha256 }) => {
    if (sha256 === record.sha256) return;
    await (source.kind === "project" ? rooms.projectFiles.refresh(source.file) : rooms.library.refresh(source.ref));
  });
}

function* pieces(bytes: Uint8Array) {
  for (let at = 0; at < bytes.length; at += PIECE) yield bytes.subarray(at, at + PIECE);
}

function outgoing(
  bytes: number,
  open: () => AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  onPiece: () => void,
  settle: Outgoing["settle"] = async () => undefined,
): Outgoing {
  const fresh = () => ({ hash: createHash("sha256"), count: 0 });
  let run = fresh();
  return {
    bytes,
    begin() {
      run = fresh();
    },
    async *read() {
      // What an earlier request still takes doesn't count for this one.
      const own = run;
      try {
        for await (const piece of open()) {
          own.hash.update(piece);
          own.count += piece.length;
          onPiece();
          yield piece;
        }
      } catch (error) {
        fileTrouble(error);
      }
      // The server would wait for the rest.
      if (own.count < bytes) throw new FileTrouble("The file became shorter while it was sent");
    },
    sent: () => (run.count === bytes ? { bytes, sha256: run.hash.copy().digest("hex") } : undefined),
    settle,
  };
}
