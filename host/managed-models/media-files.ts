import { randomUUID } from "node:crypto";
import { type FileHandle, mkdir, open } from "node:fs/promises";
import { join } from "node:path";
import { rm } from "../busy-files.ts";
import { ManagedFailure } from "./failure.ts";

/** What a page gets of a film in one piece. */
const PIECE_BYTES = 16 * 2 ** 20;

interface MediaFile {
  path: string;
  size: number;
}

/** Films that are too long to hand to a page at once, until it has read them. */
export function createMediaFiles(folder: string) {
  const files = new Map<string, MediaFile>();
  /** A killed program leaves whole films behind. */
  const emptied = rm(folder, { recursive: true, force: true }).catch((failure) =>
    console.error("[managed-media] old films can't be removed:", failure),
  );

  async function discard(id: string): Promise<void> {
    const file = files.get(id);
    files.delete(id);
    if (file) await rm(file.path, { force: true });
  }

  return {
    /** Writes what comes, first to last, and gives the file's id when all of it is there. */
    async keep(parts: AsyncIterable<Uint8Array> | Iterable<Uint8Array>): Promise<{ id: string; size: number }> {
      await emptied;
      await onDisk(mkdir(folder, { recursive: true }));
      const id = randomUUID();
      const path = join(folder, `${id}.media`);
      let file: FileHandle | undefined;
      try {
        file = await onDisk(open(path, "wx", 0o600));
        let size = 0;
        for await (const part of parts) {
          await onDisk(file.writeFile(part));
          size += part.length;
        }
        await file.close();
        files.set(id, { path, size });
        return { id, size };
      } catch (failure) {
        await file?.close().catch(() => {});
        await rm(path, { force: true }).catch(() => {});
        throw failure;
      }
    },

    /** The next piece; at the end an empty one, and the file is gone. */
    async read(id: string, offset: number): Promise<Uint8Array> {
      const found = files.get(id);
      if (!found) throw new ManagedFailure("managed_file_unavailable");
      if (offset >= found.size) {
        await discard(id);
        return new Uint8Array();
      }
      const piece = new Uint8Array(Math.min(PIECE_BYTES, found.size - offset));
      const file = await open(found.path);
      try {
        for (let at = 0; at < piece.length; ) {
          const { bytesRead } = await file.read(piece, at, piece.length - at, offset + at);
          if (bytesRead === 0) throw new ManagedFailure("managed_file_unavailable");
          at += bytesRead;
        }
      } finally {
        await file.close();
      }
      return piece;
    },

    discard,
    discardAll: async () => void (await Promise.allSettled([...files.keys()].map(discard))),
  };
}

/** A full disk is no fault of the gateway's: asking it again at once would load the same film for nothing. */
const onDisk = <T>(work: Promise<T>): Promise<T> =>
  work.catch((failure) => {
    console.error("[managed-media]", failure);
    throw new ManagedFailure("managed_invalid_response");
  });

export type MediaFiles = ReturnType<typeof createMediaFiles>;
